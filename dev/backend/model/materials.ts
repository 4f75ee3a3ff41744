// How the scripted model works with the user's files: it reviews contracts, lists evidence, masks files, and fills in
// pleadings.
import { isFilled, isRecord, parseJson } from '#shared/simpleValues.ts';
import { isFileNotice } from '../../../host/dsh/resourceContext/fileText/extractedText.ts';
import { SCANNED_OCR_MARKER_ANCHOR } from '../../../host/dsh/resourceContext/fileText/scannedPages.ts';
import { draftLetter, stepsToWriteLetter } from './drafts.ts';
import { letterRequestPattern } from './letters.ts';
import { filesOfKind, hasPastedText, materialIn, withCaseFiles } from './meantFiles.ts';
import { passagesOn, quote, REVIEW_POINTS } from './passages.ts';
import { type TaskRow, type ToolResult, type Turn, toolCallSteps } from './taskRow.ts';

const fileIdsOf = ({ files }: Turn) => files.map(({ id }) => id);

/** True for a note that the host puts before the text of a file. */
const isHostNotice = (line: string) => isFileNotice(line) || line.startsWith(SCANNED_OCR_MARKER_ANCHOR);

/** Creates a row that calls a tool once, with the files that the question means. */
const createToolRow = (tool: string, args: object = {}, maxFiles?: number) => ({
  tool,
  next: (turn: Turn) =>
    turn.results.length > 0 || turn.files.length === 0
      ? []
      : toolCallSteps(tool, { resources: fileIdsOf(turn).slice(0, maxFiles), ...args }),
});

export const reviewContract: TaskRow = withCaseFiles(
  {
    name: '审核合同',
    words: /(?:^|[请我您：，])(?:审[核查阅]|看看).{0,12}(?:合同|协议)|审[核查阅]?一下|审[核查阅]$/,
    ...createToolRow('contract_review', { identity: '委托人' }),
    answer({ question, files: [file], results: [review] }) {
      const lines = review ? materialIn(review).split('\n') : [];
      if (!file && hasPastedText(question)) return ['试用模型只审核文件，没有看问题里的合同。'];
      if (!file) return ['没有找到要审核的合同。请把它附上，或者写出文件名。'];
      if (lines.join('') === '') return [`没有读到《${file.name}》，暂时不能审核。`];
      const passages = passagesOn(REVIEW_POINTS, lines);
      const isWhole = !lines.some((line) => line.includes('中间部分因篇幅限制省略'));
      const extent = isWhole ? '' : '合同很长，中间有一部分没有读到。';
      if (passages.length > 0) return [`《${file.name}》里写的是：\n\n`, ...passages, extent];
      const firstLine = lines.find((line) => !isHostNotice(line)) ?? '';
      return [
        `《${file.name}》里没有找到付款、验收、违约和争议解决。`,
        `它的开头是：${quote(firstLine)}\n\n`,
      ];
    },
  },
  // If the question doesn't say what to review, as in 审核一下, it means a contract.
  { isForOneFile: true, guessFiles: (listed, task) => filesOfKind(listed, `${task}合同`) },
);

/** The tool for evidence accepts at most this many files. */
const MAX_EVIDENCE_FILES = 8;

/** Lists the attached or named evidence. If there is none, lists the files of the workspace, except drafts. */
export const listEvidence: TaskRow = withCaseFiles(
  {
    name: '梳理证据',
    words: /(?:梳理|整理).{0,4}证据|[做列写]一?[份个]?证据清单/,
    ...createToolRow('evidence_organization', {}, MAX_EVIDENCE_FILES),
    answer({ files, results: [evidence] }) {
      const text = evidence && materialIn(evidence);
      if (!text) return ['工作空间里没有读得到的证据。'];
      const [readPart = '', unreadPart = ''] = text.split('【超出本次处理范围的材料】');
      // If the text was too long, parts of it or even whole files are missing. A note at its end names the incomplete
      // files.
      const [, incompleteNames = ''] = /【材料完整性提示】[^：]*：(.*)/.exec(readPart) ?? [];
      const readFiles = files
        .slice(0, MAX_EVIDENCE_FILES)
        .filter(({ name }) => !unreadPart.includes(`- ${name}——`));
      return [
        ...readFiles.map(({ name }, index) => {
          const extent = `、${incompleteNames}、`.includes(`、${name}、`) ? '（没有读全）' : '';
          return `${index + 1}. 《${name}》${extent}\n`;
        }),
        ...(unreadPart.trim() ? [`\n以下材料没有读到：\n${unreadPart.trim()}\n`] : []),
        ...(files.length > MAX_EVIDENCE_FILES
          ? [`\n文件不止这些，这次只看了 ${MAX_EVIDENCE_FILES} 份。\n`]
          : []),
        '\n',
      ];
    },
  },
  { guessFiles: (listed) => listed.filter(({ name }) => !name.startsWith('草稿')) },
);

