// Stores the files that the host has sent. Reads them, converts them to PDF, or creates new documents from them.
import { hash } from 'node:crypto';
import { textOrEmpty } from '#shared/simpleValues.ts';
import { dropOldest } from '../../host/common/dropOldest.ts';
import { WorkFailure } from './failure.ts';
import type { Params } from './main.ts';
import { convertToPdf } from './pdfPages.ts';
import { readDocument, type SourceFile, textOf } from './reading.ts';
import { writeDocument } from './writing.ts';

/** At most this many files are stored. The host sends a file again for each call, but many calls may run at once. */
const MAX_FILES = 50;
const files = new Map<string, Buffer>();
let currentUserId = '';

export function configure({ user_id: userId }: Params): object {
  if (userId !== currentUserId) files.clear();
  currentUserId = textOrEmpty(userId);
  return {};
}

export function registerWorkspaceFile(params: Params): object {
  const key = keyOf(params);
  files.delete(key);
  files.set(key, Buffer.from(textOrEmpty(params.content_b64), 'base64'));
  dropOldest(files, MAX_FILES);
  return {};
}

const keyOf = ({ workspace_id, file_id }: Params) => `${workspace_id}/${file_id}`;

const CAPABILITIES: Readonly<
  Record<string, (file: SourceFile, params: Params, signal: AbortSignal) => Promise<object>>
> = {
  read: async (file, _, signal) => ({ snapshot: await readDocument(file, signal) }),
  async convert(file, _, signal) {
    const pdf = await convertToPdf(file, signal);
    return { pdf_b64: pdf.toString('base64'), pdf_sha256: hash('sha256', pdf) };
  },
  async generate(file, { output_format: format }, signal) {
    const artifact = await writeDocument([await textOf(file, signal)], textOrEmpty(format), signal);
    return { artifact_b64: artifact.toString('base64'), artifact_sha256: hash('sha256', artifact) };
  },
};

/** Runs a capability with a stored file. If the work fails, the result contains the error code. */
export async function runCapability(params: Params, signal: AbortSignal): Promise<object> {
  try {
    const capability = CAPABILITIES[textOrEmpty(params.capability)];
    if (!capability) throw new WorkFailure('unsupported_capability');
    const bytes = files.get(keyOf(params));
    if (!bytes) throw new WorkFailure('source_not_found');
    if (hash('sha256', bytes) !== params.content_hash) throw new WorkFailure('source_version_conflict');
    const file = { name: textOrEmpty(params.filename), format: textOrEmpty(params.format), bytes };
    const cancellation = new Promise<never>((_, reject) =>
      signal.addEventListener('abort', () => reject(new WorkFailure('cancelled'))),
    );
    return { status: 'succeeded', ...(await Promise.race([capability(file, params, signal), cancellation])) };
  } catch (error) {
    const code = error instanceof WorkFailure ? error.code : 'parse_failed';
    return { status: 'failed', error: { code } };
  }
}
