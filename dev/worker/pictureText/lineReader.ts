// Runs in a thread and recognises the text of one line at a time. `lines.ts` starts several of these threads.
import { parentPort } from 'node:worker_threads';
import { Image, RecognitionService } from 'paddleocr';
import { loadModel, onnxRuntime, readModelFile } from './models.ts';

const reader = new RecognitionService(onnxRuntime, await loadModel('ch_PP-OCRv4_rec_infer.onnx', 1), {
  // The minimum width of a line's picture. With a larger value, short lines would be filled up with empty space.
  imageWidth: 1,
  charactersDictionary: ['', ...String(readModelFile('ppocr_keys_v1.txt')).split('\n'), ' '],
});

parentPort?.on('message', async ({ width, height, channels, data }: Image) => {
  const line = new Image(width, height, channels, data);
  const [{ text }] = await reader.run(line, [{ x: 0, y: 0, width, height }]);
  parentPort?.postMessage(text);
});
