// What the document worker calls the formats of files, by their extensions.
import { ownValue } from '../../../src/services/dsh/text.ts';

/** Extensions whose own word is the worker's word, and those that share another's. */
const EXTENSION_FORMATS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    'docx doc xlsx xls pptx ppt pdf txt md csv html png webp bmp gif'
      .split(' ')
      .map((extension) => [extension, extension]),
  ),
  jpg: 'jpeg',
  jpeg: 'jpeg',
  jfif: 'jpeg',
  tif: 'tiff',
  tiff: 'tiff',
};

export const isWorkerExtension = (extension: string): boolean =>
  Object.hasOwn(EXTENSION_FORMATS, extension.toLowerCase());

/** The worker tries what it doesn't know as a Word file. */
export function documentFormatForExtension(extension: string): string {
  return ownValue(EXTENSION_FORMATS, extension.toLowerCase()) ?? 'docx';
}

/** The worker reads them by recognising their text, up to this size. */
export const READ_IMAGE_FORMATS: readonly string[] = ['png', 'jpeg', 'webp', 'bmp', 'gif', 'tiff'];
export const READ_IMAGE_MAX_BYTES = 20 * 1024 * 1024;
