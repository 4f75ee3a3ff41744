// The supported file formats and what the application can do with each. Only the extension of a file's name counts.
// Unless stated otherwise, extensions are in lower case and begin with the dot.
import path from 'node:path';
import type { FileCapability, PreviewKind } from '#shared/workspaceRecords.ts';
import type { StoreLimits } from './context.ts';

interface FileKind {
  readonly mimeType: string;
  readonly preview: PreviewKind;
  /** How the file is read for the page: as pages of text, as bytes, or not at all. */
  readonly readAs: 'text' | 'bytes' | 'nothing';
  /** What else the page offers: editing, and opening with the system's application. */
  readonly actions: readonly ('edit' | 'system')[];
}

const OFFICE_MIME_PREFIX = 'application/vnd.openxmlformats-officedocument';
const UNKNOWN_MIME_TYPE = 'application/octet-stream';
const CODE_EXTENSIONS =
  '.py .js .ts .jsx .tsx .java .go .rs .c .cpp .h .hpp .cs .rb .php .swift .kt .scala .sh .bash .ps1 .sql';

type KindRow = readonly [string, string, PreviewKind, FileKind['readAs'], ...FileKind['actions']];
const FOR_OTHER_PROGRAMS = [UNKNOWN_MIME_TYPE, 'unsupported', 'nothing', 'system'] as const;

/** The formats that the import dialog offers, in this order. */
const IMPORT_DIALOG_ROWS: readonly KindRow[] = [
  ['.txt', 'text/plain;charset=utf-8', 'plaintext', 'text', 'edit'],
  ['.md .markdown', 'text/markdown;charset=utf-8', 'markdown', 'text', 'edit'],
  ['.html .htm', 'text/html;charset=utf-8', 'html', 'text'],
  ['.json', 'application/json;charset=utf-8', 'plaintext', 'text'],
  ['.xml', 'application/xml;charset=utf-8', 'plaintext', 'text'],
  ['.yaml .yml', 'text/yaml;charset=utf-8', 'plaintext', 'text'],
  ['.rtf', ...FOR_OTHER_PROGRAMS],
  ['.docx', `${OFFICE_MIME_PREFIX}.wordprocessingml.document`, 'docx', 'bytes', 'edit'],
  ['.doc .odt', ...FOR_OTHER_PROGRAMS],
  ['.pdf', 'application/pdf', 'pdf', 'bytes'],
  ['.xlsx', `${OFFICE_MIME_PREFIX}.spreadsheetml.sheet`, 'sheet', 'bytes', 'edit'],
  ['.xls', 'application/vnd.ms-excel', 'sheet', 'bytes', 'system'],
  ['.xlsm', ...FOR_OTHER_PROGRAMS],
  ['.csv', 'text/csv;charset=utf-8', 'sheet', 'text', 'edit'],
  ['.ods', ...FOR_OTHER_PROGRAMS],
  ['.pptx', `${OFFICE_MIME_PREFIX}.presentationml.presentation`, 'pptx', 'bytes', 'system'],
  ['.ppt .odp', ...FOR_OTHER_PROGRAMS],
  ['.png', 'image/png', 'image', 'bytes'],
  ['.jpg .jpeg .jfif', 'image/jpeg', 'image', 'bytes'],
  ['.webp', 'image/webp', 'image', 'bytes'],
  ['.bmp', 'image/bmp', 'image', 'bytes'],
  ['.gif', 'image/gif', 'image', 'bytes'],
  ['.tif .tiff', 'image/tiff', 'image', 'bytes'],
];
const FURTHER_ROWS: readonly KindRow[] = [
  [CODE_EXTENSIONS, 'text/plain;charset=utf-8', 'plaintext', 'text'],
  ['.tsv', 'text/tab-separated-values;charset=utf-8', 'sheet', 'text'],
  ['.zip', 'application/zip', 'unsupported', 'nothing', 'system'],
];

const mapByExtension = (rows: readonly KindRow[]): ReadonlyMap<string, FileKind> =>
  new Map(
    rows.flatMap(([extensions, mimeType, preview, readAs, ...actions]) =>
      extensions.split(' ').map((extension) => [extension, { mimeType, preview, readAs, actions }] as const),
    ),
  );

