// Turns a picture upright, lights it evenly and takes off the lines of tables. Letters that stand on them stay whole.
import { createCanvas, type Image, loadImage } from '@napi-rs/canvas';

/** A page at 400 dots an inch. Opened, each takes some ten bytes. */
const MOST_PIXELS = 25_000_000;
/** More are the pattern of a cloth or a wall. */
const MOST_LINES = 500;
const WHITE = 255;
const DARK = 0.85 * WHITE;
/** Added to all light, or the grain of a dark ground would look as strong as letters. */
const GRAIN = 32;

/** Null where it can't be opened. */
export async function cleared(picture: Uint8Array): Promise<Uint8Array | null> {
  const image = mayBeOpened(Buffer.from(picture)) && (await loadImage(picture).catch(() => null));
  if (!image) return null;
  const { width, height } = image;
  const light = evenlyLit(image);
  eraseTableLines(light, width, height);
  return Buffer.concat([Buffer.from(`P5 ${width} ${height} 255\n`), light]);
}

/** A small file may fill the whole memory. Scans and photographs are PNG or JPEG; others stay as they are. */
function mayBeOpened(picture: Buffer): boolean {
  const text = picture.toString('latin1');
  if (/^\x89PNG.{20}/s.test(text)) return picture.readUInt32BE(16) * picture.readUInt32BE(20) <= MOST_PIXELS;
  // A small preview may stand before the picture itself.
  const sizes = Array.from(
    text.matchAll(/\xff[\xc0-\xc2]\0[\x0b\x11\x14]\x08(?=.{4})/gs),
    ({ index }) => picture.readUInt16BE(index + 5) * picture.readUInt16BE(index + 7),
  );
  return sizes.length > 0 && Math.max(...sizes) <= MOST_PIXELS;
}

/**
 * The picture in grey, turned as the camera has noted. What is lighter or darker than the ground around it becomes dark
 * on white: the recognition sees nothing in shadows, and little where white letters stand above black ones.
 */
function evenlyLit(image: Image): Buffer {
  const { width, height } = image;
  const context = createCanvas(width, height).getContext('2d');
  // Where the picture is transparent, paper is seen.
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.filter = 'grayscale(1)';
  context.drawImage(image, 0, 0);
  // The edge stays white, so nobody needs to look out for it.
  const light = Buffer.alloc(width * height, WHITE);
  // Large photos have large letters, and each part needs more ground than letters.
  const size = Math.max(64, Math.ceil(width / 20));
  for (let top = 1; top < height - 1; top += size)
    for (let left = 1; left < width - 1; left += size) {
      const columns = Math.min(size, width - 1 - left);
      const { data } = context.getImageData(left, top, columns, Math.min(size, height - 1 - top));
      const greys = new Uint8Array(data.length / 4).map((_, index) => data[index * 4]);
      // Rather a little too light: beside a dark heading, the paper counts.
      const ground = greys.toSorted()[Math.floor(greys.length * 0.6)] + GRAIN;
      for (let index = 0; index < greys.length; index++) {
        const place = (top + Math.floor(index / columns)) * width + left + (index % columns);
        const here = greys[index] + GRAIN;
        // Paper is never quite even.
        light[place] = Math.min(WHITE, 1.1 * WHITE * Math.min(here / ground, ground / here));
      }
    }
  return light;
}

function eraseTableLines(light: Buffer, width: number, height: number): void {
  const dark = light.map((value) => Number(value < DARK));
  const across: View = { length: width, breadth: height, placeOf: (x, y) => y * width + x };
  const down: View = { length: height, breadth: width, placeOf: (y, x) => y * width + x };
  // The strokes of letters are at most 30 times as long as they are thick.
  const rows = findLines(dark, across).filter(
    (line) => lengthOf(line) >= Math.max(width / 10, 40 * line.thickness),
  );
  if (rows.length > MOST_LINES) return;
  const columns = findLines(dark, down);
  // Each side of a frame meets two others.
  const dividing = columns.filter((column) => crossings(column, rows) > 2);
  const tableRows = rows.filter((row) => crossings(row, dividing) > 1);
  for (const row of tableRows) erase(row, light, dark, across);
  // Where lines cross, each looks like a letter on the other until one of them is gone.
  for (const column of columns) if (crossings(column, tableRows) > 1) erase(column, light, dark, down);
}

/** The picture's pixels along its rows, or along its columns. */
interface View {
  readonly length: number;
  readonly breadth: number;
  placeOf(along: number, across: number): number;
}

interface Run {
  readonly across: number;
  readonly start: number;
  readonly end: number;
}

