// Turns a Word file into a web page in a thread of its own: a long one would hold everything else up for seconds. The page
// and the thread load this same file.
import type { WordPage } from '../../../wordPage/wordPage.ts';
import { hashOf } from '../../files/contentHash.ts';

export interface ConvertedPage extends WordPage {
  /** By the name that `html` has in the place of its address: one that the picture has in each state of the file. */
  readonly pictures: ReadonlyMap<string, Blob>;
}

/** Null where the file is damaged, or no Word file at all. */
type Outcome = ConvertedPage | 'tooLong' | null;

/**
 * They are drawn in two seconds: a table of 15,000 rows and eight columns has as many, and a small file can hold millions.
 * Only the view minds. Who prints such a table waits for it.
 */
const MAX_TAGS = 500_000;

/** The thread ends with its work, or when nobody waits for it any more. */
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

async function convertInThread({ data: file }: MessageEvent<Uint8Array<ArrayBuffer>>): Promise<void> {
  const { createWordPage, TOO_LARGE } = await import('../../../wordPage/wordPage.ts');
  const pictures = new Map<string, Blob>();
  const addPicture = async (picture: Uint8Array<ArrayBuffer>) => {
    const name = await hashOf(picture);
    // Browsers look for themselves which kind of picture it is.
    pictures.set(name, new Blob([picture], { type: 'image/png' }));
    return name;
  };
  const outcome = createWordPage(file, addPicture).then(
    (page) => (page.html.split('<', MAX_TAGS).length === MAX_TAGS ? 'tooLong' : { ...page, pictures }),
    ({ message }: Error) => (message === TOO_LARGE ? 'tooLong' : null),
  );
  postMessage(await outcome);
}

if (!('document' in globalThis)) addEventListener('message', (event) => void convertInThread(event));
