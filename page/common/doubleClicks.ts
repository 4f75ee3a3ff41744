// Only the first click of a double click presses a button or link. After that, another button may be there.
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
