// Shows the pages of a PDF file, or the reason why they can't be shown.
import { useEffect, useRef, useState } from 'preact/hooks';
import { isForUser } from '../../common/errorTexts.ts';
import type { PagedContent } from '../../files/documentContent.ts';
import type { PreviewProps } from '../preview.ts';
import { PreviewFailure } from '../previewFailure.tsx';
import { PageList, type ShownFile } from './pageList.tsx';
import { openPdf, type PdfFile } from './pdfEngine.ts';

const DAMAGED_TEXT = '这份文件已损坏，在这里看不了。';
/** Texts for the user, by the name of the error that pdf.js throws. */
const FAILURE_TEXTS: Readonly<Record<string, string>> = {
  PasswordException: '这份文件有密码，在这里看不了。',
  InvalidPDFException: DAMAGED_TEXT,
  // For example, one page is damaged. Don't show the others alone: a reader could miss that something is left out.
  UnknownErrorException: DAMAGED_TEXT,
};

/** The `key` makes sure that another document doesn't inherit the reading position. */
export const PdfPreview = (props: PreviewProps) => <Preview key={props.document} {...props} />;

function Preview({ document, content }: PreviewProps) {
  const shown = usePdfFile(content);
  const readingPosition = useRef(0);
  if (shown === null) return <p class="hint opening">正在打开…</p>;
  if (typeof shown === 'string') return <PreviewFailure reason={shown} document={document} />;
  return <PageList {...shown} readingPosition={readingPosition} />;
}

/**
 * Returns the file's pages, or a text that says why they can't be shown. When the file changes, the old pages stay
 * until the new ones are loaded.
 */
function usePdfFile(content: PagedContent): ShownFile | string | null {
  const [shown, setShown] = useState<ShownFile | string | null>(null);
  const openedFile = useRef<PdfFile | null>(null);
  useEffect(() => {
    let next: PdfFile | null = null;
    let isCancelled = false;
    const replaceOpenFile = (file: PdfFile | null) => {
      openedFile.current?.close();
      openedFile.current = file;
      next = null;
    };
    const load = async () => {
      const bytes = await content.read();
      if (isCancelled) return;
      next = openPdf(bytes);
      const { readText } = next;
      const pages = await next.pages;
      if (isCancelled) return;
      replaceOpenFile(next);
      setShown({ pages, readText });
    };
    load().catch(({ name, message }: Error) => {
      // If the changed file can't be read, keep showing the old pages.
      if (isCancelled || (openedFile.current && !next)) return;
      next?.close();
      replaceOpenFile(null);
      setShown(FAILURE_TEXTS[name] ?? (isForUser(message) ? `${message}。` : '这份文件在这里看不了。'));
    });
    return () => {
      isCancelled = true;
      next?.close();
    };
  }, [content]);
  useEffect(() => () => openedFile.current?.close(), []);
  return shown;
}
