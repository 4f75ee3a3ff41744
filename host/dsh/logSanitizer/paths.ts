// Removes from log texts what identifies the user's files: `local://` references, names of documents, home folders and
// the folders of paths.
import { PRECEDING_CHARACTERS } from './boundaries.ts';

export function maskLocalReferences(text: string): string {
  return text.replace(/local:\/\/[^\s"'<>)\]]+/gi, 'local://<ref>');
}

const USER_DOC_EXTENSIONS = [
  ...['doc', 'docx', 'pdf', 'xls', 'xlsx', 'xlsm', 'ppt', 'pptx', 'csv', 'wps', 'et', 'dps'],
  ...['jpg', 'jpeg', 'png', 'gif', 'bmp', 'webp', 'heic', 'heif', 'tif', 'tiff'],
  ...['mp3', 'mp4', 'wav', 'm4a', 'aac', 'avi', 'mov', 'zip', 'rar', '7z', 'tar', 'gz'],
];
const DOCUMENT_NAME = new RegExp(
  `(^|[${PRECEDING_CHARACTERS}=/])[^\\s"'<>|()[\\]{},;=]{1,200}?\\.(${USER_DOC_EXTENSIONS.join('|')})` +
    `(?=$|[\\s"')\\]}>,;:.!?！？。…，；：、）」』】》”’])`,
  'gi',
);

export function maskDocumentNames(text: string): string {
  return text.replace(DOCUMENT_NAME, '$1<file>.$2');
}

/** The folders before a document's name, including the drive or server. */
const FOLDERS_BEFORE_NAME = new RegExp(
  `(?:[a-z]+:(?=//)|\\b[a-z]:)?[^${PRECEDING_CHARACTERS}=\\\\/]*[\\\\/](?:.*[\\\\/])?`,
  'i',
);

/** Removes the folders from the paths of documents, but keeps the documents' names. */
export function maskDocumentFolders(text: string): string {
  return text.replace(
    DOCUMENT_NAME,
    (match, boundary) => boundary + match.slice(boundary.length).replace(FOLDERS_BEFORE_NAME, ''),
  );
}

/** What may come before a path. The colon of a drive, as in `C:/x`, doesn't count, because it belongs to the path. */
const PATH_BOUNDARY = `(^|[${PRECEDING_CHARACTERS}=?&](?<!\\b[A-Za-z]:))`;
const USER_NAME_END = `\\s/"'<>)\\]{},;`;
const UNIX_HOME = new RegExp(`${PATH_BOUNDARY}/(?:Users|home)/[^${USER_NAME_END}]+`, 'g');
/** A home folder on Windows, such as `C:\Users\name`. In JSON, each backslash is doubled. */
const WINDOWS_HOME = new RegExp(
  `${PATH_BOUNDARY}[a-z]:[\\\\/]+(?:Users|home)[\\\\/]+[^\\\\${USER_NAME_END}]+`,
  'gi',
);

export function stripHomePrefix(text: string): string {
  return text.replace(UNIX_HOME, '$1~').replace(WINDOWS_HOME, '$1~');
}

const PATH_ROOTS = [
  ...['Users', 'home', 'private', 'tmp', 'var', 'opt', 'usr', 'etc', 'Applications', 'Library'],
  ...['System', 'Volumes', 'mnt', 'srv', 'data', 'media', 'root', 'proc', 'sys', 'dev'],
];
const PATH_END = `\\s"'<>|\`()[\\]},:;`;
/** A colon ends the path, except after a drive letter at its beginning: `file:///C:/…`. */
const FILE_URL = new RegExp(`file:/{2,}((?:[a-z]:(?=/))?[^\\\\${PATH_END}]+)`, 'gi');
const UNIX_PATH = new RegExp(
  `${PATH_BOUNDARY}((?:~|/(?:${PATH_ROOTS.join('|')})(?![\\w-]))(?:/[^${PATH_END}]*)?)`,
  'g',
);
/** A path on a drive, in the home folder (`~\…`) or in a shared folder of another computer (`\\computer\…`). */
const WINDOWS_PATH = new RegExp(
  `${PATH_BOUNDARY}((?:[a-z]:[\\\\/]|~\\\\|\\\\{2,}(?=[^\\\\${PATH_END}]+\\\\))[^${PATH_END}]*)`,
  'gi',
);

/**
 * Shortens paths to their last part: `/var/log/app.log` becomes `app.log`. A Unix path is recognised only if it begins
 * with `~` or with a folder in `PATH_ROOTS`.
 */
export function collapseFilePaths(text: string): string {
  return text
    .replace(FILE_URL, (_, path) => collapsePathToken(path, '/'))
    .replace(UNIX_PATH, (_, boundary, path) => boundary + collapsePathToken(path, '/'))
    .replace(WINDOWS_PATH, (_, boundary, path) => boundary + collapsePathToken(path, /[\\/]/));
}

function collapsePathToken(path: string, separator: string | RegExp): string {
  return path.split(separator).findLast((name) => name !== '') ?? '<path>';
}
