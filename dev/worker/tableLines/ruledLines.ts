// Finds the long thin strokes of a picture, also where they lean a little, are broken, or have letters on them.

/** One byte for each pixel. */
export interface Plane {
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
}

/** A plane seen along its rows, or along its columns: `along * alongStep + across * acrossStep` is the pixel's place. */
export interface Direction {
  readonly length: number;
  readonly breadth: number;
  readonly alongStep: number;
  readonly acrossStep: number;
}

export const alongRows = ({ width, height }: Plane): Direction => ({
  length: width,
  breadth: height,
  alongStep: 1,
  acrossStep: width,
});
export const alongColumns = ({ width, height }: Plane): Direction => ({
  length: height,
  breadth: width,
  alongStep: width,
  acrossStep: 1,
});

export interface Line {
  readonly start: number;
  end: number;
  thickness: number;
  /** Where it lies across, once for every `STRETCH` pixels. */
  readonly places: number[];
}

const STRETCH = 16;
/** Broken lines have small gaps; more of them would connect the strokes of letters. */
const WIDEST_GAP = 3;
const STEEPEST = 0.06;

export const lengthOf = ({ start, end }: Line): number => end - start + 1;

/** Where the line lies across, or would if it were longer. */
export function placeAt({ start, places }: Line, along: number): number {
  const at = (along - start) / STRETCH;
  const before = Math.min(Math.max(0, Math.floor(at)), Math.max(0, places.length - 2));
  const place = places[before]!;
  return place + ((places[before + 1] ?? place) - place) * (at - before);
}

/** Pixels: the thickest line that a picture of this size has. */
export const thickestLine = ({ width, height }: Plane): number =>
  Math.min(20, 4 + Math.round(Math.min(width, height) / 200));

/**
 * Goes along the picture once. Each short run of dark pixels across goes on the line that ended beside it, if there is one;
 * what is known of that line is kept at the place where it was last seen.
 */
export function findLines({ bytes: dark }: Plane, direction: Direction, thickest: number): Line[] {
  const { length, breadth, alongStep, acrossStep } = direction;
  const starts = new Int32Array(breadth);
  const lastSeen = new Int32Array(breadth).fill(-length);
  const lines: (Line | undefined)[] = [];
  const found: Line[] = [];
  const widestLetter = 5 * thickest;

  /** Letters may hide a stretch of the line, but hardly anything may be missing. */
  const isConnected = (along: number, across: number): boolean => {
    const last = lastSeen[across]!;
    if (along - last > widestLetter) return false;
    let missing = 0;
    for (let between = last + 1; between < along; between++) {
      if (!dark[between * alongStep + across * acrossStep] && ++missing > WIDEST_GAP) return false;
    }
    return true;
  };

  const goOn = (along: number, top: number, bottom: number): void => {
    let from = -1;
    for (let place = Math.max(0, top - 2); place <= Math.min(breadth - 1, bottom + 2); place++) {
      if (lastSeen[place]! >= along || !isConnected(along, place)) continue;
      if (from === -1 || starts[place]! < starts[from]!) from = place;
    }
    const middle = (top + bottom) >> 1;
    const start = from === -1 ? along : starts[from]!;
    let line = from === -1 ? undefined : lines[from];
    if (from !== -1) {
      lastSeen[from] = -length;
      lines[from] = undefined;
    }
    if (!line && along - start >= STRETCH) {
      line = { start, end: along, thickness: bottom - top + 1, places: [middle] };
      found.push(line);
    }
    if (line) {
      line.end = along;
      line.thickness += (bottom - top + 1 - line.thickness) / 32;
      while (line.places.length * STRETCH <= along - start) line.places.push(middle);
    }
    starts[middle] = start;
    lastSeen[middle] = along;
    lines[middle] = line;
  };

  for (let along = 0; along < length; along++) {
    let top = -1;
    for (let across = 0, place = along * alongStep; across <= breadth; across++, place += acrossStep) {
      if (across < breadth && dark[place]) {
        if (top === -1) top = across;
      } else if (top !== -1) {
        if (across - top <= thickest) goOn(along, top, across - 1);
        top = -1;
      }
    }
  }
  return found.filter((line) => {
    const lean = Math.abs(line.places.at(-1)! - line.places[0]!);
    return lean <= 2 + lengthOf(line) * STEEPEST && isOnPaper(dark, direction, line);
  });
}

/** Of the pixels there. Letters may stand close to a line. */
const MOST_BESIDE = 0.3;
const BESIDE = [3, 4, 5, 6, 7];

/** Where it is dark all around, as on cloth and wood, no line was drawn. */
function isOnPaper(dark: Uint8Array, { breadth, alongStep, acrossStep }: Direction, line: Line): boolean {
  let beside = 0;
  for (let along = line.start; along <= line.end; along++) {
    const middle = Math.round(placeAt(line, along));
    for (const distance of BESIDE) {
      const aside = Math.round(line.thickness / 2) + distance;
      if (middle >= aside) beside += dark[along * alongStep + (middle - aside) * acrossStep]!;
      if (middle + aside < breadth) beside += dark[along * alongStep + (middle + aside) * acrossStep]!;
    }
  }
  return beside <= 2 * BESIDE.length * lengthOf(line) * MOST_BESIDE;
}
