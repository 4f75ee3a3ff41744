// Recognises the lines of a page in several threads at once, because a single line uses only one processor.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { type Canvas, createCanvas } from '@napi-rs/canvas';
import type { Corners } from './finding.ts';
import { THREAD_COUNT, toGrayImage } from './models.ts';

const LINE_HEIGHT = 48;
/** Lines are stretched by this factor. Otherwise the model may read two equal narrow digits, such as 11, as one. */
const HORIZONTAL_STRETCH = 1.4;

const readers = Array.from(
  { length: THREAD_COUNT },
  () => new Worker(new URL('lineReader.ts', import.meta.url)),
);

export async function readLines(page: Canvas, lines: readonly Corners[]): Promise<string[]> {
  const texts: string[] = [];
  const unread = lines.entries();
  const readRemainingLines = async (reader: Worker) => {
    for (const [index, corners] of unread) {
      reader.postMessage(toGrayImage(cutOutLine(page, corners)));
      [texts[index]] = await once(reader, 'message');
    }
  };
  await Promise.all(readers.map(readRemainingLines));
  return texts;
}

function cutOutLine(page: Canvas, [topLeft, topRight, bottomRight]: Corners): Canvas {
  const topLength = Math.hypot(topRight.x - topLeft.x, topRight.y - topLeft.y);
  const rightLength = Math.hypot(bottomRight.x - topRight.x, bottomRight.y - topRight.y);
  // Turns vertical text on its side, so that it can be read like any other line.
  const [start, end, length, height] =
    rightLength < 1.5 * topLength
      ? [topLeft, topRight, topLength, rightLength]
      : [topRight, bottomRight, rightLength, topLength];
  const line = createCanvas(Math.ceil((HORIZONTAL_STRETCH * LINE_HEIGHT * length) / height), LINE_HEIGHT);
  const context = line.getContext('2d');
  context.imageSmoothingQuality = 'high';
  context.scale(line.width / length, LINE_HEIGHT / height);
  context.rotate(-Math.atan2(end.y - start.y, end.x - start.x));
  context.drawImage(page, -start.x, -start.y);
  return line;
}
