// The names under which the model knows files. Two of one name, as "张三案/借条.docx" and "李四案/借条.docx", would be one file
// to it, so such files, and only these, are told with the folder in which their paths differ. In a large case only the
// newest files are compared, and each other one is told with all its folders.
import { comparingForm } from '../../../src/services/dsh/nameSpellings.ts';
import { cutText, cutTextEnd } from '../../../src/services/dsh/text.ts';
import {
  type PublicFile,
  SESSION_ATTACHMENT_AREA,
  USER_FILE_AREAS,
} from '../../../src/services/dsh/workspaceRecords.ts';
import {
  DISPLAY_NAME_MAX_LENGTH,
  sanitizeDisplayName,
  withoutFraming,
} from '../../../src/services/dsh/workspaceResourceRef.ts';
import type { LinkedWorkspaceStore } from '../../localWorkspace/linked-workspace-store.ts';
import { MAX_LISTED_FILES } from '../../localWorkspace/store/listings.ts';
import type { WorkspaceRequest } from '../../localWorkspace/store/records.ts';
import { redactSensitiveContent } from './modelCalls/contentRedaction.ts';

export interface NamedFile {
  readonly name: string;
  /** The name by which the model knows the file, where that is another one. */
  readonly toldName?: string;
}

type ListedFile = Pick<PublicFile, 'id' | 'name' | 'relative_path' | 'area'>;

/** The folder in which attachments lie has a name for the application only. */
const ATTACHMENTS = ['对话附件'];
/** What a file that lies in no folder is told with, where it needs one. */
const TOP_FOLDER = '根目录';
/** What a folder keeps where the file's own name leaves no room for it. */
const SHORTEST_FOLDER = 2;
/** The same where all folders are told. */
const SHORTEST_OF_ALL = 4;

/** As it stands in lists. The whole name is masked before it is cut, so no part of a number is left at its end. */
export function listedName(name: string): string {
  return cutText(redactSensitiveContent(withoutFraming(name)).text, DISPLAY_NAME_MAX_LENGTH);
}

export const nameInList = ({ name, toldName = name }: NamedFile): string => listedName(toldName);

/** The files of a case, and what each of them or an attachment is called beside the others. Fails for a foreign case. */
export function listNamedFiles(store: Pick<LinkedWorkspaceStore, 'listFiles'>, workspace: WorkspaceRequest) {
  const areas = USER_FILE_AREAS.map((area) =>
    store.listFiles({ ...workspace, area, limit: MAX_LISTED_FILES }),
  );
  const files = areas.flat();
  /** There may be more files than these. */
  const isCut = areas.some(({ length }) => length >= MAX_LISTED_FILES);
  const compared = new Set(isCut ? files.map(({ id }) => id) : []);
  const tell = tellApart(files);
  const namesOf: typeof tell = (file) =>
    isCut && !compared.has(file.id) && file.area !== SESSION_ATTACHMENT_AREA
      ? { toldName: nameWithFolders(file) }
      : tell(file);
  return { files, isCut, namesOf };
}

/** Any of the folders may name the client, so where there is little room, the longest are cut. */
function nameWithFolders(file: ListedFile): string {
  const folders = foldersOf(file).map(withoutFraming);
  const room = roomBefore(file) - (folders.length - 1);
  const sizeAt = (longest: number) =>
    folders.reduce((size, { length }) => size + Math.min(length, longest), 0);
  let longest = Math.max(...folders.map(({ length }) => length));
  while (longest > SHORTEST_OF_ALL && sizeAt(longest) > room) longest -= 1;
  return `${inWords(folders.map((folder) => cutMiddle(folder, longest))) || TOP_FOLDER} ${file.name}`;
}

/** Names such as 远山公司诉张三 differ at their ends, others at their beginnings. */
function cutMiddle(folder: string, length: number): string {
  if (folder.length <= length) return folder;
  const half = (length - 1) / 2;
  return `${cutText(folder, Math.ceil(half))}…${cutTextEnd(folder, Math.floor(half))}`;
}

interface Place {
  /** How many namesakes lie there and below. */
  count: number;
  readonly folders: Map<string, Place>;
  /** What each folder's name has for itself. Only long names need it. */
  ownParts?: ReadonlyMap<string, string>;
}