const KIND_BY_EXTENSION = mapByExtension([...IMPORT_DIALOG_ROWS, ...FURTHER_ROWS]);

/** The extensions that the import dialog offers, without dots. The store also imports other formats. */
export const SUPPORTED_IMPORT_EXTENSIONS: readonly string[] = Array.from(
  mapByExtension(IMPORT_DIALOG_ROWS).keys(),
  (extension) => extension.slice(1),
);
/** Extensions of all files that the store can import and index. */
export const SUPPORTED_EXTENSIONS: ReadonlySet<string> = new Set(KIND_BY_EXTENSION.keys());
/** Extensions of source code. The host refuses to open these files in other programs: the system might run them. */
export const CODE_TEXT_EXTENSIONS: ReadonlySet<string> = new Set(CODE_EXTENSIONS.split(' '));
/** Extensions of the files that can be created and edited as text. */
export const EDITABLE_TEXT_EXTENSIONS: ReadonlySet<string> = new Set(['.txt', '.md', '.markdown']);
/** Extensions of the files that the application and the agent can create from bytes. */
export const DERIVED_BINARY_CREATE_EXTENSIONS: ReadonlySet<string> = new Set(
  '.docx .pdf .xlsx .pptx .md .txt .csv'.split(' '),
);

/** By MIME type: the extension to add to the name of an imported file if the name has no supported extension. */
export const MIME_IMPORT_EXTENSIONS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'image/png': '.png',
    'image/jpeg': '.jpg',
    'image/webp': '.webp',
    'image/bmp': '.bmp',
    'image/gif': '.gif',
    'image/tiff': '.tif',
    'application/pdf': '.pdf',
    [`${OFFICE_MIME_PREFIX}.wordprocessingml.document`]: '.docx',
    [`${OFFICE_MIME_PREFIX}.spreadsheetml.sheet`]: '.xlsx',
    [`${OFFICE_MIME_PREFIX}.presentationml.presentation`]: '.pptx',
    'text/plain': '.txt',
    'text/markdown': '.md',
    'text/csv': '.csv',
    'text/tab-separated-values': '.tsv',
    'text/html': '.htm',
    'application/json': '.json',
    'application/zip': '.zip',
    'application/x-zip-compressed': '.zip',
    'text/javascript': '.js',
    'application/javascript': '.js',
    'text/x-python': '.py',
  }),
);

/** Returns the extension in lower case, with its dot. Empty for names such as "README" and ".bashrc". */
export function extensionOf(name: string): string {
  return path.extname(name).toLowerCase();
}

/**
 * Whether the name is that of a document in a supported format. False for helper files with the same extension: Office
 * ("~$…") and WPS (".~…") create them beside an open document, and macOS ("._…") on disks of other systems.
 */
export function isDocumentName(name: string): boolean {
  return SUPPORTED_EXTENSIONS.has(extensionOf(name)) && !/^(~\$|\.[_~])/.test(name);
}

export function mimeForExtension(extension: string): string {
  return KIND_BY_EXTENSION.get(extension)?.mimeType ?? UNKNOWN_MIME_TYPE;
}

export function capabilityForName(name: string): FileCapability {
  const extension = extensionOf(name);
  const kind = KIND_BY_EXTENSION.get(extension);
  const canEdit = kind?.actions.includes('edit') ?? false;
  return {
    file_ext: extension.slice(1),
    mime_type: mimeForExtension(extension),
    preview_kind: kind?.preview ?? 'unsupported',
    can_preview: kind !== undefined && kind.readAs !== 'nothing',
    can_read_text: kind?.readAs === 'text',
    can_read_binary: kind?.readAs === 'bytes',
    can_edit_directly: canEdit,
    can_open_system: kind?.actions.includes('system') ?? false,
    can_export: kind !== undefined,
    readonly: !canEdit,
    reason: kind ? '' : 'FORMAT_UNSUPPORTED',
  };
}

/** Returns the largest allowed size of a file with this extension, in bytes. */
export function maxBytesFor(extension: string, limits: StoreLimits): number {
  return KIND_BY_EXTENSION.get(extension)?.readAs === 'text' ? limits.maxTextBytes : limits.maxFileBytes;
}
