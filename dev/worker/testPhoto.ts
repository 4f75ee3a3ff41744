// For tests: pictures of texts and tables, as a camera would take them of letters and lists.
import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas';

const FONT = '40px "Noto Sans CJK SC", sans-serif';

export const photoOf = (lines: readonly string[]): Buffer =>
  draw(900, 100 * (lines.length + 1), (context) => {
    for (const [index, line] of lines.entries()) context.fillText(line, 60, 100 * (index + 1));
  });

/** The sheet leans a little. On a dark heading the words are white. */
export function photoOfTable(rows: readonly (readonly string[])[], hasDarkHeading = false): Buffer {
  const [width, height] = [260, 64];
  const [right, bottom] = [60 + width * rows[0]!.length, 60 + height * rows.length];
  return draw(right + 60, bottom + 60, (context) => {
    context.rotate(0.015);
    for (let x = 60; x <= right; x += width) context.fillRect(x, 60, 3, bottom - 60);
    for (let y = 60; y <= bottom; y += height) context.fillRect(60, y, right - 60, 3);
    if (hasDarkHeading) context.fillRect(60, 60, right - 60, height);
    for (const [row, cells] of rows.entries()) {
      context.fillStyle = hasDarkHeading && row === 0 ? 'white' : 'black';
      for (const [column, cell] of cells.entries())
        context.fillText(cell, 75 + width * column, 108 + height * row);
    }
  });
}

/** Long lines that are no table: 电话：____. */
export const photoOfBlanks = (labels: readonly string[]): Buffer =>
  draw(900, 100 * (labels.length + 1), (context) => {
    for (const [index, label] of labels.entries()) {
      context.fillText(label, 60, 100 * (index + 1));
      context.fillRect(300, 100 * (index + 1) + 8, 540, 3);
    }
  });

function draw(width: number, height: number, write: (context: SKRSContext2D) => void): Buffer {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.fillStyle = 'black';
  context.font = FONT;
  write(context);
  return canvas.toBuffer('image/png');
}
