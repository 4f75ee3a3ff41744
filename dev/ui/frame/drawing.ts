// When the page is drawn.
import { options } from 'preact';

let draw = () => {};

// An answer arrives in many more pieces than the screen can show.
options.debounceRendering = (drawChanges) => {
  draw = drawChanges;
  requestAnimationFrame(drawChanges);
};

/** For what must not be used any more from this moment on. */
export const drawNow = (): void => draw();
