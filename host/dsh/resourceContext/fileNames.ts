// File names as the model sees them. If several files have the same name, such as 张三案/借条.docx and 李四案/借条.docx, the
// folders in which their paths differ are added: 张三案 借条.docx. In a large case, only the newest files are compared, and
// all other files are shown with all their folders.
import { normalizeName } from '#shared/nameSpellings.ts';
import { cutText, keepTextEnd } from '#shared/simpleValues.ts';
import { type PublicFile, SESSION_ATTACHMENT_AREA, USER_FILE_AREAS } from '#shared/workspaceRecords.ts';
import {
  DISPLAY_NAME_MAX_LENGTH,
  removeFramingCharacters,
  sanitizeDisplayName,
} from '#shared/workspaceResourceRef.ts';
import type { LinkedWorkspaceStore } from '../../localWorkspace/linked-workspace-store.ts';
import { MAX_LISTED_FILES } from '../../localWorkspace/store/listings.ts';
import type { WorkspaceRequest } from '../../localWorkspace/store/records.ts';
import { redactSensitiveContent } from './modelCalls/contentRedaction.ts';

export interface NamedFile {
  readonly name: string;
  /** The name that the model sees, if it differs from `name`. */
  readonly nameForModel?: string;
}

type ListedFile = Pick<PublicFile, 'id' | 'name' | 'relative_path' | 'area'>;

/** Shown to the model in place of an attachment's real folder, which has an internal name. */
const SHOWN_ATTACHMENT_FOLDERS = ['对话附件'];
/** In a large case, shown as the folder of a file that is directly in the workspace folder. */
const TOP_FOLDER_NAME = '根目录';
/** At least this many characters are left for the folders, however long the file name is. */
const MIN_FOLDERS_LENGTH = 2;
/** If all folders are shown, long ones may be shortened to this many characters. */
const MIN_LENGTH_OF_EACH_FOLDER = 4;

/**
 * Masks sensitive data in the name and shortens the name. Masks first, because half a phone number wouldn't be
 * recognized.
 */
export function formatNameForList(name: string): string {
  return cutText(redactSensitiveContent(removeFramingCharacters(name)).text, DISPLAY_NAME_MAX_LENGTH);
}

export const formatFileNameForModel = ({ name, nameForModel = name }: NamedFile): string =>
  formatNameForList(nameForModel);

/**
 * Lists the workspace's files. The returned function `nameForModelOf` finds the name under which the model sees a file
 * or an attachment. Throws if the owner has no workspace with this ID.
 */
export function listFilesWithNames(
  store: Pick<LinkedWorkspaceStore, 'listFiles'>,
  workspace: WorkspaceRequest,
) {
  const filesByArea = USER_FILE_AREAS.map((area) =>
    store.listFiles({ ...workspace, area, limit: MAX_LISTED_FILES }),
  );
  const files = filesByArea.flat();
  /** If a list has reached the limit, there may be more files. */
  const hasMoreFiles = filesByArea.some(({ length }) => length >= MAX_LISTED_FILES);
  const comparedIds = new Set(hasMoreFiles ? files.map(({ id }) => id) : []);
  const distinctNameOf = createNameDistinguisher(files);
  const nameForModelOf: typeof distinctNameOf = (file) =>
    hasMoreFiles && !comparedIds.has(file.id)
      ? { nameForModel: nameWithFolders(file) }
      : distinctNameOf(file);
  return { files, hasMoreFiles, nameForModelOf };
}

/**
 * Adds all folders of a file to its name. If there isn't enough space, shortens the longest folders and leaves out no
 * folder, because any of them may contain the client's name.
 */
function nameWithFolders(file: ListedFile): string {
  const folders = foldersOf(file).map(removeFramingCharacters);
  const availableLength = lengthLeftForFolders(file) - (folders.length - 1);
  const totalLengthAt = (maxLength: number) =>
    folders.reduce((size, { length }) => size + Math.min(length, maxLength), 0);
  let maxLength = Math.max(...folders.map(({ length }) => length));
  while (maxLength > MIN_LENGTH_OF_EACH_FOLDER && totalLengthAt(maxLength) > availableLength) maxLength -= 1;
  return `${joinFolders(folders.map((folder) => cutInMiddle(folder, maxLength))) || TOP_FOLDER_NAME} ${file.name}`;
}

/**
 * Keeps the beginning and the end, because similar names may differ in either part: 远山公司诉张三 and 远山公司诉李四 differ at the
 * end.
 */
function cutInMiddle(folder: string, length: number): string {
  if (folder.length <= length) return folder;
  const half = (length - 1) / 2;
  return `${cutText(folder, Math.ceil(half))}…${keepTextEnd(folder, Math.floor(half))}`;
}

interface FolderNode {
  /** How many files with the same name are in this folder and its subfolders. */
  namesakeCount: number;
  readonly folders: Map<string, FolderNode>;
  /** For each subfolder, the part of its name in which it differs from the others. Computed only for long names. */
  distinctParts?: ReadonlyMap<string, string>;
}

/**
 * Returns a function that adds folders to a file's name if other files have the same name. For a unique name, that
 * function returns an empty object.
 */
