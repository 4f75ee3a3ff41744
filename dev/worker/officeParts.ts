// Changes what lies within an Excel file, which is a packed folder of XML texts.
import { buffer as readWhole } from 'node:stream/consumers';
import { fromBufferPromise } from 'yauzl';
import { zip } from '../../host/common/testDocuments.ts';

export async function changeParts(
  file: Buffer,
  change: (parts: Map<string, Buffer>) => void,
): Promise<Buffer> {
  const archive = await fromBufferPromise(file, { autoClose: false });
  const parts = new Map<string, Buffer>();
  for await (const entry of archive.eachEntry())
    parts.set(entry.fileName, await readWhole(await archive.openReadStreamPromise(entry)));
  change(parts);
  return zip(Array.from(parts, ([name, content]) => ({ name, content })));
}
