import { attempt } from '../notices.ts';

/** Lets the user drop files on the element, which is marked while they hang over it. */
export function acceptFiles(element: HTMLElement, take: (files: readonly File[]) => Promise<unknown>): void {
  const mark = (isOver: boolean) => element.classList.toggle('drop', isOver);
  element.ondragover = (event) => {
    event.preventDefault();
    mark(true);
  };
  element.ondragleave = () => mark(false);
  element.ondrop = (event) => {
    event.preventDefault();
    mark(false);
    const files = [...(event.dataTransfer?.files ?? [])];
    void attempt(() => take(files));
  };
}
