// The names under which the model knows files. Two of one name, as "张三案/借条.docx" and "李四案/借条.docx", would be one file
// to it, so such files, and only these, are told with the folder in which their paths differ. In a large case only the
// newest files are compared, and each other one is told with all its folders.
import { normalizeName } from '../../../src/services/dsh/nameSpellings.ts';
import { cutText, cutTextEnd } from '../../../src/services/dsh/text.ts';
import {
  type PublicFile,
  SESSION_ATTACHMENT_AREA,
  USER_FILE_AREAS,
} from '../../../src/services/dsh/workspaceRecords.ts';
import {
  DISPLAY_NAME_MAX_LENGTH,
  removeFramingCharacters,
  sanitizeDisplayName,
} from '../../../src/services/dsh/workspaceResourceRef.ts';
import type { LinkedWorkspaceStore } from '../../localWorkspace/linked-workspace-store.ts';
import { MAX_LISTED_FILES } from '../../localWorkspace/store/listings.ts';
import type { WorkspaceRequest } from '../../localWorkspace/store/records.ts';
import { redactSensitiveContent } from './modelCalls/contentRedaction.ts';

export interface NamedFile {
  readonly name: string;
  /** The name by which the model knows the file, where that is another one. */
  readonly nameForModel?: string;
}

type ListedFile = Pick<PublicFile, 'id' | 'name' | 'relative_path' | 'area'>;

/** The folder in which attachments lie has a name for the application only. */
const ATTACHMENT_FOLDERS = ['对话附件'];
/** What a file that lies in no folder is told with, where it needs one. */
const TOP_FOLDER_NAME = '根目录';
/** What a folder keeps where the file's own name leaves no room for it. */
const MIN_FOLDERS_LENGTH = 2;
/** The same where all folders are told. */
const MIN_LENGTH_OF_EACH_FOLDER = 4;

/** As it stands in lists. The whole name is masked before it is cut, so no part of a number is left at its end. */
export function formatNameForList(name: string): string {
  return cutText(redactSensitiveContent(removeFramingCharacters(name)).text, DISPLAY_NAME_MAX_LENGTH);
}

export const listNameOf = ({ name, nameForModel = name }: NamedFile): string =>
  formatNameForList(nameForModel);

/** The files of a case, and what each of them or an attachment is called beside the others. Fails for a foreign case. */
export function listFilesWithNames(
  store: Pick<LinkedWorkspaceStore, 'listFiles'>,
  workspace: WorkspaceRequest,
) {
  const areas = USER_FILE_AREAS.map((area) =>
    store.listFiles({ ...workspace, area, limit: MAX_LISTED_FILES }),
  );
  const files = areas.flat();
  /** There may be more files than these. */
  const hasMoreFiles = areas.some(({ length }) => length >= MAX_LISTED_FILES);
  const comparedIds = new Set(hasMoreFiles ? files.map(({ id }) => id) : []);
  const distinctNameOf = createNameDistinguisher(files);
  const namesOf: typeof distinctNameOf = (file) =>
    hasMoreFiles && !comparedIds.has(file.id) && file.area !== SESSION_ATTACHMENT_AREA
      ? { nameForModel: nameWithFolders(file) }
      : distinctNameOf(file);
  return { files, hasMoreFiles, namesOf };
}

/** Any of the folders may name the client, so where there is little room, the longest are cut. */
function nameWithFolders(file: ListedFile): string {
  const folders = foldersOf(file).map(removeFramingCharacters);
  const availableLength = lengthLeftForFolders(file) - (folders.length - 1);
  const totalLengthAt = (maxLength: number) =>
    folders.reduce((size, { length }) => size + Math.min(length, maxLength), 0);
  let maxLength = Math.max(...folders.map(({ length }) => length));
  while (maxLength > MIN_LENGTH_OF_EACH_FOLDER && totalLengthAt(maxLength) > availableLength) maxLength -= 1;
  return `${joinFolders(folders.map((folder) => cutInMiddle(folder, maxLength))) || TOP_FOLDER_NAME} ${file.name}`;
}

/** Names such as 远山公司诉张三 differ at their ends, others at their beginnings. */
function cutInMiddle(folder: string, length: number): string {
  if (folder.length <= length) return folder;
  const half = (length - 1) / 2;
  return `${cutText(folder, Math.ceil(half))}…${cutTextEnd(folder, Math.floor(half))}`;
}

interface FolderNode {
  /** How many namesakes lie there and below. */
  namesakeCount: number;
  readonly folders: Map<string, FolderNode>;
  /** What each folder's name has for itself. Only long names need it. */
  distinctParts?: ReadonlyMap<string, string>;
}

/** What to add to the record of a file that lies among these, or is attached beside them. */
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
    const allFolders = joinFolders(differingFolders.map(({ folder }) => folder));
    if (allFolders === '') return {};
    const availableLength = lengthLeftForFolders(file);
    const shownFolders =
      allFolders.length > availableLength ? joinFolders(differingFolders.map(distinctPartOf)) : allFolders;
    return { nameForModel: `${cutText(shownFolders, availableLength)} ${file.name}` };
  };
}

const joinFolders = (folders: readonly string[]) => removeFramingCharacters(folders.join(' '));

/** How much of its folders a file can be told with. */
function lengthLeftForFolders({ name }: ListedFile): number {
  return Math.max(DISPLAY_NAME_MAX_LENGTH - 1 - sanitizeDisplayName(name).length, MIN_FOLDERS_LENGTH);
}

/** The cases against one company may begin alike, and cut at their ends they would read as one. */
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

/** Among sorted names, none is more like one than its neighbours. */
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

/** macOS writes accents as letters of their own. */
const comparableName = ({ name }: ListedFile): string => formatNameForList(name).normalize();

/** The folders around the file from the outermost in. */
const foldersOf = ({ area, relative_path }: ListedFile): readonly string[] =>
  area === SESSION_ATTACHMENT_AREA ? ATTACHMENT_FOLDERS : relative_path.split('/').slice(0, -1);

/** Tells whether a file may be meant: by a part of its name, with any of its folders before it. */
export function createNameSearch(
  query: string,
  namesOf: (file: ListedFile) => Pick<NamedFile, 'nameForModel'>,
): (file: ListedFile) => boolean {
  const searchedName = normalizeForSearch(query);
  const isQueryMasked = searchedName.includes('已脱敏');
  const toSearchForm = (name: string) =>
    normalizeForSearch(isQueryMasked ? redactSensitiveContent(name).text : name);
  if (searchedName === '') return () => false;
  return (file) => {
    const { nameForModel = file.name } = namesOf(file);
    const name = toSearchForm(file.name);
    // Long folders are told in short.
    const shortFolders = nameForModel.slice(0, -file.name.length);
    return [[shortFolders], [TOP_FOLDER_NAME, ...foldersOf(file)]].some((folders) =>
      matchesNameWithFolders(searchedName, name, folders.map(toSearchForm)),
    );
  };
}

/** Names are told without brackets and slashes. */
const normalizeForSearch = (name: string) => removeFramingCharacters(normalizeName(name)).replaceAll(' ', '');

/** Some of the folders may be left out. */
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