export const maskFiles: TaskRow = withCaseFiles({
  name: '文件脱敏',
  words: /脱敏/,
  ...createToolRow('file_desensitization'),
  answer({ files, results: [masked] }) {
    const result = parseJson(masked?.text ?? '');
    const listOf = (key: string) =>
      isRecord(result) && Array.isArray(result[key]) ? result[key].filter(isRecord) : [];
    const maskedFiles = listOf('desensitized');
    const copyNames = maskedFiles.map(({ output }) => `《${output}》`);
    if (copyNames.length === 0) return [files.length > 0 ? '没有生成脱敏副本。' : '请先附上要脱敏的文件。'];
    const failureTexts = listOf('outOfScope').map(({ name, reason }) => `《${name}》没有处理：${reason}。`);
    const unmetConditions = new Set(
      maskedFiles.flatMap(({ unresolvedConditions = [] }) => unresolvedConditions),
    );
    const unmetTexts = Array.from(unmetConditions, (condition) => `没有做到：${condition}。`);
    const notes = new Set(maskedFiles.flatMap(({ notes = [] }) => notes));
    const noteTexts = Array.from(notes, (note) => `${note}。`);
    return [
      `脱敏副本已存为${copyNames.join('、')}，原文件没有改动。`,
      ...failureTexts,
      ...unmetTexts,
      ...noteTexts,
    ];
  },
});

const FIELD_LINE = /^- (\w+) \| ([^|\n]+) \| /gm;

/** True if the host asks to which draft the values belong. This model always answers 另起, which starts a new draft. */
const asksWhichDraft = ({ text }: ToolResult) => text.includes('写“另起”');
const resultsWithoutQuestion = ({ results }: Turn) => results.filter((result) => !asksWhichDraft(result));

/**
 * Fills in the court's form with values from the question and the files. If there are no files, or no values are found,
 * the model drafts a simple letter instead.
 */
export const fillPleading: TaskRow = withCaseFiles({
  words: letterRequestPattern('起诉状'),
  tool: 'element_indictment',
  next(turn) {
    if (turn.files.length === 0) return draftLetter.next(turn);
    const { results, question } = turn;
    const [found, prepared, saved, rendered] = resultsWithoutQuestion(turn);
    const formCallSteps = (action: string, args: object = {}) =>
      toolCallSteps('element_indictment', { action, ...args });
    if (!found) return formCallSteps('query', { query: '起诉状' });
    const [, templateId] = /"template_id":"([^"]+)/.exec(found.text) ?? [];
    if (!templateId) return [];
    if (!prepared) return formCallSteps('prepare', { templateId, resources: fileIdsOf(turn) });
    const material = materialIn(prepared);
    if (!material) return [];
    const fields = Array.from(prepared.text.matchAll(FIELD_LINE), ([, id, label]) => [id, label] as const);
    const values = fields.flatMap(([id, label]) => {
      const value = valueAfterLabel(label, question) ?? valueAfterLabel(label, material);
      return value ? [[id, value]] : [];
    });
    if (values.length === 0) return stepsToWriteLetter(turn, results.slice(2));
    if (results.some(asksWhichDraft)) values.push(['draft', '另起']);
    if (!saved) return formCallSteps('save', { templateId, values: Object.fromEntries(values) });
    return rendered || !saved.text.includes('"ready":true') ? [] : formCallSteps('render', { templateId });
  },
  answer(turn) {
    if (turn.results.some(({ tool }) => tool === 'write')) return draftLetter.answer(turn);
    const [, prepared, saved, rendered] = resultsWithoutQuestion(turn);
    const renderedFile = parseJson(rendered?.text ?? '');
    if (isRecord(renderedFile) && isFilled(renderedFile.fileName))
      return [`起诉状已写好，存为《${renderedFile.fileName}》。`];
    const saveResult = parseJson(saved?.text ?? '');
    if (isRecord(saveResult) && Array.isArray(saveResult.missingLabels))
      return [
        `还缺这些内容，请告诉我：${saveResult.missingLabels.join('、')}。\n\n`,
        `请附上同样的材料，这样写：“起诉状，${saveResult.missingLabels[0]}：……”。`,
      ];
    if (rendered || saved) return ['起诉状没有写成。需要时请再告诉我。'];
    return [prepared ? '没有读到案件材料。请允许我读取，再问一次。' : '没有找到合适的起诉状格式。'];
  },
});

/** Returns the value after the label, as in "姓名：张三". Undefined if the value is missing or still to be filled in (＿). */
function valueAfterLabel(label: string, text: string): string | undefined {
  const [, ...rest] = text.split(`${label}：`);
  return /^[^\n，。；＿]+/.exec(rest.join(''))?.[0].trim();
}
