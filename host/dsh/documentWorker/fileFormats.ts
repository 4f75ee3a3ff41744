// Translates file extensions into the document worker's names for the formats.
import { ownValue } from '#shared/simpleValues.ts';

/** The worker's format name for each extension. Most formats are named like the extension. */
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

/** Returns the worker's name for the format. Unknown extensions count as Word files. */
export function documentFormatForExtension(extension: string): string {
  return ownValue(EXTENSION_FORMATS, extension.toLowerCase()) ?? 'docx';
}

/** Image formats in which the worker can recognize text, in files of up to `READ_IMAGE_MAX_BYTES`. */
export const READ_IMAGE_FORMATS: readonly string[] = ['png', 'jpeg', 'webp', 'bmp', 'gif', 'tiff'];
export const READ_IMAGE_MAX_BYTES = 20 * 1024 * 1024;
