// Templates for the letters and pleadings that the scripted model drafts. It fills in a name only if the question
// states it clearly, and otherwise leaves a blank. The facts are the user's own words, with a note that he should
// rewrite them.
import { ownWordsIn, type Turn } from './taskRow.ts';

export interface Letter {
  readonly name: string;
  /** Markdown. */
  readonly content: string;
}

interface LetterTemplate {
  /** The words before the client's name in a question, separated by `|`. */
  readonly clientLabels: string;
  readonly opponentLabels: string;
  readonly paragraphs: (client: string, opponent: string, facts: string) => readonly string[];
}

const BLANK = '＿＿＿＿';
const DATE_LINE = `${BLANK}年＿＿月＿＿日`;
const COURT_LINES = `此致\n\n${BLANK}人民法院`;
const CLIENT_LABELS = '委托人|客户|我方';
/** The labels for letters. They don't include 原告 and 被告, because either party to a lawsuit may send a letter. */
const LETTER_PARTY_LABELS = { clientLabels: `债权人|${CLIENT_LABELS}`, opponentLabels: '债务人|对方' };

const LETTER_TEMPLATES: Readonly<Record<string, LetterTemplate>> = {
  律师函: {
    ...LETTER_PARTY_LABELS,
    paragraphs: (client, opponent, facts) => [
      `致：${opponent}`,
      `${BLANK}律师事务所受${client}委托，就以下事项致函：`,
      facts,
      `请于收到本函后＿＿日内${BLANK}。逾期未办理的，委托人将依法主张权利。`,
      `${BLANK}律师事务所`,
    ],
  },
  催款函: {
    ...LETTER_PARTY_LABELS,
    paragraphs: (client, opponent, facts) => [
      `致：${opponent}`,
      facts,
      `| 应付日期 | 应付金额 | 已付金额 |\n| --- | --- | --- |\n| ${BLANK} | ${BLANK} | ${BLANK} |`,
      '请于收到本函后＿＿日内**付清欠款**。逾期未付的，我方将依法主张权利。',
      `发函人：${client}`,
    ],
  },
  起诉状: {
    clientLabels: `原告|${CLIENT_LABELS}`,
    opponentLabels: '被告|对方',
    paragraphs: (client, opponent, facts) => [
      `原告：${client}`,
      `被告：${opponent}`,
      `诉讼请求：${BLANK}`,
      `事实与理由：\n\n${facts}`,
      COURT_LINES,
      `具状人：${client}`,
    ],
  },
  答辩状: {
    clientLabels: `被告|答辩人|${CLIENT_LABELS}`,
    opponentLabels: '原告|被答辩人|对方',
    paragraphs: (client, opponent, facts) => [
      `答辩人：${client}`,
      `被答辩人：${opponent}`,
      `就${BLANK}一案，答辩如下：\n\n${facts}`,
      `综上，请求法院${BLANK}。`,
      COURT_LINES,
      `答辩人：${client}`,
    ],
  },
};

const ALL_KINDS_PATTERN = Object.keys(LETTER_TEMPLATES).join('|');
/** Matches these kinds of letters, but not a reply to a letter, such as 催款函的回函 or 催款函的书面答复. */
const kindPattern = (kinds: string) =>
  `(?:${kinds})(?!的[^，。；：\\n]{0,3}(?:[函状]|[答回]复)|[答回复]{1,2}函)`;
const ANY_KIND = new RegExp(kindPattern(ALL_KINDS_PATTERN));
export const LETTER_KINDS_TEXT = ALL_KINDS_PATTERN.replaceAll('|', '、');

/** Matches a request to write one of these kinds of letters, but not 对方写的律师函, which only mentions a letter. */
export const letterRequestPattern = (kinds = ALL_KINDS_PATTERN): RegExp =>
  new RegExp(
    `(?<!别|不|不[要用必])(?:起草|草拟|写|[拟发来]一[份封])(?![了过的得成])[^，。；：\\n]{0,30}?${kindPattern(kinds)}|` +
      `(?<=^|[，。：我])给[^，。；：\\n]{2,12}发${kindPattern(kinds)}|(?<=^|：)(?:${kinds})(?=$|[，。：\\n])`,
  );
const LETTER_REQUEST = letterRequestPattern();

/** Removes the request for a letter. Otherwise 写一份律师函 would look as if the user meant the file 律师函.docx. */
export const withoutLetterRequest = (task: string): string => task.replace(LETTER_REQUEST, ' ');

/**
 * Drafts the letter that the question names. If it names no letter, drafts the kind that the user mentioned last. Null
 * if he has never mentioned a letter.
 */
export function letterFor({ task, question, files, earlierQuestions = [] }: Turn): Letter | null {
  const [name] = [LETTER_REQUEST.exec(task)?.[0] ?? task, ...earlierQuestions].flatMap(
    (text) => ANY_KIND.exec(text) ?? [],
  );
  if (!name) return null;
  const { clientLabels, opponentLabels, paragraphs } = LETTER_TEMPLATES[name];
  const ownWords = ownWordsIn(question);
  const names = files.map((file) => `《${file.name}》`).join('、');
  const facts = `【您的原话，请改写】${ownWords}${names && `\n\n依据${names}。`}`;
  const letterParagraphs = paragraphs(
    partyAfterLabel(clientLabels, ownWords),
    partyAfterLabel(opponentLabels, ownWords),
    facts,
  );
  return { name, content: `${[`# ${name}`, ...letterParagraphs, DATE_LINE].join('\n\n')}\n` };
}

const SURNAMES =
  '王李张刘陈杨黄赵吴周徐孙马朱胡郭何林罗郑梁谢宋唐许韩邓冯曹彭肖田董潘袁蔡蒋杜叶程魏苏吕丁卢姚沈钟姜崔谭陆范汪廖贾夏邹熊孟秦邱侯江尹薛';
/** A surname and one or two more characters. 何时 and the other words at the start only look like names. */
const PERSON = `(?!陈述|何时|马上|陆续|许诺|周[一二三四五六日末])[${SURNAMES}]\\p{Script=Han}{1,2}`;
/** The name of a company or bank. Excludes characters such as 离, so that 原告离开公司 doesn't seem to contain a name. */
const COMPANY = '[^\\s，。；：、欠诉给向和与要的在从到于入我是了离不未]{2,20}(?:公司|银行)';
const PARTY = `(?:${PERSON}|${COMPANY})`;

/**
 * Returns the name after a label, as in 委托人张三，对方李四. The clause must contain nothing else. Returns `BLANK` if there is
 * no such clause, or if several clauses have different names.
 */
function partyAfterLabel(labels: string, ownWords: string): string {
  const clausePattern = `(?<=^|[\\s，。；：,;:])(?:${labels})[是为：]?(${PARTY}(?:、${PARTY})*)(?=$|[\\s，。；,;])`;
  const names = new Set(Array.from(ownWords.matchAll(new RegExp(clausePattern, 'gu')), ([, name]) => name));
  return names.size === 1 ? [...names][0] : BLANK;
}
