// Finds the lines of text on a page.
import type { Canvas } from '@napi-rs/canvas';
import { type Box, DetectionService } from 'paddleocr';
import { loadModel, onnxRuntime, THREAD_COUNT, toGrayImage } from './models.ts';

/** The corners of a line of text, clockwise from the top left. */
export type Corners = NonNullable<Box['points']>;

const lineDetector = new DetectionService(
  onnxRuntime,
  await loadModel('ch_PP-OCRv4_det_infer.onnx', THREAD_COUNT),
  {
    // The longest side of the picture that the model gets. In a larger picture, it may miss the middle of a number.
    maxSideLength: 1600,
    maxCandidates: Number.POSITIVE_INFINITY,
    // How far the box around a line of text is enlarged. With less, 甲方 is read as 申方. With more, the border of a table
    // is read as a 1.
    unclipRatio: 1.8,
    boxScoreThreshold: 0.5,
  },
);

export async function findLines(page: Canvas): Promise<Corners[]> {
  const boxes = await lineDetector.run(toGrayImage(page));
  return boxes.map(({ points }) => points as Corners);
}
