// Of the clicks of a double click only one presses a button or a link: by then another may lie there.
let hasPressed = false;

document.addEventListener(
  'click',
  (event) => {
    if (event.detail < 2) hasPressed = false;
    if (!(event.target as Element).closest('a, button')) return;
    if (hasPressed) {
      event.preventDefault();
      event.stopPropagation();
    }
    hasPressed = true;
  },
  { capture: true },
);
