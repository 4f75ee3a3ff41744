// For tests: a picture of a text, as a camera would take it of a letter.
import { createCanvas } from '@napi-rs/canvas';

export function photoOf(lines: readonly string[]): Buffer {
  const canvas = createCanvas(900, 100 * (lines.length + 1));
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = 'black';
  context.font = '40px "Noto Sans CJK SC", sans-serif';
  for (const [index, line] of lines.entries()) context.fillText(line, 60, 100 * (index + 1));
  return canvas.toBuffer('image/png');
}
