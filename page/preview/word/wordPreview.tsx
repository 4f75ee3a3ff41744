// Shows the text of a Word file, with its tables and pictures.
import { useEffect, useRef, useState } from 'preact/hooks';
import { Action } from '../../common/action.tsx';
import { isForUser } from '../../common/errorTexts.ts';
import { openInSystem } from '../../files/documentActions.ts';
import type { PagedContent } from '../../files/documentContent.ts';
import type { PreviewProps } from '../preview.ts';
import { PreviewFailure } from '../previewFailure.tsx';
import type { ConvertedPage } from './converter.ts';
import { WordFrame } from './wordFrame.tsx';
import type { WordPage } from './wordPage.ts';

/** The first bytes of files in Word's old format, and of files with a password. */
const OLD_OR_LOCKED_START = [0xd0, 0xcf, 0x11, 0xe0];

export function WordPreview({ document, content }: PreviewProps) {
  const [page, setPage] = useState<WordPage | null>(null);
  const [problem, setProblem] = useState('');
  const insertPictureUrls = usePictures();
  useEffect(() => {
    const abortController = new AbortController();
    const show = (next: ConvertedPage | string) => {
      if (abortController.signal.aborted) return;
      const isProblem = typeof next === 'string';
      setProblem(isProblem ? next : '');
      if (!isProblem) setPage(insertPictureUrls(next));
    };
    convertContent(content, abortController.signal).then(show, ({ message }: Error) =>
      show(isForUser(message) ? `${message}。` : '这份文件在这里看不了。'),
    );
    return () => abortController.abort();
  }, [content]);

  if (!page && problem) return <PreviewFailure reason={problem} document={document} />;
  if (!page) return <p class="hint opening">正在打开…</p>;
  return (
    <div class="word">
      <p class="hint">
        {/* If the changed file can't be read, the old text stays: another program may still be writing the file. */}
        {problem ? `${problem}下面是改动之前的文字。` : '只显示正文，没有页眉、页脚、批注和版式。'}
        {!problem && page.hasTrackedChanges && '修订按已接受显示。'}
        <Action run={() => openInSystem(document)}>用默认程序打开</Action>
      </p>
      <WordFrame name={document.file().name} html={page.html} />
    </div>
  );
}

/**
 * Returns a function that inserts the pictures' addresses into the HTML. The addresses stay the same when the file
 * changes, so that `WordFrame` can find the reading position.
 */
function usePictures(): (page: ConvertedPage) => WordPage {
  const urlByPicture = useRef(new Map<string, string>()).current;
  const revokeAll = () => {
    for (const address of urlByPicture.values()) URL.revokeObjectURL(address);
  };
  useEffect(() => revokeAll, []);
  return ({ html, pictures, hasTrackedChanges }) => {
    for (const [name, picture] of pictures)
      if (!urlByPicture.has(name)) urlByPicture.set(name, URL.createObjectURL(picture));
    const shownHtml = html.replace(/(?<=<img src=")[^"]+/g, (name) => urlByPicture.get(name) ?? '');
    return { html: shownHtml, hasTrackedChanges };
  };
}

async function convertContent(
  content: PagedContent,
  abortSignal: AbortSignal,
): Promise<ConvertedPage | string> {
  const [bytes, { convert }] = await Promise.all([content.read(), import('./converter.ts')]);
  abortSignal.throwIfAborted();
  if (bytes.length === 0) return '这份文件是空的。';
  if (OLD_OR_LOCKED_START.every((byte, index) => bytes[index] === byte))
    return '这份文件设了密码，或是旧版 Word 的格式，在这里看不了。';
  const page = await convert(bytes, abortSignal);
  if (page === 'tooLong') return '这份文件太长，在这里看不了。';
  return page ?? '这份文件已损坏，或不是 Word 文件，在这里看不了。';
}
