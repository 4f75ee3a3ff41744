// Finds out what an instruction from the web asks for: which files it names, and whether it wants a new document or
// information about the workspace.
import { createNamePattern } from '#shared/nameSpellings.ts';

const EXTENSION_PATTERN = /\.(?:markdown|docx|xlsx|pptx|doc|pdf|xls|csv|ppt|txt|md)/gi;
const MAX_STEM_LENGTH = 40;
/** The search for the start of a file's name goes backwards from its extension and ends at one of these characters. */
const NAME_BORDER = /[，。、；：,.;:!?！？()（）《》'"‘’“”]/;
/** Matches a text that ends with a folder and a slash. In 合同.txt/借条.txt, the slash only separates two files. */
const ENDS_WITH_FOLDER = /[^，](?<!\.[a-z]{2,8})\/$/;
/** The words between a folder and its file, such as 里的 in 李四案里的借条.txt. */
const WORDS_BEFORE_FILE_NAME = /(?:文件夹|目录)?(?:里面|[里中下内])?[的:]?[《“"'‘]?$/;
const LEADING_VERBS = /^(?:读取|阅读|打开|查看|参考|分析|总结|根据|基于)+/;

interface FileWithPath {
  readonly relative_path: string;
}

interface FileWithFolders<File> {
  readonly file: File;
  readonly folders: readonly string[];
}

interface NamedFiles<File> {
  readonly found: readonly File[];
  /** File names in the text that match no file. */
  readonly missing: readonly string[];
  /** Each group holds the files that one name in the text could mean. */
  readonly unclear: readonly (readonly File[])[];
}

/**
 * Finds the files that the text names, with or without their folders. If no file has exactly the name in the text, a
 * file whose name begins with that name is found: 合同补充.docx finds 合同补充协议.docx.
 */
export function findNamedFiles<File extends FileWithPath>(
  text: string,
  files: readonly File[],
): NamedFiles<File> {
  // If paths differ only in spaces, letter case or character width, only one of the files is kept: no text can tell
  // them apart.
  const filesByPath = new Map(files.map((file) => [normalizeForMatching(file.relative_path), file]));
  const filesWithFolders = Array.from(filesByPath, ([path, file]) => ({
    file,
    folders: path.split('/').slice(0, -1),
  }));
  const folders = sortLongestFirst(filesWithFolders.flatMap((one) => one.folders));
  const filesByPathEnding = groupByPathEnding(filesWithFolders);
  const mentions: { readonly name: string; readonly sameNameFiles: readonly FileWithFolders<File>[] }[] = [];
  const missing: string[] = [];
  let remainingText = normalizeForMatching(text);
  // Look for the longest names first: 合同.docx is also the end of 补充合同.docx.
  for (const name of sortLongestFirst(filesByPathEnding.keys())) {
    const sameNameFiles = filesByPathEnding.get(name)!;
    const textWithoutName = removeName(remainingText, name, (before) =>
      isInOtherFolder(before, sameNameFiles, folders),
    );
    if (textWithoutName === remainingText) continue;
    mentions.push({ name, sameNameFiles });
    remainingText = textWithoutName;
  }
  for (const token of findFileNameTokens(remainingText)) {
    const stem = token.slice(0, token.lastIndexOf('.'));
    if (stem.length < 2) continue;
    const partialMatches = [...filesByPathEnding].filter(
      ([name]) => name.startsWith(stem) && !name.includes('/', stem.length),
    );
    if (partialMatches.length > 0)
      mentions.push({
        name: stem,
        sameNameFiles: partialMatches.flatMap(([, sameNameFiles]) => sameNameFiles),
      });
    else missing.push(token.replace(LEADING_VERBS, ''));
  }
  const chosenFiles = mentions.map(({ name, sameNameFiles }) =>
    chooseByFolders(sameNameFiles, name, remainingText),
  );
  return {
    found: [...new Set(chosenFiles.flat())],
    missing,
    unclear: mentions
      .filter((_, index) => chosenFiles[index].length === 0)
      .map(({ sameNameFiles }) => sameNameFiles.map(({ file }) => file)),
  };
}

/** Returns a function that tells whether the text contains a file's whole name. */
export function createNameMatcher(text: string): (file: { readonly name: string }) => boolean {
  const normalizedText = normalizeForMatching(text);
  return ({ name }) => normalizedText.includes(normalizeForMatching(name));
}

function groupByPathEnding<File extends FileWithPath>(
  filesWithFolders: readonly FileWithFolders<File>[],
): ReadonlyMap<string, readonly FileWithFolders<File>[]> {
  const filesByPathEnding = new Map<string, FileWithFolders<File>[]>();
  for (const one of filesWithFolders)
    for (const name of pathEndingsOf(one.file)) {
      const sameNameFiles = filesByPathEnding.get(name);
      if (sameNameFiles) sameNameFiles.push(one);
      else filesByPathEnding.set(name, [one]);
    }
  return filesByPathEnding;
}

/** Returns all ways to write a file's path: 案件/张三案/借条.txt, 张三案/借条.txt and 借条.txt. */
function pathEndingsOf({ relative_path }: FileWithPath): string[] {
  const parts = normalizeForMatching(relative_path).split('/');
  return parts.map((_, index) => parts.slice(index).join('/')).filter(Boolean);
}

function removeName(text: string, name: string, isOtherFile: (before: string) => boolean): string {
  return text.split(name).reduce((before, after) => before + (isOtherFile(before) ? name : '，') + after);
}

/**
 * True if the text before the file's name ends with a folder that contains none of `sameNameFiles`: the text then means
 * another file. But 李四案的借条.txt may also mean a file that isn't in any folder.
 */
function isInOtherFolder(
  text: string,
  sameNameFiles: readonly FileWithFolders<object>[],
  folders: readonly string[],
): boolean {
  const textEnd = text.slice(-300);
  if (ENDS_WITH_FOLDER.test(textEnd)) return true;
  const foldersInText = foldersAtEnd(textEnd, folders);
  return (
    foldersInText.length > 0 &&
    sameNameFiles.every((one) => one.folders.length > 0 && !isSubset(foldersInText, one.folders))
  );
}

/** Finds the folders at the end of the text: 张三案 and 证据 in 总结张三案证据里的. */
function foldersAtEnd(text: string, folders: readonly string[]): string[] {
  const textBeforeFile = text.replace(WORDS_BEFORE_FILE_NAME, '');
  const last = folders.find((folder) => textBeforeFile.endsWith(folder) && isNamedIn(textBeforeFile, folder));
  return last ? [...foldersAtEnd(textBeforeFile.slice(0, -last.length), folders), last] : [];
}

/**
 * Chooses between files with the same name. If the rest of the text names folders, the file must be in all of them. If
 * the text names no folder, `name` must include all folders of the file. Returns an empty list unless exactly one file
 * fits: the wrong file may be another client's.
 */
function chooseByFolders<File>(
  sameNameFiles: readonly FileWithFolders<File>[],
  name: string,
  text: string,
): readonly File[] {
  if (sameNameFiles.length === 1) return [sameNameFiles[0].file];
  const foldersInText = findNamedFolders(
    text,
    sortLongestFirst(sameNameFiles.flatMap(({ folders }) => folders)),
  );
  const meant = sameNameFiles.filter(({ folders }) =>
    foldersInText.length > 0
      ? isSubset(foldersInText, folders)
      : folders.length === name.split('/').length - 1,
  );
  return meant.length === 1 ? [meant[0].file] : [];
}

const isSubset = (some: readonly string[], all: readonly string[]) => some.every((one) => all.includes(one));

/**
 * Finds the folders that the text names. `folders` must begin with the longest name, so that 张三丰案 isn't taken for the
 * folder 张三.
 */
function findNamedFolders(text: string, folders: readonly string[]): string[] {
  let rest = text;
  return folders.filter((folder) => {
    if (!isNamedIn(rest, folder)) return false;
    rest = rest.replaceAll(folder, '，');
    return true;
  });
}

/** True if the text names the folder. Latin letters must be a whole word: "Compare" doesn't name the folder C. */
const isNamedIn = (text: string, folder: string): boolean =>
  text.includes(folder) && text.search(createNamePattern(folder)) >= 0;

const sortLongestFirst = (names: Iterable<string>): string[] =>
  [...new Set(names)].filter(Boolean).sort((one, other) => other.length - one.length);

/** Finds file names in the text. A result may begin with other words, as in 请阅读合同.docx. */
export function findFileNameTokens(text: string): string[] {
  const compactText = removeSpaces(text);
  const tokens = new Set<string>();
  for (const { 0: extension, index } of compactText.matchAll(EXTENSION_PATTERN)) {
    let start = index;
    while (start > 0 && index - start < MAX_STEM_LENGTH && !NAME_BORDER.test(compactText[start - 1]))
      start -= 1;
    if (start < index) tokens.add(compactText.slice(start, index) + extension);
  }
  return [...tokens];
}

const DOCUMENT_REQUESTS = [
  /生成(?:一份|一个|个|份)?[^。？！,，]{0,16}(?:文档|纪要|清单|报告|意见书|总结|方案|起诉状|答辩状|合同|简历|表格|备忘录)/,
  /写(?:一份|一个|出|个)?[^。？！,，]{0,16}(?:文档|纪要|清单|报告|总结|意见)/,
  /(?:输出|导出|创建|新建|保存)(?:一份|一个|个)?[^。？！,，]{0,12}(?:文档|文件)/,
];

export function wantsDocument(text: string): boolean {
  const compactText = removeSpaces(text);
  return DOCUMENT_REQUESTS.some((pattern) => pattern.test(compactText));
}

const WORKSPACE_WORDS = ['当前', '这个', '本地', '工作区', '工作空间', '文件夹'];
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
  const compactText = removeSpaces(text);
  const hasAny = (words: readonly string[]) => words.some((word) => compactText.includes(word));
  if ((hasAny(WORKSPACE_WORDS) && hasAny(FILE_QUESTIONS)) || hasAny(WORKSPACE_QUESTIONS)) return true;
  const nowIndex = compactText.search(/当前|现在/);
  return nowIndex >= 0 && /工作区|工作空间/.test(compactText.slice(nowIndex));
}

/** Makes spellings of a name equal: spaces, letter case, character width and the kind of slash don't matter. */
const normalizeForMatching = (text: string): string =>
  removeSpaces(text).normalize('NFKC').toLowerCase().replaceAll('\\', '/');

/** `normalize` joins accents with their letters: in file names from macOS, they are separate characters. */
function removeSpaces(text: string): string {
  return text.normalize().replace(/\s+/g, '');
}
