/*
 * Renders Unshown for the document, without reading the file's content.
 */
import type { PreviewProps } from '../preview.ts';
import { Unshown } from '../unshown.tsx';

export function WordPreview({ document }: PreviewProps) {
  return <Unshown why="这种文件在这里看不了。" document={document} />;
}
