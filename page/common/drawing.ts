// Controls when the page is drawn.
import { options } from 'preact';

let draw = () => {};

// Draw once per frame: an answer arrives in many more pieces than the screen can show.
options.debounceRendering = (drawChanges) => {
  draw = drawChanges;
  requestAnimationFrame(drawChanges);
};

/** Draws all changes immediately. Needed if the user must not be able to use an old element any more. */
export const drawNow = (): void => draw();