/** What to add to the record of a file that lies among these, or is attached beside them. */
export function tellApart(files: readonly ListedFile[]): (file: ListedFile) => Pick<NamedFile, 'toldName'> {
  const placesByName = new Map<string, Place>();
  for (const file of files) {
    let place = countAt(placesByName, readAs(file));
    for (const folder of foldersOf(file)) place = countAt(place.folders, folder);
  }
  return (file) => {
    let place = placesByName.get(readAs(file));
    const differing = foldersOf(file).flatMap((folder) => {
      const around = place;
      place = around?.folders.get(folder);
      return around && around.count > (place?.count ?? 0) ? { folder, around } : [];
    });
    const whole = inWords(differing.map(({ folder }) => folder));
    if (whole === '') return {};
    const room = roomBefore(file);
    const told = whole.length > room ? inWords(differing.map(ownPart)) : whole;
    return { toldName: `${cutText(told, room)} ${file.name}` };
  };
}

const inWords = (folders: readonly string[]) => withoutFraming(folders.join(' '));

/** How much of its folders a file can be told with. */
function roomBefore({ name }: ListedFile): number {
  return Math.max(DISPLAY_NAME_MAX_LENGTH - 1 - sanitizeDisplayName(name).length, SHORTEST_FOLDER);
}

/** The cases against one company may begin alike, and cut at their ends they would read as one. */
function ownPart({ folder, around }: { readonly folder: string; readonly around: Place }): string {
  around.ownParts ??= ownPartsOf([...around.folders.keys()].sort());
  return around.ownParts.get(folder) || folder;
}

/** Among sorted names, none is more like one than its neighbours. */
function ownPartsOf(names: readonly string[]): ReadonlyMap<string, string> {
  return new Map(
    names.map((name, index) => {
      const shared = [names[index - 1], names[index + 1]].map((other) => lengthOfSharedStart(name, other));
      return [name, name.slice(Math.max(...shared))];
    }),
  );
}

function lengthOfSharedStart(name: string, other = ''): number {
  let length = 0;
  for (const letter of name) {
    if (!other.startsWith(letter, length)) break;
    length += letter.length;
  }
  return length;
}

function countAt(places: Map<string, Place>, name: string): Place {
  const place = places.get(name) ?? { count: 0, folders: new Map() };
  place.count += 1;
  places.set(name, place);
  return place;
}

/** macOS writes accents as letters of their own. */
const readAs = ({ name }: ListedFile): string => listedName(name).normalize();

/** The folders around the file from the outermost in. */
const foldersOf = ({ area, relative_path }: ListedFile): readonly string[] =>
  area === SESSION_ATTACHMENT_AREA ? ATTACHMENTS : relative_path.split('/').slice(0, -1);

/** Tells whether a file may be meant: by a part of its name, with any of its folders before it. */
export function createNameSearch(
  query: string,
  namesOf: (file: ListedFile) => Pick<NamedFile, 'toldName'>,
): (file: ListedFile) => boolean {
  const wanted = searchForm(query);
  const isMasked = wanted.includes('已脱敏');
  const formOf = (name: string) => searchForm(isMasked ? redactSensitiveContent(name).text : name);
  if (wanted === '') return () => false;
  return (file) => {
    const { toldName = file.name } = namesOf(file);
    const name = formOf(file.name);
    // Long folders are told in short.
    const inShort = toldName.slice(0, -file.name.length);
    return [[inShort], [TOP_FOLDER, ...foldersOf(file)]].some((folders) =>
      isToldAs(wanted, name, folders.map(formOf)),
    );
  };
}

/** Names are told without brackets and slashes. */
const searchForm = (name: string) => withoutFraming(comparingForm(name)).replaceAll(' ', '');

/** Some of the folders may be left out. */
function isToldAs(wanted: string, name: string, folders: readonly string[]): boolean {
  if (name.includes(wanted)) return true;
  for (let length = Math.min(wanted.length - 1, name.length); length > 0; length -= 1) {
    if (!name.startsWith(wanted.slice(-length))) continue;
    let rest = wanted.slice(0, -length);
    for (const folder of folders.toReversed()) {
      if (folder.endsWith(rest)) return true;
      if (rest.endsWith(folder)) rest = rest.slice(0, rest.length - folder.length);
    }
  }
  return false;
}
