// What an instruction from the web asks for, told from its words alone: which files it names, and whether it wants a
// document or an overview of the workspace.

const EXTENSION = /\.(?:markdown|docx|xlsx|pptx|doc|pdf|xls|csv|ppt|txt|md)/gi;
const MAX_STEM_LENGTH = 40;
/** Where a file's name can't have begun before. */
const NAME_BORDER = /[，。、；：,.;:!?！？()（）《》'"‘’“”]/;
const LEADING_VERBS = /^(?:读取|阅读|打开|查看|参考|分析|总结|根据|基于)+/;

interface NamedFiles<File> {
  readonly found: readonly File[];
  /** Names in the text that none of the files has. */
  readonly missing: readonly string[];
}

/** The files that the text names. One whose whole name stands there goes before one whose name only begins like it. */
export function findNamedFiles<File extends { readonly name: string }>(
  text: string,
  files: readonly File[],
): NamedFiles<File> {
  const known = files.map((file) => ({ file, name: withoutBlanks(file.name) }));
  const found: File[] = [];
  const missing: string[] = [];
  let rest = withoutBlanks(text);
  // The longest first: one file's name may be the end of another's.
  for (const { file, name } of known.toSorted((one, other) => other.name.length - one.name.length)) {
    if (name === '' || !rest.includes(name)) continue;
    found.push(file);
    rest = rest.replaceAll(name, '，');
  }
  for (const token of fileTokens(rest)) {
    const stem = token.slice(0, token.lastIndexOf('.'));
    if (stem.length < 2) continue;
    const begun = known.find(({ name }) => name.startsWith(stem));
    if (begun) found.push(begun.file);
    else missing.push(token.replace(LEADING_VERBS, ''));
  }
  return { found, missing };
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

/** Names that macOS has given hold accents as letters of their own: here they are composed. */
function withoutBlanks(text: string): string {
  return text.normalize().replace(/\s+/g, '');
}