/** One that leans a little is a row of dark runs, each beginning where the one before it ends, or beside it. */
interface Line {
  readonly runs: Run[];
  end: number;
  thickness: number;
}

/** In pixels, as all that follows. */
const SHORTEST_RUN = 16;
/** Within a run, and between those of one line. */
const WIDEST_GAP = 2;
const THICKEST = 12;

const lengthOf = ({ runs, end }: Line) => end - runs[0].start;

function findLines(dark: Uint8Array, view: View): Line[] {
  const lines: Line[] = [];
  const passing: { line: Line; end: number }[] = [];
  for (const run of findRuns(dark, view)) {
    // A dark heading would take along the lines that begin with it.
    if (thicknessOf([run], dark, view) > THICKEST) continue;
    const before = [0, -1, 1, -2, 2]
      .map((aside) => passing[run.across + aside])
      .find((other) => other && run.start <= other.end + WIDEST_GAP);
    const line = before?.line ?? { runs: [], end: 0, thickness: 0 };
    if (!before) lines.push(line);
    line.runs.push(run);
    line.end = Math.max(line.end, run.end);
    passing[run.across] = { line, end: run.end };
  }
  for (const line of lines) line.thickness = thicknessOf(line.runs, dark, view);
  return lines.sort((one, other) => one.runs[0].across - other.runs[0].across);
}

/** In the order in which they begin. Letters that stand on a line don't interrupt them. */
function findRuns(dark: Uint8Array, { length, breadth, placeOf }: View): Run[] {
  const runs: Run[] = [];
  for (let across = 0; across < breadth; across++) {
    let [start, end] = [0, 0];
    for (let along = 0; along < length; along++) {
      if (!dark[placeOf(along, across)]) continue;
      if (along > end + WIDEST_GAP) {
        if (end - start >= SHORTEST_RUN) runs.push({ across, start, end });
        start = along;
      }
      end = along + 1;
    }
    if (end - start >= SHORTEST_RUN) runs.push({ across, start, end });
  }
  return runs.sort((one, other) => one.start - other.start);
}

/** In the middle of all that were measured, because letters stand on some of the places. */
function thicknessOf(runs: readonly Run[], dark: Uint8Array, view: View): number {
  const measured: number[] = [];
  for (const { across, start, end } of runs)
    for (let along = start; along < end; along += SHORTEST_RUN / 2) {
      const [top, bottom] = darkAround(dark, view, along, across, THICKEST);
      measured.push(bottom - top);
    }
  return measured.sort((one, other) => one - other)[measured.length >> 1];
}

/** From where to where it is dark across a line, as far as that is at most a little more than `most`. */
function darkAround(dark: Uint8Array, { placeOf }: View, along: number, across: number, most: number) {
  let [top, bottom] = [across, across + 1];
  while (dark[placeOf(along, top - 1)] && bottom - top <= most) top -= 1;
  while (dark[placeOf(along, bottom)] && bottom - top <= most) bottom += 1;
  return [top, bottom] as const;
}

/** How many of the others a line meets. Double ones count once: no text has room between them. */
const crossings = (line: Line, others: readonly Line[]) =>
  others
    .filter((other) => {
      const along = placeAt(other, middleOf(line));
      // One may end a little before the other.
      const reach = 1 + (line.thickness + other.thickness) / 2;
      return isOn(line, along, reach) && isOn(other, placeAt(line, along), reach);
    })
    .map((other) => placeAt(other, middleOf(line)))
    .filter((place, index, places) => index === 0 || place - places[index - 1] >= 14).length;

const isOn = ({ runs, end }: Line, along: number, reach: number) =>
  along >= runs[0].start - reach && along <= end + reach;

const middleOf = (line: Line) => placeAt(line, (line.runs[0].start + line.end) / 2);

/** Where the line lies across, or would if it were longer. */
function placeAt({ runs, end }: Line, along: number): number {
  const [first, last] = [runs[0], runs.at(-1)!];
  return first.across + ((last.across - first.across) * (along - first.start)) / (end - first.start);
}

function erase({ runs, thickness }: Line, light: Buffer, dark: Uint8Array, view: View): void {
  // What reaches further out of the line belongs to a letter, which keeps its stretch of the line.
  const most = thickness + 2;
  for (const { across, start, end } of runs)
    for (let along = start; along < end; along++) {
      const [top, bottom] = darkAround(dark, view, along, across, most);
      if (bottom - top > most) continue;
      // Its edges are only a little darker than the paper.
      for (let place = top - 1; place <= bottom; place++) {
        light[view.placeOf(along, place)] = WHITE;
        dark[view.placeOf(along, place)] = 0;
      }
    }
}
