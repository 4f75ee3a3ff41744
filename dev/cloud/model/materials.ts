// Rows for work through the user's material: a contract is reviewed, evidence put in order, files are masked, and a
// pleading is filled in with what the question and the material say.
import { REVIEWED } from '../../../host/dsh/resourceContext/fileText/extractedText.ts';
import { SCANNED_OCR_MARKER_ANCHOR } from '../../../host/dsh/resourceContext/fileText/scannedPages.ts';
import { isFilled, isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import { draftLetter, writeLetter } from './drafts.ts';
import { wordsAskingFor } from './letters.ts';
import { filesOfKind, holdsMaterial, materialIn, withCaseFiles } from './meantFiles.ts';
import { POINTS, passagesOn, quoted } from './passages.ts';
import { call, type Row, type ToolResult, type Turn } from './row.ts';

const idsOf = ({ files }: Turn) => files.map(({ id }) => id);

/** The application's line above a text. */
const tellsHowItWasRead = (line: string) => line === REVIEWED || line.startsWith(SCANNED_OCR_MARKER_ANCHOR);

/** Asks one tool, once, about the files that are meant. */
const readWith = (tool: string, args: object = {}, most?: number) => ({
  tool,
  next: (turn: Turn) =>
    turn.results.length > 0 || turn.files.length === 0
      ? []
      : call(tool, { resources: idsOf(turn).slice(0, most), ...args }),
});

export const reviewContract: Row = withCaseFiles(
  {
    name: '审核合同',
    words: /(?:^|[请我您：，])(?:审[核查阅]|看看).{0,12}(?:合同|协议)|审[核查阅]?一下|审[核查阅]$/,
    ...readWith('contract_review', { identity: '委托人' }),
    answer({ question, files: [file], results: [review] }) {
      const lines = review ? materialIn(review).split('\n') : [];
      if (!file && holdsMaterial(question)) return ['试用模型只审核文件，没有看问题里的合同。'];
      if (!file) return ['没有找到要审核的合同。请把它附上，或者写出文件名。'];
      if (lines.join('') === '') return [`没有读到《${file.name}》，暂时不能审核。`];
      const passages = passagesOn(POINTS, lines);
      const isWhole = !lines.some((line) => line.includes('中间部分因篇幅限制省略'));
      const extent = isWhole ? '' : '合同很长，中间有一部分没有读到。';
      if (passages.length > 0) return [`《${file.name}》里写的是：\n\n`, ...passages, extent];
      const start = lines.find((line) => !tellsHowItWasRead(line)) ?? '';
      return [`《${file.name}》里没有找到付款、验收、违约和争议解决。`, `它的开头是：${quoted(start)}\n\n`];
    },
  },
  // Who only says 审核一下 means a contract.
  { isForOne: true, otherwise: (listed, task) => filesOfKind(listed, `${task}合同`) },
);

/** The tool takes no more at a time. */
const MOST_EVIDENCE = 8;

/** Without attached files of those in the workspace, among which some can't be read. */
export const orderEvidence: Row = withCaseFiles(
  {
    name: '梳理证据',
    words: /(?:梳理|整理).{0,4}证据|[做列写]一?[份个]?证据清单/,
    ...readWith('evidence_organization', {}, MOST_EVIDENCE),
    answer({ files, results: [evidence] }) {
      const text = evidence && materialIn(evidence);
      if (!text) return ['工作空间里没有读得到的证据。'];
      const [read = '', unread = ''] = text.split('【超出本次处理范围的材料】');
      // The text may have lost whole ones, names and all, and says below which aren't complete.
      const [, cut = ''] = /【材料完整性提示】[^：]*：(.*)/.exec(read) ?? [];
      const taken = files.slice(0, MOST_EVIDENCE).filter(({ name }) => !unread.includes(`- ${name}——`));
      return [
        ...taken.map(({ name }, index) => {
          const extent = `、${cut}、`.includes(`、${name}、`) ? '（没有读全）' : '';
          return `${index + 1}. 《${name}》${extent}\n`;
        }),
        ...(unread.trim() ? [`\n以下材料没有读到：\n${unread.trim()}\n`] : []),
        ...(files.length > MOST_EVIDENCE ? [`\n文件不止这些，这次只看了 ${MOST_EVIDENCE} 份。\n`] : []),
        '\n',
      ];
    },
  },
  { otherwise: (listed) => listed.filter(({ name }) => !name.startsWith('草稿')) },
);

export const maskFiles: Row = withCaseFiles({
  name: '文件脱敏',
  words: /脱敏/,
  ...readWith('file_desensitization'),
  answer({ files, results: [masked] }) {
    const answer = parseJson(masked?.text ?? '');
    const listOf = (key: string) =>
      isRecord(answer) && Array.isArray(answer[key]) ? answer[key].filter(isRecord) : [];
    const done = listOf('desensitized');
    const copies = done.map(({ output }) => `《${output}》`);
    if (copies.length === 0) return [files.length > 0 ? '没有生成脱敏副本。' : '请先附上要脱敏的文件。'];
    const failed = listOf('outOfScope').map(({ name, reason }) => `《${name}》没有处理：${reason}。`);
    const unmet = new Set(done.flatMap(({ unresolvedConditions = [] }) => unresolvedConditions));
    const left = Array.from(unmet, (condition) => `没有做到：${condition}。`);
    const notes = new Set(done.flatMap(({ notes = [] }) => notes));
    const said = Array.from(notes, (note) => `${note}。`);
    return [`脱敏副本已存为${copies.join('、')}，原文件没有改动。`, ...failed, ...left, ...said];
  },
});

const FIELD = /^- (\w+) \| ([^|\n]+) \| /gm;

/** A save that is refused until it says whose the values are. Here they are always the next client's. */
const isAskedWhose = ({ text }: ToolResult) => text.includes('写“另起”');
const withoutQuestion = ({ results }: Turn) => results.filter((result) => !isAskedWhose(result));

/** The court's own form, which needs material with its fields. Without any, a plain frame is drafted. */
export const fillPleading: Row = withCaseFiles({
  words: wordsAskingFor('起诉状'),
  tool: 'element_indictment',
  next(turn) {
    if (turn.files.length === 0) return draftLetter.next(turn);
    const { results, question } = turn;
    const [found, prepared, saved, rendered] = withoutQuestion(turn);
    const act = (action: string, args: object = {}) => call('element_indictment', { action, ...args });
    if (!found) return act('query', { query: '起诉状' });
    const [, templateId] = /"template_id":"([^"]+)/.exec(found.text) ?? [];
    if (!templateId) return [];
    if (!prepared) return act('prepare', { templateId, resources: idsOf(turn) });
    const material = materialIn(prepared);
    if (!material) return [];
    const fields = Array.from(prepared.text.matchAll(FIELD), ([, id, label]) => [id, label] as const);
    const values = fields.flatMap(([id, label]) => {
      const value = valueBehind(label, question) ?? valueBehind(label, material);
      return value ? [[id, value]] : [];
    });
    if (values.length === 0) return writeLetter(turn, results.slice(2));
    if (results.some(isAskedWhose)) values.push(['draft', '另起']);
    if (!saved) return act('save', { templateId, values: Object.fromEntries(values) });
    return rendered || !saved.text.includes('"ready":true') ? [] : act('render', { templateId });
  },
  answer(turn) {
    if (turn.results.some(({ tool }) => tool === 'write')) return draftLetter.answer(turn);
    const [, prepared, saved, rendered] = withoutQuestion(turn);
    const written = parseJson(rendered?.text ?? '');
    if (isRecord(written) && isFilled(written.fileName))
      return [`起诉状已写好，存为《${written.fileName}》。`];
    const answer = parseJson(saved?.text ?? '');
    if (isRecord(answer) && Array.isArray(answer.missingLabels))
      return [
        `还缺这些内容，请告诉我：${answer.missingLabels.join('、')}。\n\n`,
        `请附上同样的材料，这样写：“起诉状，${answer.missingLabels[0]}：……”。`,
      ];
    if (rendered || saved) return ['起诉状没有写成。需要时请再告诉我。'];
    return [prepared ? '没有读到案件材料。请允许我读取，再问一次。' : '没有找到合适的起诉状格式。'];
  },
});

/** What stands behind the label, as in "姓名：张三"; a blank is nothing. */
function valueBehind(label: string, text: string): string | undefined {
  const [, ...rest] = text.split(`${label}：`);
  return /^[^\n，。；＿]+/.exec(rest.join(''))?.[0].trim();
}
