// A PDF file: its pages one below the other, or why there are none.
import { useEffect, useRef, useState } from 'preact/hooks';
import { isForUser } from '../../failures.ts';
import type { PagedContent } from '../../files/documentContent.ts';
import type { PreviewProps } from '../preview.ts';
import { Unshown } from '../unshown.tsx';
import { PageList, type ShownFile } from './pageList.tsx';
import { openPdf, type PdfFile } from './pdfEngine.ts';

const DAMAGED = '这份文件已损坏，在这里看不了。';
/** By the names of the engine's errors. */
const FAILURE_TEXTS: Readonly<Record<string, string>> = {
  PasswordException: '这份文件有密码，在这里看不了。',
  InvalidPDFException: DAMAGED,
  // A page is damaged. Without it, this would be another document.
  UnknownErrorException: DAMAGED,
};

/** Another document begins anew. */
export const PdfPreview = (props: PreviewProps) => <Preview key={props.document} {...props} />;

function Preview({ document, content }: PreviewProps) {
  const shown = usePdfFile(content);
  const readingPosition = useRef(0);
  if (shown === null) return <p class="hint opening">正在打开…</p>;
  if (typeof shown === 'string') return <Unshown reason={shown} document={document} />;
  return <PageList {...shown} readingPosition={readingPosition} />;
}

/** The pages, or words that say why there are none. They stay until those of the next content are there. */
function usePdfFile(content: PagedContent): ShownFile | string | null {
  const [shown, setShown] = useState<ShownFile | string | null>(null);
  const openFile = useRef<PdfFile | null>(null);
  useEffect(() => {
    let next: PdfFile | null = null;
    let isCancelled = false;
    const replaceOpenFile = (file: PdfFile | null) => {
      openFile.current?.close();
      openFile.current = file;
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
      // A file that is gone for the moment stays in view.
      if (isCancelled || (openFile.current && !next)) return;
      next?.close();
      replaceOpenFile(null);
      setShown(FAILURE_TEXTS[name] ?? (isForUser(message) ? `${message}。` : '这份文件在这里看不了。'));
    });
    return () => {
      isCancelled = true;
      next?.close();
    };
  }, [content]);
  useEffect(() => () => openFile.current?.close(), []);
  return shown;
}
