// Finds the lines of text on a page.
import type { Canvas } from '@napi-rs/canvas';
import { type Box, DetectionService } from 'paddleocr';
import { loadModel, onnxRuntime, THREAD_COUNT, toGrayImage } from './models.ts';

/** Clockwise, from the top left. */
export type Corners = NonNullable<Box['points']>;

const lineDetector = new DetectionService(
  onnxRuntime,
  await loadModel('ch_PP-OCRv4_det_infer.onnx', THREAD_COUNT),
  {
    // On a larger picture, the middle of a number may be missed.
    maxSideLength: 1600,
    maxCandidates: Number.POSITIVE_INFINITY,
    // Any closer, and 甲方 becomes 申方; any wider, and the line of a table becomes a 1.
    unclipRatio: 1.8,
    boxScoreThreshold: 0.5,
  },
);

export async function findLines(page: Canvas): Promise<Corners[]> {
  const boxes = await lineDetector.run(toGrayImage(page));
  return boxes.map(({ points }) => points as Corners);
}
