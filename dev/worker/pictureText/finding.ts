// Finds the lines of text on a page.
import type { Canvas } from '@napi-rs/canvas';
import { type Box, DetectionService } from 'paddleocr';
import { imageOf, modelOf, RED_LIGHT, runtime, THREADS } from './models.ts';

/** Clockwise, from the top left. */
export type Corners = NonNullable<Box['points']>;

/** Red ink is as light as paper. */
const WITHOUT_RED = [1.2, -0.2, 0];
const NO_LIMIT = 100_000;
const SMALLER = 1300;

const finder = new DetectionService(runtime, await modelOf('ch_PP-OCRv4_det_infer.onnx', THREADS), {
  maxSideLength: NO_LIMIT,
  maxSideLimit: NO_LIMIT,
  maxCandidates: NO_LIMIT,
  // Any closer, and 甲方 becomes 申方; any wider, and the line of a table becomes a 1.
  unclipRatio: 1.8,
  boxScoreThreshold: 0.5,
});

/**
 * At one size, the finder may miss the middle of a number; and with the letters of a seal, the line that runs into them.
 * So it looks twice, and the longer line counts: that of the second look only if it is longer by a quarter.
 */
export async function findLines(page: Canvas): Promise<Corners[]> {
  const first = await finder.run(imageOf(page, RED_LIGHT));
  const second = await finder.run(imageOf(page, WITHOUT_RED), { maxSideLength: SMALLER });
  const found = [...first, ...second].map(({ points }, index) => {
    const corners = points as Corners;
    return { corners, length: layOf(corners).length * (index < first.length ? 1.25 : 1) };
  });
  const lines: Corners[] = [];
  for (const { corners } of found.sort((one, other) => other.length - one.length))
    if (!lines.some((longer) => isWithin(middleOf(corners), longer))) lines.push(corners);
  return lines;
}

const middleOf = ([start, , end]: Corners) => ({ x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 });

function isWithin(place: Corners[0], line: Corners): boolean {
  const { start, end, length, height } = layOf(line);
  const [right, down] = [(end.x - start.x) / length, (end.y - start.y) / length];
  const [x, y] = [place.x - start.x, place.y - start.y];
  const [along, below] = [x * right + y * down, y * right - x * down];
  return along > 0 && along < length && below > 0 && below < height;
}

/** A column of letters lies on its side. */
export function layOf([topLeft, topRight, bottomRight]: Corners) {
  const across = Math.hypot(topRight.x - topLeft.x, topRight.y - topLeft.y);
  const down = Math.hypot(bottomRight.x - topRight.x, bottomRight.y - topRight.y);
  return down < 1.5 * across
    ? { start: topLeft, end: topRight, length: across, height: down }
    : { start: topRight, end: bottomRight, length: down, height: across };
}
