// Rows for work through the user's material: a contract is reviewed, evidence put in order, files are masked, and a
// pleading is filled in with what the question and the material say.
import { isFilled, isRecord, parseJson } from '../../../src/services/dsh/text.ts';
import type { ModelStep, Row, ToolResult, Turn } from './row.ts';

const attached = ({ files }: Turn) => files.map((_, index) => `r${index + 1}`);
const call = (name: string, args: object): readonly ModelStep[] => [{ call: { name, args } }];

/** The text between a tool's frames; empty where the tool has refused. */
function materialIn({ text }: ToolResult): string {
  return /<<<morvelin-document-reading [^\n]*\n([\s\S]*?)\n<<<\/morvelin/.exec(text)?.[1] ?? '';
}

export const reviewContract: Row = {
  words: /审核合同/,
  tool: 'contract_review',
  next: (turn) =>
    turn.results.length > 0 || turn.files.length === 0
      ? []
      : call('contract_review', { resources: attached(turn), identity: '委托人' }),
  answer({ files, results: [review] }) {
    const text = review && materialIn(review);
    if (!text) return [files.length > 0 ? '没有读到合同，暂时不能审核。' : '请先附上要审核的合同。'];
    return [
      `合同写明：“${text.slice(0, 80)}”\n\n`,
      '一、付款期限应当写明起算日。\n\n',
      '二、违约责任要能计算，也不能过分高于损失。',
    ];
  },
};

/** Without attached files of those in the workspace, among which some can't be read. */
export const orderEvidence: Row = {
  words: /梳理证据/,
  tool: 'evidence_organization',
  next(turn) {
    const [list, evidence] = turn.results;
    if (turn.files.length > 0)
      return list ? [] : call('evidence_organization', { resources: attached(turn) });
    if (!list) return call('workspace_list', {});
    const answer = parseJson(list.text);
    const files = isRecord(answer) && Array.isArray(answer.files) ? answer.files.filter(isRecord) : [];
    const resources = files.slice(0, 8).map(({ fileId }) => fileId);
    return evidence || resources.length === 0 ? [] : call('evidence_organization', { resources });
  },
  answer({ results }) {
    const evidence = results.find(({ tool }) => tool === 'evidence_organization');
    const text = evidence && materialIn(evidence);
    if (!text) return ['工作空间里没有读得到的证据。'];
    const [read = '', unread = ''] = text.split('【超出本次处理范围的材料】');
    const names = Array.from(read.matchAll(/【材料\d+：(.+)】/g), ([, name]) => name);
    return [
      ...names.map((name, index) => `${index + 1}. 《${name}》\n`),
      ...(unread.trim() ? [`\n以下材料没有读到：\n${unread.trim()}`] : []),
    ];
  },
};

export const maskFiles: Row = {
  words: /脱敏/,
  tool: 'file_desensitization',
  next: (turn) =>
    turn.results.length > 0 || turn.files.length === 0
      ? []
      : call('file_desensitization', { resources: attached(turn) }),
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
};

const FIELD = /^- (\w+) \| ([^|\n]+) \| /gm;

/** A save that is refused until it says whose the values are. Here they are always the next client's. */
const isAskedWhose = ({ text }: ToolResult) => text.includes('写“另起”');
const withoutQuestion = ({ results }: Turn) => results.filter((result) => !isAskedWhose(result));

export const fillPleading: Row = {
  words: /起诉状/,
  tool: 'element_indictment',
  next(turn) {
    const { results, question } = turn;
    const [found, prepared, saved, rendered] = withoutQuestion(turn);
    const act = (action: string, args: object = {}) => call('element_indictment', { action, ...args });
    if (!found) return act('query', { query: '起诉状' });
    const templateId = templateIn(found);
    if (!templateId || turn.files.length === 0) return [];
    if (!prepared) return act('prepare', { templateId, resources: attached(turn) });
    const material = materialIn(prepared);
    if (!material) return [];
    const fields = Array.from(prepared.text.matchAll(FIELD), ([, id, label]) => [id, label] as const);
    const values = fields.flatMap(([id, label]) => {
      const value = valueBehind(label, question) ?? valueBehind(label, material);
      return value ? [[id, value]] : [];
    });
    if (results.some(isAskedWhose)) values.push(['draft', '另起']);
    if (!saved) return act('save', { templateId, values: Object.fromEntries(values) });
    return rendered || !isReady(saved) ? [] : act('render', { templateId });
  },
  answer(turn) {
    const [, prepared, saved, rendered] = withoutQuestion(turn);
    const { files } = turn;
    const written = parseJson(rendered?.text ?? '');
    if (isRecord(written) && isFilled(written.fileName))
      return [`起诉状已写好，存为《${written.fileName}》。`];
    const answer = parseJson(saved?.text ?? '');
    if (isRecord(answer) && Array.isArray(answer.missingLabels))
      return [`还缺这些内容，请告诉我：${answer.missingLabels.join('、')}。`];
    if (rendered || saved) return ['起诉状没有写成。需要时请再告诉我。'];
    return [files.length > 0 && !prepared ? '没有找到合适的起诉状格式。' : '请附上案件材料，并允许我读取。'];
  },
};

function templateIn({ text }: ToolResult): unknown {
  const answer = parseJson(text);
  const [template] = isRecord(answer) && Array.isArray(answer.templates) ? answer.templates : [];
  return isRecord(template) ? template.template_id : undefined;
}

function isReady({ text }: ToolResult): boolean {
  const answer = parseJson(text);
  return isRecord(answer) && answer.ready === true;
}

/** What stands behind the label, as in "姓名：张三". */
function valueBehind(label: string, text: string): string | undefined {
  const [, ...rest] = text.split(`${label}：`);
  return /^[^\n，。；]+/.exec(rest.join(''))?.[0].trim();
}
