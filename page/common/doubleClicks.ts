// Only the first click of a double click presses a button or link. After that, another button may be there.
let hasPressedButton = false;

document.addEventListener(
  'click',
  (event) => {
    if (event.detail < 2) hasPressedButton = false;
    if (!(event.target as Element).closest('a, button')) return;
    if (hasPressedButton) {
      event.preventDefault();
      event.stopPropagation();
    }
    hasPressedButton = true;
  },
  { capture: true },
);
