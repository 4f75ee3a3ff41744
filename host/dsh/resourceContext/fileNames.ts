// The names under which the model knows files. Two of one name, as "张三案/借条.docx" and "李四案/借条.docx", would be one
// file to it, so such files, and only these, are told with the folder in which their paths differ.
import { cutText } from '../../../src/services/dsh/text.ts';
import {
  DISPLAY_NAME_MAX_LENGTH,
  sanitizeDisplayName,
  withoutFraming,
} from '../../../src/services/dsh/workspaceResourceRef.ts';
import { type PublicFile, SESSION_ATTACHMENT_AREA } from '../../localWorkspace/store/records.ts';
import { redactSensitiveContent } from './modelCalls/contentRedaction.ts';

type ListedFile = Pick<PublicFile, 'id' | 'name' | 'relative_path' | 'area'>;

/** The folder in which attachments lie has a name for the application only. */
const ATTACHMENTS = ['对话附件'];
/** What a folder keeps where the file's own name leaves no room for it. */
const SHORTEST_FOLDER = 2;

/** As it stands in lists. The whole name is masked before it is cut, so no part of a number is left at its end. */
export function listedName(name: string): string {
  return cutText(redactSensitiveContent(withoutFraming(name)).text, DISPLAY_NAME_MAX_LENGTH);
}

export const nameInList = ({
  name,
  toldName = name,
}: {
  readonly name: string;
  readonly toldName?: string;
}) => listedName(toldName);

/** What to add to the record of a file that lies among these, or is attached beside them. */
export function tellApart(
  files: readonly ListedFile[],
): (file: ListedFile) => { readonly toldName?: string } {
  /** How many namesakes lie in a folder and below it. */
  const counts = new Map<string, number>();
  const countIn = (place: string) => counts.get(place) ?? 0;
  for (const place of files.flatMap(placesOf)) counts.set(place, countIn(place) + 1);
  return (file) => {
    const places = placesOf(file);
    const differing = foldersOf(file).filter(
      (_, level) => countIn(places[level]) > countIn(places[level + 1]),
    );
    const folder = sanitizeDisplayName(differing.join(' '));
    if (folder === '') return {};
    const room = DISPLAY_NAME_MAX_LENGTH - 1 - sanitizeDisplayName(file.name).length;
    return { toldName: `${cutText(folder, Math.max(room, SHORTEST_FOLDER))} ${file.name}` };
  };
}

const foldersOf = ({ area, relative_path }: ListedFile): readonly string[] =>
  area === SESSION_ATTACHMENT_AREA ? ATTACHMENTS : relative_path.split('/').slice(0, -1);

/** The folders around the file from the outermost in, each with the name that the file is read by. */
function placesOf(file: ListedFile): string[] {
  // macOS writes accents as letters of their own.
  const name = listedName(file.name).normalize();
  const folders = foldersOf(file);
  return [name, ...folders.map((_, level) => [name, ...folders.slice(0, level + 1)].join('/'))];
}
