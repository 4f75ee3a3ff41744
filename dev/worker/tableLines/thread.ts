// Takes the lines of tables off one picture, in a thread of its own: the worker goes on answering meanwhile.
import { parentPort, workerData } from 'node:worker_threads';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { withoutTables } from './erasing.ts';
import type { Plane } from './ruledLines.ts';

/** Rows that are drawn at a time: a whole picture in colour would take the memory several times over. */
const STRIP = 256;

async function greyPlane(picture: Uint8Array): Promise<Plane> {
  const image = await loadImage(picture);
  const { width, height } = image;
  const context = createCanvas(width, STRIP).getContext('2d');
  const bytes = new Uint8Array(width * height);
  for (let top = 0; top < height; top += STRIP) {
    // Where the picture is transparent, paper is seen.
    context.fillStyle = 'white';
    context.fillRect(0, 0, width, STRIP);
    context.drawImage(image, 0, -top);
    const { data } = context.getImageData(0, 0, width, STRIP);
    const end = Math.min(bytes.length, (top + STRIP) * width);
    for (let place = top * width, from = 0; place < end; place++, from += 4)
      bytes[place] = (data[from]! * 77 + data[from + 1]! * 151 + data[from + 2]! * 28) >> 8;
  }
  return { bytes, width, height };
}

const picture = withoutTables(await greyPlane(workerData as Uint8Array));
if (picture) {
  const head = Buffer.from(`P5 ${picture.width} ${picture.height} 255\n`);
  parentPort?.postMessage(Buffer.concat([head, picture.bytes]));
}
