// Converts a Word file to HTML in a worker thread, because a long file would block the page for seconds. The page and
// the worker thread both load this module.
import { hashOf } from '../../files/contentHash.ts';
import type { WordPage } from './wordPage.ts';

export interface ConvertedPage extends WordPage {
  /** The pictures, by name. In `html`, these names stand in place of addresses. A name is the hash of its picture. */
  readonly pictures: ReadonlyMap<string, Blob>;
}

/** Null if the file is damaged or isn't a Word file. */
type Outcome = ConvertedPage | 'tooLong' | null;

/** Drawing this many HTML tags takes seconds. Files with more aren't shown: a small file can contain millions. */
const MAX_TAGS = 500_000;

/** Converts the file in a new worker thread, which ends when the file is converted or the signal is aborted. */
export async function convert(file: Uint8Array<ArrayBuffer>, abortSignal: AbortSignal): Promise<Outcome> {
  const thread = new Worker(import.meta.url, { type: 'module' });
  try {
    return await new Promise((resolve, reject) => {
      thread.onmessage = ({ data }: MessageEvent<Outcome>) => resolve(data);
      thread.onerror = () => reject(new Error('the thread has failed'));
      abortSignal.addEventListener('abort', () => reject(abortSignal.reason));
      thread.postMessage(file, [file.buffer]);
    });
  } finally {
    thread.terminate();
  }
}

async function convertAndPost({ data: file }: MessageEvent<Uint8Array<ArrayBuffer>>): Promise<void> {
  const { createWordPage, TOO_LARGE } = await import('./wordPage.ts');
  const pictures = new Map<string, Blob>();
  const addPicture = async (picture: Uint8Array<ArrayBuffer>) => {
    const name = await hashOf(picture);
    // The type may be wrong, but browsers recognise the real format of a picture.
    pictures.set(name, new Blob([picture], { type: 'image/png' }));
    return name;
  };
  const outcome = createWordPage(file, addPicture).then(
    (page) => (page.html.split('<', MAX_TAGS).length === MAX_TAGS ? 'tooLong' : { ...page, pictures }),
    ({ message }: Error) => (message === TOO_LARGE ? 'tooLong' : null),
  );
  postMessage(await outcome);
}

if (!('document' in globalThis)) addEventListener('message', (event) => void convertAndPost(event));
