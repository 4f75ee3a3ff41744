// Rows for work on a draft with the engine's own tools, and for a question back: what the user decides comes out in the
// answer.
import { ENGINE_ASK_USER_TOOL } from '../../../host/dsh/engineProfile/enginePackages.ts';
import { parseJson } from '../../../src/services/dsh/text.ts';
import { linesRead, readCaseFile } from './caseFiles.ts';
import { isPresented, writeAndPresent } from './presentedFiles.ts';
import type { Row } from './row.ts';

const DRAFT = '草稿.md';
/**
 * readDraft knows this draft by comparing a whole tool result with it, so each character counts,
 * down to the line break at the end.
 */
const TEXT = '# 催款函\n\n贵司尚欠货款，请于收到本函后七日内付清。\n';

const QUESTIONS = [
  {
    id: 'way',
    question: '这件事打算怎么处理？',
    options: [
      { label: '先发函', description: '成本低，也留下催告的证据' },
      { label: '直接起诉', description: '适合时效将满的情形' },
    ],
  },
  { id: 'goal', question: '您最看重什么结果？' },
];

export const writeDraft: Row = {
  words: /起草/,
  tool: 'write',
  next: (turn) => writeAndPresent(turn, [{ path: DRAFT, description: '催款函草稿', content: TEXT }]),
  answer: (turn) => [isPresented(turn) ? '草稿已写好，文件见下方。' : '草稿没有写入。需要时请再告诉我。'],
};

export const readDraft: Row = {
  words: /草稿/,
  tool: 'read',
  /** Once handed over, it lies with the files of the case. */
  next({ results: [own, ...others] }) {
    if (!own) return [{ call: { name: 'read', args: { path: DRAFT } } }];
    // The first result belongs to the engine's own `read`, so it is held back: readCaseFile takes
    // the first result it gets for the search and those after it for reads.
    return own.text === TEXT ? [] : readCaseFile(DRAFT, others);
  },
  // The skipped slot holds the search. `own` is there because next asks for it before anything
  // else; `read` is missing where the search led to no file.
  answer({ results: [own, , read] }) {
    const lines = own.text === TEXT ? [TEXT] : read ? linesRead(read) : [];
    return [lines.length > 0 ? `草稿的内容是：\n\n${lines.join('\n')}` : '现在读不到草稿，请先让我起草。'];
  },
};

export const askFirst: Row = {
  words: /先问我/,
  tool: ENGINE_ASK_USER_TOOL,
  next: ({ results }) =>
    results.length > 0 ? [] : [{ call: { name: ENGINE_ASK_USER_TOOL, args: { questions: QUESTIONS } } }],
  answer({ results: [{ text }] }) {
    const { answers = [] } = (parseJson(text) ?? {}) as {
      answers?: { selected: readonly string[]; custom?: string }[];
    };
    // `custom` may be missing and is then dropped. With 先发函 selected and 下周发 typed in, this gives
    // 先发函，下周发; a second answer follows after a ；.
    const said = answers.map(({ selected, custom }) => [...selected, custom].filter(Boolean).join('，'));
    return [
      said.length > 0 ? `明白了：${said.join('；')}。我按这个方向准备。` : '没有得到答复，先按一般情形准备。',
    ];
  },
};
