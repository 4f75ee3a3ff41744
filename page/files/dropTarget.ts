import { attempt } from '../common/notices.ts';
import type { DroppedItem } from './droppedFiles.ts';

/** Returns event handlers that let an element accept dropped files, and mark it while files are dragged over it. */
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
      // Read the files now: they aren't available after the event.
      const droppedItems = Array.from(event.dataTransfer?.items ?? [], (item) => ({
        file: item.getAsFile(),
        isFolder: item.webkitGetAsEntry()?.isDirectory === true,
      }));
      void attempt(() => handleFiles(droppedItems.filter((one): one is DroppedItem => one.file !== null)));
    },
  };
}
