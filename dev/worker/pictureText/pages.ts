// Prepares pictures for the models: turns them upright, draws them on white, reduces wide pictures and cuts long ones
// into pieces.
import { type Canvas, createCanvas, type Image, loadImage } from '@napi-rs/canvas';
import { imageSize } from 'image-size';
import sharp from 'sharp';

const MAX_PIXELS = 100_000_000;
const MAX_WIDTH = 2400;
const MAX_HEIGHT = 3600;
/** The width of the white border that is added to a picture. The model doesn't find text at the very edge. */
const MARGIN = 20;

export async function* pagesOf(picture: Uint8Array): AsyncGenerator<Canvas> {
  // Checks the size first: even a small file can contain a picture that would fill the memory.
  const { width, height, type } = imageSize(picture);
  if (width * height > MAX_PIXELS) throw new Error('The picture is too large.');
  if (type !== 'tiff') return yield* piecesOf(await loadImage(picture));
  const { pages = 1 } = await sharp(picture).metadata();
  for (let page = 0; page < pages; page++) {
    const upright = sharp(picture, { page, limitInputPixels: MAX_PIXELS }).autoOrient();
    yield* piecesOf(await loadImage(await upright.png().toBuffer()));
  }
}

/** Cuts a long picture into pieces. A screenshot, for example, may show a whole conversation. */
function* piecesOf(image: Image): Generator<Canvas> {
  const scale = Math.min(1, MAX_WIDTH / image.width);
  for (let top = 0, bottom = 0; top < image.height; top = bottom) {
    bottom = top + MAX_HEIGHT / scale;
    if (bottom < image.height) bottom = top + findEmptyRow(drawPiece(image, top, bottom, scale)) / scale;
    else bottom = image.height;
    yield drawPiece(image, top, bottom, scale);
  }
}

/**
 * Returns the row of pixels at which the piece should be cut. Looks in the lower half for the row with the least
 * content on it and near it.
 */
function findEmptyRow(piece: Canvas): number {
  const { width, height } = piece;
  const { data } = piece.getContext('2d').getImageData(0, 0, width, height);
  const rowOf = (y: number) => data.subarray(4 * width * y, 4 * width * (y + 1));
  const contrastByRow = Array.from({ length: height }, (_, y) =>
    rowOf(y).reduce((sum, light, place, row) => sum + Math.abs(light - row[Math.max(0, place - 4)]), 0),
  );
  let best = { contrast: Number.POSITIVE_INFINITY, y: 0 };
  for (let y = height >> 1; y < height - 2 * MARGIN; y++) {
    const nearbyContrast = contrastByRow.slice(y - 8, y + 9).reduce((sum, row) => sum + row);
    if (nearbyContrast <= best.contrast) best = { contrast: nearbyContrast, y };
  }
  return best.y - MARGIN;
}

function drawPiece(image: Image, top: number, bottom: number, scale: number): Canvas {
  const [width, height] = [image.width * scale, (bottom - top) * scale];
  const canvas = createCanvas(Math.ceil(width) + 2 * MARGIN, Math.ceil(height) + 2 * MARGIN);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, top, image.width, bottom - top, MARGIN, MARGIN, width, height);
  return canvas;
}
