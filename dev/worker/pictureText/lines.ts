// Reads the lines of a page, several at once: with one after the other, most processors would wait.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { type Canvas, createCanvas } from '@napi-rs/canvas';
import type { Corners } from './finding.ts';
import { THREAD_COUNT, toGrayImage } from './models.ts';

const LINE_HEIGHT = 48;
/** Of two narrow digits that are alike, one would be lost. */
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
  const across = Math.hypot(topRight.x - topLeft.x, topRight.y - topLeft.y);
  const down = Math.hypot(bottomRight.x - topRight.x, bottomRight.y - topRight.y);
  // A column is read lying on its side.
  const [start, end, length, height] =
    down < 1.5 * across ? [topLeft, topRight, across, down] : [topRight, bottomRight, down, across];
  const line = createCanvas(Math.ceil((HORIZONTAL_STRETCH * LINE_HEIGHT * length) / height), LINE_HEIGHT);
  const context = line.getContext('2d');
  context.imageSmoothingQuality = 'high';
  context.scale(line.width / length, LINE_HEIGHT / height);
  context.rotate(-Math.atan2(end.y - start.y, end.x - start.x));
  context.drawImage(page, -start.x, -start.y);
  return line;
}
