// Makes Ctrl+Z undo only changes in the focused field. The browser has one history for all fields of the page.

/** Fields with changes that can be undone. The field that was edited last comes first. */
let editedFields: readonly Element[] = [];

/**
 * Deletes the undo history of a field. The browser does this when the field is moved, even to the same place.
 * Everything else in the field stays as it is.
 */
export function clearUndoHistory(field: Element | null): void {
  field?.parentElement?.moveBefore(field, field.nextSibling);
}

addEventListener('input', ({ target }) => {
  if (target !== editedFields[0])
    editedFields = [target as Element, ...editedFields.filter(({ isConnected }) => isConnected)];
});

addEventListener('beforeinput', (event) => {
  const { inputType } = event;
  const undoneField = event.target as Element;
  const field = document.activeElement as Element;
  if (inputType === 'historyUndo') editedFields = editedFields.slice(editedFields.indexOf(undoneField));
  if (!inputType.startsWith('history') || undoneField === field) return;
  // The user wants to undo a change in the focused field, but the browser would first undo later changes in other
  // fields. So the history of those fields is deleted. This is allowed if the focused field is the text of a file, or
  // if the other fields are short, such as the search field. If it isn't allowed, Ctrl+Z does nothing.
  const editedSince = editedFields.slice(0, Math.max(0, editedFields.indexOf(field)));
  const canLoseHistory = (other: Element) =>
    field.matches('.document textarea') || !other.matches('textarea');
  if (editedSince.length > 0 && editedSince.every(canLoseHistory)) editedSince.forEach(clearUndoHistory);
  else event.preventDefault();
});
