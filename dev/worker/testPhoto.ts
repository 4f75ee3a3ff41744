// Creates pictures for tests. They look like photos of letters and tables.
import { createCanvas, loadImage, type SKRSContext2D } from '@napi-rs/canvas';

const FONT = '40px "Noto Sans CJK SC", sans-serif';

/** Draws each text on a line of its own. The first `whiteLineCount` lines are white on a dark background. */
export const photoOf = (lines: readonly string[], whiteLineCount = 0): Buffer =>
  drawPicture(900, 100 * (lines.length + 1), (context) => {
    context.fillStyle = 'darkgreen';
    if (whiteLineCount > 0) context.fillRect(0, 0, 900, 100 * whiteLineCount + 50);
    for (const [index, line] of lines.entries()) {
      context.fillStyle = index < whiteLineCount ? 'white' : 'black';
      context.fillText(line, 60, 100 * (index + 1));
    }
  });

/**
 * Returns the photo as a phone saves it when held sideways: the picture lies on its side, and an EXIF tag says how to
 * turn it. One side is in shadow.
 */
export async function turnSideways(photo: Buffer): Promise<Buffer> {
  const image = await loadImage(photo);
  const canvas = createCanvas(image.height, image.width);
  const context = canvas.getContext('2d');
  context.rotate(-Math.PI / 2);
  context.drawImage(image, -image.width, 0);
  const shadow = context.createLinearGradient(-image.width, 0, 0, 0);
  shadow.addColorStop(0, 'rgb(0 0 0 / 0.8)');
  shadow.addColorStop(1, 'rgb(0 0 0 / 0)');
  context.fillStyle = shadow;
  context.fillRect(-image.width, 0, image.width, image.height);
  const jpeg = canvas.toBuffer('image/jpeg');
  const exifSegment = 'ffe10022 457869660000 49492a0008000000 0100 1201030001000000 06000000 00000000';
  return Buffer.concat([
    jpeg.subarray(0, 2),
    Buffer.from(exifSegment.replaceAll(' ', ''), 'hex'),
    jpeg.subarray(2),
  ]);
}

/** Draws a table on a slightly tilted sheet. If the heading is dark, its text is white. */
export function photoOfTable(rows: readonly (readonly string[])[], hasDarkHeading = false): Buffer {
  const [width, height] = [260, 64];
  const [right, bottom] = [60 + width * rows[0].length, 60 + height * rows.length];
  return drawPicture(right + 60, bottom + 60, (context) => {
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

/** Prints the red letters of a seal over the text. */
export async function addSeal(photo: Buffer): Promise<Buffer> {
  const image = await loadImage(photo);
  return drawPicture(image.width, image.height, (context) => {
    context.drawImage(image, 0, 0);
    context.globalCompositeOperation = 'multiply';
    context.fillStyle = 'rgb(240 50 50)';
    context.fillText('合同专用章', 250, 95);
  });
}

function drawPicture(width: number, height: number, write: (context: SKRSContext2D) => void): Buffer {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.fillStyle = 'black';
  context.font = FONT;
  write(context);
  return canvas.toBuffer('image/png');
}
