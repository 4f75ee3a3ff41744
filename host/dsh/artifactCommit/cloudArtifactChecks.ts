// Checks a file from the cloud before it is written to the disk: its name, type, size and hash.
import { hash } from 'node:crypto';
import { isFilled, toText } from '#shared/simpleValues.ts';
import { ARTIFACT_MAX_FILE_BYTES } from './candidates.ts';
import { bareFileName } from './contentChecks.ts';
import {
  type ArtifactExtension,
  artifactExtensionOf,
  type ContentFault,
  findContentFault,
  MEDIA_TYPE_BY_EXTENSION,
  OFFICE_FOLDER_BY_EXTENSION,
} from './fileTypes.ts';

export const CLOUD_ARTIFACT_DOWNLOAD_MAX_BYTES = ARTIFACT_MAX_FILE_BYTES;

const REFUSAL_MESSAGES = {
  'filename-invalid': 'Content-Disposition 文件名缺失或不合规',
  'mime-mismatch': 'Content-Type 与扩展名规范 MIME 不一致',
  'size-mismatch': 'X-Artifact-Size 与实际字节数不一致',
  'too-large': '产物超过单件大小上限',
  'hash-mismatch': 'SHA256 逐字节比对不符',
} as const;

export interface CloudArtifactRefusal {
  readonly ok: false;
  /**
   * `format-invalid` has no entry in the table because its message depends on what was found, so
   * `refuseFormat` takes the text from its caller.
   */
  readonly kind: keyof typeof REFUSAL_MESSAGES | 'format-invalid';
  readonly message: string;
}

export interface CloudArtifactFile {
  readonly fileName: string;
  readonly extension: ArtifactExtension;
  readonly mediaType: string;
  readonly sizeBytes: number;
  readonly sha256: string;
}

export type CloudArtifactDownloadVerdict = ({ readonly ok: true } & CloudArtifactFile) | CloudArtifactRefusal;

export interface DownloadedArtifact {
  readonly filenameHeader: string | null;
  readonly contentTypeHeader: string | null;
  readonly sizeHeader: string | null;
  readonly sha256Header: string | null;
  readonly bytes: Uint8Array;
  readonly maxBytes?: number;
}

/**
 * Stops at the first check that fails, so the order decides which refusal the caller gets. The
 * file name determines the expected type, and both the header and the content must then agree with
 * it. The hash, which has to read every byte, comes last.
 */
export function verifyCloudArtifactDownload({
  filenameHeader,
  contentTypeHeader,
  sizeHeader,
  sha256Header,
  bytes,
  maxBytes = CLOUD_ARTIFACT_DOWNLOAD_MAX_BYTES,
}: DownloadedArtifact): CloudArtifactDownloadVerdict {
  const fileName = parseCloudArtifactFilename(filenameHeader);
  if (fileName === null) return refuse('filename-invalid');
  const extension = artifactExtensionOf(fileName);
  // Text extensions are known types too, but a download must be binary, so they are refused
  // together with unknown ones.
  if (extension === null || extension === '.txt' || extension === '.md')
    return refuseFormat('扩展名不在二进制白名单内');
  const mediaType = MEDIA_TYPE_BY_EXTENSION[extension];
  if (normalizeMediaType(contentTypeHeader) !== mediaType) return refuse('mime-mismatch');
  if (bytes.length === 0) return refuseFormat('下载内容为空');
  const fault = findContentFault(extension, bytes);
  if (fault !== null) return refuseFormat(describeFault(fault, extension));
  // A header that doesn't start with a number gives NaN, which equals no length, so it is refused
  // as a mismatch.
  if (Number.parseInt(toText(sizeHeader).trim(), 10) !== bytes.length) return refuse('size-mismatch');
  if (bytes.length > maxBytes) return refuse('too-large');
  const sha256 = hash('sha256', bytes);
  // `hash` returns lower-case hex digits, so a header in capitals has to be lowered before the two
  // can match.
  if (toText(sha256Header).trim().toLowerCase() !== sha256) return refuse('hash-mismatch');
  return { ok: true, fileName, extension, mediaType, sizeBytes: bytes.length, sha256 };
}

export function refuse(kind: keyof typeof REFUSAL_MESSAGES): CloudArtifactRefusal {
  return { ok: false, kind, message: REFUSAL_MESSAGES[kind] };
}

function refuseFormat(message: string): CloudArtifactRefusal {
  return { ok: false, kind: 'format-invalid', message };
}

function describeFault(fault: ContentFault, extension: ArtifactExtension): string {
  if (fault === 'no-pdf-signature') return 'PDF 魔数不符';
  return fault === 'no-office-folder'
    ? `Office 内容入口（${OFFICE_FOLDER_BY_EXTENSION[extension]}）缺失`
    : 'Office Open XML 容器魔数不符';
}

/**
 * Drops parameters and case, so that `Application/PDF; charset=binary` becomes `application/pdf`
 * and can be compared with the table of media types.
 */
export function normalizeMediaType(contentType: unknown): string {
  return toText(contentType).split(';', 1)[0].trim().toLowerCase();
}

/**
 * Returns the file name from a Content-Disposition header. Returns null if the name is missing, too long or contains a
 * folder.
 */
export function parseCloudArtifactFilename(header: unknown): string | null {
  if (!isFilled(header)) return null;
  // The extended form wins. If it is missing or can't be decoded, it comes back empty and the
  // plain form is used.
  const name = (parseExtendedName(header) || parsePlainName(header)).trim();
  // This has to follow the decoding: only then does `..%2Fe.pdf` show its slash. The second
  // pattern catches `C:g.pdf`, which names a drive without any slash.
  if (/[\\/]/.test(name) || /^[A-Za-z]:/.test(name)) return null;
  // A name that `bareFileName` would change is refused, not repaired.
  return bareFileName(name) === name ? name : null;
}

function parseExtendedName(header: string): string {
  const [, encoded = ''] = /filename\*=(?:UTF-8|utf-8)''([^;]+)/.exec(header) ?? [];
  // A broken sequence such as `%E5%87` makes `decodeURIComponent` throw. The empty result sends
  // the caller on to the plain name.
  try {
    return decodeURIComponent(encoded.trim().replace(/^"/, '').replace(/"$/, ''));
  } catch {
    return '';
  }
}

function parsePlainName(header: string): string {
  // `filename*=` can't match here, because the equals sign must directly follow `filename`.
  return /filename="?([^";]+)/.exec(header)?.[1] ?? '';
}