export function createNameDistinguisher(
  files: readonly ListedFile[],
): (file: ListedFile) => Pick<NamedFile, 'nameForModel'> {
  const treeByName = new Map<string, FolderNode>();
  for (const file of files) {
    let node = countInFolder(treeByName, comparableName(file));
    for (const folder of foldersOf(file)) node = countInFolder(node.folders, folder);
  }
  return (file) => {
    let node = treeByName.get(comparableName(file));
    const differingFolders = foldersOf(file).flatMap((folder) => {
      const parent = node;
      node = parent?.folders.get(folder);
      return parent && parent.namesakeCount > (node?.namesakeCount ?? 0) ? { folder, parent } : [];
    });
    const joinedFolders = joinFolders(differingFolders.map(({ folder }) => folder));
    if (joinedFolders === '') return {};
    const availableLength = lengthLeftForFolders(file);
    const shownFolders =
      joinedFolders.length > availableLength
        ? joinFolders(differingFolders.map(distinctPartOf))
        : joinedFolders;
    return { nameForModel: `${cutText(shownFolders, availableLength)} ${file.name}` };
  };
}

const joinFolders = (folders: readonly string[]) => removeFramingCharacters(folders.join(' '));

function lengthLeftForFolders({ name }: ListedFile): number {
  return Math.max(DISPLAY_NAME_MAX_LENGTH - 1 - sanitizeDisplayName(name).length, MIN_FOLDERS_LENGTH);
}

/** Leaves out the beginning that similar folder names share. For 远山公司诉张三 beside 远山公司诉李四, returns 张三. */
function distinctPartOf({
  folder,
  parent,
}: {
  readonly folder: string;
  readonly parent: FolderNode;
}): string {
  parent.distinctParts ??= findDistinctParts([...parent.folders.keys()].sort());
  return parent.distinctParts.get(folder) || folder;
}

/**
 * Maps each name to its end, after the beginning that it shares with another name. The names must be sorted: then it is
 * enough to compare each name with the names before and after it.
 */
function findDistinctParts(names: readonly string[]): ReadonlyMap<string, string> {
  return new Map(
    names.map((name, index) => {
      const sharedLengths = [names[index - 1], names[index + 1]].map((other) =>
        measureSharedStart(name, other),
      );
      return [name, name.slice(Math.max(...sharedLengths))];
    }),
  );
}

function measureSharedStart(name: string, other = ''): number {
  let length = 0;
  for (const letter of name) {
    if (!other.startsWith(letter, length)) break;
    length += letter.length;
  }
  return length;
}

function countInFolder(nodes: Map<string, FolderNode>, name: string): FolderNode {
  const node = nodes.get(name) ?? { namesakeCount: 0, folders: new Map() };
  node.namesakeCount += 1;
  nodes.set(name, node);
  return node;
}

/** Normalizes accents, because macOS stores them as separate characters. */
const comparableName = ({ name }: ListedFile): string => formatNameForList(name).normalize();

/** Returns the names of the file's folders, the outermost first. */
const foldersOf = ({ area, relative_path }: ListedFile): readonly string[] =>
  area === SESSION_ATTACHMENT_AREA ? SHOWN_ATTACHMENT_FOLDERS : relative_path.split('/').slice(0, -1);

/**
 * Returns a function that checks whether a file matches the query: each word of the query must stand in the file's name
 * or in the name of one of its folders. Spaces don't matter if the query is a part of the name, or consists of folders
 * and the beginning of the name.
 */
export function createNameSearch(
  query: string,
  nameForModelOf: (file: ListedFile) => Pick<NamedFile, 'nameForModel'>,
): (file: ListedFile) => boolean {
  const searchedName = normalizeForSearch(query);
  const words = query.split(/[\s/\\]+/).map(normalizeForSearch);
  const isQueryMasked = searchedName.includes('已脱敏');
  const toSearchForm = (name: string) =>
    normalizeForSearch(isQueryMasked ? redactSensitiveContent(name).text : name);
  if (searchedName === '') return () => false;
  return (file) => {
    const { nameForModel = file.name } = nameForModelOf(file);
    const name = toSearchForm(file.name);
    const folders = foldersOf(file).map(toSearchForm);
    if (words.every((word) => [name, ...folders].some((part) => part.includes(word)))) return true;
    // The model may have seen the folders in a shortened form, so this form is searched as well.
    const shortFolders = toSearchForm(nameForModel.slice(0, -file.name.length));
    return [[shortFolders], [TOP_FOLDER_NAME, ...folders]].some((names) =>
      matchesNameWithFolders(searchedName, name, names),
    );
  };
}

/** Like `createNameSearch`, but searches only the file's own name, not its folders. */
export function createOwnNameSearch(query: string): (file: Pick<ListedFile, 'name'>) => boolean {
  const matches = createNameSearch(query, () => ({}));
  return ({ name }) => matches({ id: '', name, relative_path: name, area: 'my_file' });
}

/** Removes brackets and slashes, because the model sees names without them. */
const normalizeForSearch = (name: string) => removeFramingCharacters(normalizeName(name)).replaceAll(' ', '');

/**
 * True if the name contains the query, or if the query consists of folder names and the beginning of the name: 证据合同
 * finds 证据/合同.docx.
 */
function matchesNameWithFolders(searchedName: string, name: string, folders: readonly string[]): boolean {
  if (name.includes(searchedName)) return true;
  for (let length = Math.min(searchedName.length - 1, name.length); length > 0; length -= 1) {
    if (!name.startsWith(searchedName.slice(-length))) continue;
    let unmatchedStart = searchedName.slice(0, -length);
    for (const folder of folders.toReversed()) {
      if (folder.endsWith(unmatchedStart)) return true;
      if (unmatchedStart.endsWith(folder))
        unmatchedStart = unmatchedStart.slice(0, unmatchedStart.length - folder.length);
    }
  }
  return false;
}
