// Measures how long it takes to send a large document to the document worker and back. The reference is encoding and
// decoding the same data as JSON and base64, once for each direction.
import { hash, randomBytes } from 'node:crypto';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createDocumentWorkerManager } from '../host/dsh/documentWorker/manager.ts';
import { compare } from './compare.ts';

const document = randomBytes(20 * 1024 * 1024);
const contentHash = hash('sha256', document);
const file = { workspace_id: 'w', file_id: 'f', filename: 'large.pdf', format: 'pdf' };

const manager = createDocumentWorkerManager({
  pythonBin: path.resolve(import.meta.dirname, '../dev/worker/start.sh'),
  pythonPath: '',
  rootDir: tmpdir(),
  dshRoot: null,
});
const callWorker = await manager.ensure();

/** Sends the document to the worker and gets it back: converting a PDF to PDF doesn't change the document. */
async function sendAndReceive(): Promise<void> {
  await callWorker('register_workspace_file', { ...file, content_b64: document.toString('base64') });
  const { pdf_b64 } = await callWorker('invoke', {
    ...file,
    capability: 'convert',
    content_hash: contentHash,
  });
  if (!Buffer.from(`${pdf_b64}`, 'base64').equals(document)) throw new Error('The document has changed.');
}

function encodeAndDecode(): void {
  for (const _way of ['there', 'back']) {
    const line = JSON.stringify({ content: document.toString('base64') });
    Buffer.from(JSON.parse(line).content, 'base64');
  }
}

await compare(
  {
    work: 'sending 20 MB to the document worker and back',
    reference: 'writing and reading their JSON and base64',
    limit: 4,
  },
  sendAndReceive,
  encodeAndDecode,
);
await manager.shutdown();
