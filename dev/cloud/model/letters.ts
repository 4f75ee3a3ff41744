// The letters and pleadings that the scripted model drafts: plain frames with the parties and the facts that the question
// tells, and blanks for all else.
import { withoutTrailing } from '../../../src/services/dsh/text.ts';
import { saidIn, type Turn } from './row.ts';

export interface Letter {
  readonly name: string;
  /** Markdown. */
  readonly content: string;
}

interface Told {
  /** Who has it written, and whom it is against. */
  readonly own: string;
  readonly other: string;
  readonly facts: string;
}

interface Frame {
  /** The words before the names of these two. */
  readonly own: string;
  readonly other: string;
  readonly paragraphs: (told: Told) => readonly string[];
}

const BLANK = '＿＿＿＿';
const DATE = `${BLANK}年＿＿月＿＿日`;
const COURT = `此致\n\n${BLANK}人民法院`;
const SIDES_OF_LETTER = { own: '原告|债权人|委托人', other: '被告|债务人|欠款人|对方|针对|给|向|致' };

const FRAMES: Readonly<Record<string, Frame>> = {
  律师函: {
    ...SIDES_OF_LETTER,
    paragraphs: ({ own, other, facts }) => [
      `致：${other}`,
      `${BLANK}律师事务所受${own}委托，就以下事项致函：`,
      facts,
      `请于收到本函后＿＿日内${BLANK}。逾期未办理的，委托人将依法主张权利。`,
      `${BLANK}律师事务所`,
    ],
  },
  催款函: {
    ...SIDES_OF_LETTER,
    paragraphs: ({ own, other, facts }) => [
      `致：${other}`,
      facts,
      `| 应付日期 | 应付金额 | 已付金额 |\n| --- | --- | --- |\n| ${BLANK} | ${BLANK} | ${BLANK} |`,
      '请于收到本函后＿＿日内**付清欠款**。逾期未付的，我方将依法主张权利。',
      `发函人：${own}`,
    ],
  },
  起诉状: {
    own: '原告',
    other: '被告|起诉',
    paragraphs: ({ own, other, facts }) => [
      `原告：${own}`,
      `被告：${other}`,
      `诉讼请求：${BLANK}`,
      `事实与理由：\n\n${facts}`,
      COURT,
      `具状人：${own}`,
    ],
  },
  答辩状: {
    own: '被告|(?<!被)答辩人',
    other: '原告|被答辩人',
    paragraphs: ({ own, other, facts }) => [
      `答辩人：${own}`,
      `被答辩人：${other}`,
      `就${BLANK}一案，答辩如下：\n\n${facts}`,
      `综上，请求法院${BLANK}。`,
      COURT,
      `答辩人：${own}`,
    ],
  },
};

const ALL_KINDS = Object.keys(FRAMES).join('|');
export const LETTER_KINDS = ALL_KINDS.replaceAll('|', '、');

/** Finds where one of these is asked for, and not where it is only spoken of. */
export function wordsAskingFor(kinds = ALL_KINDS): RegExp {
  const upToKind = `[^，。；：\\n]{0,20}?(?:${kinds})`;
  return new RegExp(
    [
      `(?:起草|草拟|拟|写)(?![了过])${upToKind}`,
      `[发要来出做]一?[份封个]${upToKind}`,
      `(?<=^|[，。：])(?:${kinds})(?=$|[，。：\\n])`,
      `(?:${kinds})怎么写`,
    ].join('|'),
  );
}

/** The one that the question asks for, or else the one last spoken of. The facts are those of the question and its files alone. */
export function letterFor({ task, question, earlier = [] }: Turn, material = ''): Letter | null {
  const kind = new RegExp(ALL_KINDS);
  const [name] = [wordsAskingFor().exec(task)?.[0] ?? task, ...earlier].flatMap(
    (text) => kind.exec(text) ?? [],
  );
  if (!name) return null;
  const frame = FRAMES[name]!;
  const said = saidIn(question);
  const own = partyBehind(frame.own, `${said}\n${material}`);
  const other = partyBehind(frame.other, `${said}\n${material}`);
  const told = {
    own: own?.name ?? BLANK,
    other: other?.name ?? BLANK,
    facts: [factsIn(said, [own?.words, other?.words]), material].filter(Boolean).join('\n\n') || BLANK,
  };
  return { name, content: `${[`# ${name}`, ...frame.paragraphs(told), DATE].join('\n\n')}\n` };
}

const SURNAMES =
  '王李张刘陈杨黄赵吴周徐孙马朱胡郭何林罗郑梁谢宋唐许韩邓冯曹彭曾肖田董潘袁蔡蒋杜叶程魏苏吕丁卢姚沈钟姜崔谭陆范汪廖贾夏邹熊孟秦邱侯江尹薛';
/** Behind other letters it may be no name: 被告何时付款. */
const PERSON = `[${SURNAMES}]\\p{Script=Han}{1,2}(?=$|[\\s，。；、（\\d]|起?诉|[与和及就因于以发写寄出拟]|拖?欠)`;
const COMPANY =
  '[^\\s，。；、：欠诉告给向把和与要的]{2,20}?(?:公司|集团|银行|厂|店|中心|医院|学校)+(?![法章股员的])';
const PARTY = `(?:${COMPANY}|${PERSON})`;

function partyBehind(labels: string, said: string) {
  const [words, name] =
    new RegExp(`(?:${labels})(?:是|为|：)?(${PARTY}(?:、${PARTY})*)`, 'u').exec(said) ?? [];
  return name ? { words, name } : undefined;
}

/** With what it rests on: 根据案情说明写一份律师函. */
const REST_ON = '(?:(?:根据|依据|按照|结合)[^，。；：\\n]{0,20}?)?';
const REQUEST = new RegExp(`${REST_ON}(?:${wordsAskingFor().source})`);
const REQUEST_EDGES = new RegExp(
  `^${REST_ON}(?:起草|草拟|拟|写|[发要来出做])(?:一?[份封个])?|的?(?:${ALL_KINDS})(?:怎么写)?$`,
  'g',
);
const COURTESY = /^(?:请|麻烦|帮我|帮忙|给我|我要|我想)+/;
const SIGNS = '，。；：？！ \n';

/** What is left of the question without the request itself and the clauses that only name a party. */
function factsIn(said: string, parties: readonly (string | undefined)[]): string {
  const facts = said
    .replace(REQUEST, (request) => request.replace(REQUEST_EDGES, ''))
    .split(/(?<=[，。；：\n])/)
    .filter((clause) => {
      const words = withoutTrailing(clause, SIGNS).replace(COURTESY, '');
      return clause === '\n' || (words !== '' && !parties.includes(words));
    })
    .join('');
  const told = withoutTrailing(facts.replace(/^[，。；：？！\s]+/, ''), SIGNS);
  return told && `${told}。`;
}
