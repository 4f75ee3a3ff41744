// Names the files that the document tool creates, and checks the content that the worker returns for them.
import { isUtf8 } from 'node:buffer';
import { hash } from 'node:crypto';
import { cutText, textOrEmpty } from '#shared/simpleValues.ts';
import { sanitizeDisplayName } from '#shared/workspaceResourceRef.ts';

const MAX_BYTES = 20 * 1024 * 1024;
const MAX_CONVERTED_STEM_LENGTH = 80;
const DEFAULT_STEM = '生成文档';

const isZip = (bytes: Buffer) => bytes.toString('latin1', 0, 2) === 'PK';
const isPdf = (bytes: Buffer) => bytes.toString('latin1', 0, 4) === '%PDF';

/** For each format, a quick check that the content isn't garbage. */
const GENERATE_FORMATS = { docx: isZip, md: isUtf8, txt: isUtf8, csv: isUtf8, xlsx: isZip, pdf: isPdf };
export type GenerateFormat = keyof typeof GENERATE_FORMATS;

export const isGenerateFormat = (format: string): format is GenerateFormat =>
  Object.hasOwn(GENERATE_FORMATS, format);

/** Returns null if the worker's file is missing, damaged, too large or in another format. */
export function readGenerated(
  result: Readonly<Record<string, unknown>>,
  format: GenerateFormat,
): Buffer | null {
  const bytes = decode(result.artifact_b64);
  const isWhole = bytes !== null && result.artifact_sha256 === hash('sha256', bytes);
  return isWhole && GENERATE_FORMATS[format](bytes) ? bytes : null;
}

/**
 * Returns the converted PDF, or null if it is missing, damaged or too large. Doesn't compare the checksum: the worker
 * may leave it out or write it in another format.
 */
export function readConverted(result: Readonly<Record<string, unknown>>): Buffer | null {
  const bytes = decode(result.pdf_b64);
  return bytes && isPdf(bytes) ? bytes : null;
}

function decode(base64: unknown): Buffer | null {
  const bytes = Buffer.from(textOrEmpty(base64), 'base64');
  return bytes.length > 0 && bytes.length <= MAX_BYTES ? bytes : null;
}

/** The PDF is named after its source file, so that lists show both next to each other. */
export function convertTargetName(sourceName: string): string {
  return `${cutText(removeExtension(sourceName), MAX_CONVERTED_STEM_LENGTH) || 'converted'}.pdf`;
}

/** Returns the name for a new file. `requested` comes from the model, and may contain folders or the extension. */
export function desiredGenerateName(requested: string, sourceName: string, format: GenerateFormat): string {
  const extension = `.${format}`;
  const requestedName = requested.trim();
  const stem = requestedName.toLowerCase().endsWith(extension)
    ? requestedName.slice(0, -extension.length)
    : requestedName;
  const [baseName = ''] = (requested === '' ? removeExtension(sourceName) : stem).split(/[/\\]/).slice(-1);
  // File names on Windows can't contain colons.
  const name = sanitizeDisplayName(baseName.replaceAll(':', ' ')).replace(/^\.+/, '').trim();
  return (name || DEFAULT_STEM) + extension;
}

function removeExtension(name: string): string {
  const dot = name.lastIndexOf('.');
  return dot === -1 ? name : name.slice(0, dot);
}
