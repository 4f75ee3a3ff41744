// The letters and pleadings that the scripted model drafts: plain frames, filled with what the question says in so many
// words, and blanks for all else. It understands nothing, so the facts are the user's own words, marked to be rewritten.
import { saidIn, type Turn } from './row.ts';

export interface Letter {
  readonly name: string;
  /** Markdown. */
  readonly content: string;
}

interface Frame {
  /** The words before the names of who has it written, and of whom it is against. */
  readonly own: string;
  readonly other: string;
  readonly paragraphs: (own: string, other: string, facts: string) => readonly string[];
}

const BLANK = '＿＿＿＿';
const DATE = `${BLANK}年＿＿月＿＿日`;
const COURT = `此致\n\n${BLANK}人民法院`;
const CLIENT = '委托人|客户|我方';
/** Either party to a lawsuit may have a letter written: 原告 and 被告 tell nothing here. */
const SIDES_OF_LETTER = { own: `债权人|${CLIENT}`, other: '债务人|对方' };

const FRAMES: Readonly<Record<string, Frame>> = {
  律师函: {
    ...SIDES_OF_LETTER,
    paragraphs: (own, other, facts) => [
      `致：${other}`,
      `${BLANK}律师事务所受${own}委托，就以下事项致函：`,
      facts,
      `请于收到本函后＿＿日内${BLANK}。逾期未办理的，委托人将依法主张权利。`,
      `${BLANK}律师事务所`,
    ],
  },
  催款函: {
    ...SIDES_OF_LETTER,
    paragraphs: (own, other, facts) => [
      `致：${other}`,
      facts,
      `| 应付日期 | 应付金额 | 已付金额 |\n| --- | --- | --- |\n| ${BLANK} | ${BLANK} | ${BLANK} |`,
      '请于收到本函后＿＿日内**付清欠款**。逾期未付的，我方将依法主张权利。',
      `发函人：${own}`,
    ],
  },
  起诉状: {
    own: `原告|${CLIENT}`,
    other: '被告|对方',
    paragraphs: (own, other, facts) => [
      `原告：${own}`,
      `被告：${other}`,
      `诉讼请求：${BLANK}`,
      `事实与理由：\n\n${facts}`,
      COURT,
      `具状人：${own}`,
    ],
  },
  答辩状: {
    own: `被告|答辩人|${CLIENT}`,
    other: '原告|被答辩人|对方',
    paragraphs: (own, other, facts) => [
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
/** But not 催款函的回函, or its 书面答复, which answer one. */
const kindIn = (kinds: string) => `(?:${kinds})(?!的[^，。；：\\n]{0,3}(?:[函状]|[答回]复)|[答回复]{1,2}函)`;
const KIND = new RegExp(kindIn(ALL_KINDS));
export const LETTER_KINDS = ALL_KINDS.replaceAll('|', '、');

/** Finds where one of these is asked for, and not where it is only spoken of. */
export const wordsAskingFor = (kinds = ALL_KINDS): RegExp =>
  new RegExp(
    `(?<!别|不|不[要用必])(?:起草|草拟|写|[拟发来]一[份封])(?![了过的得成])[^，。；：\\n]{0,30}?${kindIn(kinds)}|` +
      `(?<=^|[，。：我])给[^，。；：\\n]{2,12}发${kindIn(kinds)}|(?<=^|：)(?:${kinds})(?=$|[，。：\\n])`,
  );
const ASKED_FOR = wordsAskingFor();

/** Whoever wants a 律师函 written doesn't mean the file 律师函.docx by that. */
export const withoutLetterAskedFor = (task: string): string => task.replace(ASKED_FOR, ' ');

/** The one that the question asks for, or else the one last spoken of. */
export function letterFor({ task, question, files, earlier = [] }: Turn): Letter | null {
  const [name] = [ASKED_FOR.exec(task)?.[0] ?? task, ...earlier].flatMap((text) => KIND.exec(text) ?? []);
  if (!name) return null;
  const { own, other, paragraphs } = FRAMES[name];
  const said = saidIn(question);
  const names = files.map((file) => `《${file.name}》`).join('、');
  const facts = `【您的原话，请改写】${said}${names && `\n\n依据${names}。`}`;
  const told = paragraphs(partyBehind(own, said), partyBehind(other, said), facts);
  return { name, content: `${[`# ${name}`, ...told, DATE].join('\n\n')}\n` };
}

const SURNAMES =
  '王李张刘陈杨黄赵吴周徐孙马朱胡郭何林罗郑梁谢宋唐许韩邓冯曹彭肖田董潘袁蔡蒋杜叶程魏苏吕丁卢姚沈钟姜崔谭陆范汪廖贾夏邹熊孟秦邱侯江尹薛';
/** 对方何时还 names nobody, nor does 原告离开公司. */
const PERSON = `(?!陈述|何时|马上|陆续|许诺|周[一二三四五六日末])[${SURNAMES}]\\p{Script=Han}{1,2}`;
const COMPANY = '[^\\s，。；：、欠诉给向和与要的在从到于入我是了离不未]{2,20}(?:公司|银行)';
const PARTY = `(?:${PERSON}|${COMPANY})`;

/** Only where a clause is nothing but the label and the name, and names one party: 委托人张三，对方李四. */
function partyBehind(labels: string, said: string): string {
  const clause = `(?<=^|[\\s，。；：,;:])(?:${labels})[是为：]?(${PARTY}(?:、${PARTY})*)(?=$|[\\s，。；,;])`;
  const names = new Set(Array.from(said.matchAll(new RegExp(clause, 'gu')), ([, name]) => name));
  return names.size === 1 ? [...names][0] : BLANK;
}
