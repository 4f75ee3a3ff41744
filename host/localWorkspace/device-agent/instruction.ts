// What an instruction from the web asks for, told from its words alone: which files it names, and whether it wants a
// document or an overview of the workspace.

const EXTENSION = /\.(?:markdown|docx|xlsx|pptx|doc|pdf|xls|csv|ppt|txt|md)/gi;
const MAX_STEM_LENGTH = 40;
/** Where a file's name can't have begun before. */
const NAME_BORDER = /[，。、；：,.;:!?！？()（）《》'"‘’“”]/;
const BETWEEN_FOLDERS = '／';
/** A file's end before it only parts two names. */
const ENDS_IN_FOLDER = /[^，](?<!\.[a-z]{2,8})／$/i;
const LEADING_VERBS = /^(?:读取|阅读|打开|查看|参考|分析|总结|根据|基于)+/;

/** What the web shows as 张三案／借条.txt. */
interface PlacedFile {
  readonly relative_path: string;
}

interface NamedFiles<File> {
  readonly found: readonly File[];
  /** Names in the text that none of the files has. */
  readonly missing: readonly string[];
  /** Files of one name, of which the text doesn't say which is meant. */
  readonly unclear: readonly (readonly File[])[];
}

/**
 * The files that the text names, with or without their folders. One whose whole name stands there goes before one whose
 * name only begins like it, and of several alike the first.
 */
export function findNamedFiles<File extends PlacedFile>(
  text: string,
  files: readonly File[],
): NamedFiles<File> {
  const namesakes = new Map<string, File[]>();
  for (const file of files)
    for (const name of writtenNamesOf(file)) {
      const alike = namesakes.get(name);
      if (alike) alike.push(file);
      else namesakes.set(name, [file]);
    }
  const named: File[][] = [];
  const missing: string[] = [];
  let rest = asWritten(text);
  // The longest first: one file's name may be the end of another's.
  for (const name of [...namesakes.keys()].sort((one, other) => other.length - one.length)) {
    const without = takeOut(rest, name);
    if (without === rest) continue;
    named.push(namesakes.get(name)!);
    rest = without;
  }
  for (const token of fileTokens(rest)) {
    const stem = token.slice(0, token.lastIndexOf('.'));
    if (stem.length < 2) continue;
    const begun = [...namesakes].find(
      ([name]) => name.startsWith(stem) && !name.includes(BETWEEN_FOLDERS, stem.length),
    );
    if (begun) named.push(begun[1]);
    else missing.push(token.replace(LEADING_VERBS, ''));
  }
  const meant = named.map((alike) => tellApart(alike, rest));
  return {
    found: [...new Set(meant.flat())],
    missing,
    unclear: named.filter((_, index) => meant[index]!.length === 0),
  };
}

/** Whether a file's whole name stands in the text. */
export function createNameCheck(text: string): (file: { readonly name: string }) => boolean {
  const plain = withoutBlanks(text);
  return ({ name }) => plain.includes(withoutBlanks(name));
}

/** A file's name alone, and behind as many of its folders as the user may have written. */
function writtenNamesOf({ relative_path }: PlacedFile): string[] {
  const parts = asWritten(relative_path).split(BETWEEN_FOLDERS);
  return parts.map((_, index) => parts.slice(index).join(BETWEEN_FOLDERS)).filter(Boolean);
}

/** Not where another folder stands before it: that's another file. */
function takeOut(text: string, name: string): string {
  return text
    .split(name)
    .reduce((before, after) => before + (ENDS_IN_FOLDER.test(before.slice(-20)) ? name : '，') + after);
}

/**
 * Among files of one name those are meant of whose folders the text names most; of several in one such folder, and where
 * it names none, the one that lies directly there. None where that doesn't tell: it could be another client's.
 */
function tellApart<File extends PlacedFile>(alike: readonly File[], text: string): readonly File[] {
  if (alike.length === 1) return alike;
  const placed = alike.map((file) => ({
    file,
    folders: asWritten(file.relative_path).split(BETWEEN_FOLDERS).slice(0, -1),
  }));
  const isNamed = namedFolders(text, new Set(placed.flatMap(({ folders }) => folders)));
  const told = placed.map(({ file, folders }) => ({ file, folders, named: folders.filter(isNamed) }));
  const most = Math.max(...told.map(({ named }) => named.length));
  const places = Map.groupBy(
    told.filter(({ named }) => named.length === most),
    ({ named }) => named.join(BETWEEN_FOLDERS),
  );
  const meant = [...places.values()].map((there) =>
    there.length === 1 ? there[0] : there.find(({ folders, named }) => folders.at(-1) === named.at(-1)),
  );
  return meant.every((one) => one !== undefined) ? meant.map(({ file }) => file) : [];
}

/** The longest first: 张三丰案 doesn't name the folder 张三. */
function namedFolders(text: string, folders: ReadonlySet<string>): (folder: string) => boolean {
  const named = new Set<string>();
  let rest = text;
  for (const folder of [...folders].sort((one, other) => other.length - one.length)) {
    if (folder === '' || !rest.includes(folder)) continue;
    named.add(folder);
    rest = rest.replaceAll(folder, '，');
  }
  return (folder) => named.has(folder);
}

/** The names of files that the text holds, each with whatever stands right before it. */
export function fileTokens(text: string): string[] {
  const plain = withoutBlanks(text);
  const tokens = new Set<string>();
  for (const { 0: extension, index } of plain.matchAll(EXTENSION)) {
    let start = index;
    while (start > 0 && index - start < MAX_STEM_LENGTH && !NAME_BORDER.test(plain[start - 1])) start -= 1;
    if (start < index) tokens.add(plain.slice(start, index) + extension);
  }
  return [...tokens];
}

const DOCUMENT_WISHES = [
  /生成(?:一份|一个|个|份)?[^。？！,，]{0,16}(?:文档|纪要|清单|报告|意见书|总结|方案|起诉状|答辩状|合同|简历|表格|备忘录)/,
  /写(?:一份|一个|出|个)?[^。？！,，]{0,16}(?:文档|纪要|清单|报告|总结|意见)/,
  /(?:输出|导出|创建|新建|保存)(?:一份|一个|个)?[^。？！,，]{0,12}(?:文档|文件)/,
];

export function wantsDocument(text: string): boolean {
  const plain = withoutBlanks(text);
  return DOCUMENT_WISHES.some((wish) => wish.test(plain));
}

const PLACES = ['当前', '这个', '本地', '工作区', '工作空间', '文件夹'];
const FILE_QUESTIONS = [
  '哪些文件',
  '有什么文件',
  '有哪些文件',
  '文件列表',
  '文件清单',
  '多少个文件',
  '几个文件',
];
const WORKSPACE_QUESTIONS = [
  '有哪些工作空间',
  '有什么工作空间',
  '工作空间列表',
  '我有哪些空间',
  '我有哪些工作区',
  '哪个工作区',
  '哪个工作空间',
];

export function asksAboutWorkspace(text: string): boolean {
  const plain = withoutBlanks(text);
  const hasAny = (words: readonly string[]) => words.some((word) => plain.includes(word));
  if ((hasAny(PLACES) && hasAny(FILE_QUESTIONS)) || hasAny(WORKSPACE_QUESTIONS)) return true;
  const now = plain.search(/当前|现在/);
  return now >= 0 && /工作区|工作空间/.test(plain.slice(now));
}

/** Folders as the web writes them. */
const asWritten = (text: string): string => withoutBlanks(text).replace(/[/\\]/g, BETWEEN_FOLDERS);

/** Names that macOS has given hold accents as letters of their own: here they are composed. */
function withoutBlanks(text: string): string {
  return text.normalize().replace(/\s+/g, '');
}
