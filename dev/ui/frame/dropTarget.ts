import { attempt } from '../notices.ts';

/** What an element needs to take dropped files. It is marked while they hang over it. */
export function takesFiles(take: (files: readonly File[]) => Promise<unknown>) {
  const mark = ({ currentTarget }: DragEvent, isOver: boolean) =>
    (currentTarget as Element).toggleAttribute('data-drop', isOver);
  return {
    onDragOver(event: DragEvent): void {
      event.preventDefault();
      mark(event, true);
    },
    onDragLeave: (event: DragEvent) => void mark(event, false),
    onDrop(event: DragEvent): void {
      event.preventDefault();
      mark(event, false);
      const files = [...(event.dataTransfer?.files ?? [])];
      void attempt(() => take(files));
    },
  };
}
