import type { DroppedItem } from '../files/droppedFiles.ts';
import { attempt } from '../notices.ts';

/** What an element needs to take dropped files. It is marked while they hang over it. */
export function createDropHandlers(handleFiles: (files: readonly DroppedItem[]) => Promise<unknown>) {
  const markDropTarget = ({ currentTarget }: DragEvent, isOver: boolean) =>
    (currentTarget as Element).toggleAttribute('data-drop', isOver);
  return {
    onDragOver(event: DragEvent): void {
      event.preventDefault();
      markDropTarget(event, true);
    },
    onDragLeave: (event: DragEvent) => void markDropTarget(event, false),
    onDrop(event: DragEvent): void {
      event.preventDefault();
      markDropTarget(event, false);
      // Only while the event lasts.
      const dropped = Array.from(event.dataTransfer?.items ?? [], (item) => ({
        file: item.getAsFile(),
        isFolder: item.webkitGetAsEntry()?.isDirectory === true,
      }));
      void attempt(() => handleFiles(dropped.filter((one): one is DroppedItem => one.file !== null)));
    },
  };
}
