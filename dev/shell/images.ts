// Stands in for Electron's images. Only the size is known: an empty image has the size 0.
import { readFileSync } from 'node:fs';
import type { NativeImage, ResizeOptions, Size } from 'electron';

export class StandInImage implements Pick<NativeImage, 'isEmpty' | 'getSize' | 'resize'> {
  readonly #size: Size;

  constructor(size: Size) {
    this.#size = size;
  }
  isEmpty = () => this.#size.width === 0;
  getSize = () => this.#size;
  resize({ width, height }: ResizeOptions): NativeImage {
    const size = { width: width ?? this.#size.width, height: height ?? this.#size.height };
    return new StandInImage(size) as unknown as NativeImage;
  }
}

export const nativeImage = {
  createEmpty: () => new StandInImage({ width: 0, height: 0 }) as unknown as NativeImage,
  createFromPath: (file: string) => new StandInImage(sizeOf(file)) as unknown as NativeImage,
};

/** Returns the size of a PNG or ICO file, or 0 for any other file. */
function sizeOf(file: string): Size {
  try {
    const bytes = readFileSync(file);
    if (bytes.toString('latin1', 1, 4) === 'PNG')
      return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
    // In an ICO file, 0 means a size of 256.
    if (bytes.readUInt32LE(0) === 0x10000) return { width: bytes[6] || 256, height: bytes[7] || 256 };
  } catch {
    // The file doesn't exist or is too short.
  }
  return { width: 0, height: 0 };
}
