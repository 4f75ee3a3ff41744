// The letters and pleadings that the scripted model drafts: plain frames with the parties and the facts that the question
// tells, and blanks for all else.
import { withoutTrailing } from '../../../src/services/dsh/text.ts';
import { isContract } from './meantFiles.ts';
import { type NamedFile, saidIn, type Turn } from './row.ts';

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
const CLIENT = '委托人|客户|我方';
const SIDES_OF_LETTER = {
  own: `原告|债权人|${CLIENT}`,
  // 付给 and 向…借款 tell nothing of who gets the letter.
  other: '被告|债务人|欠款[人方]|对方|致|(?<=函)给|[给向](?=[^，。；：\\n]{2,24}?(?:发|写|寄|出|起草|拟))',
};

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
    own: `原告|${CLIENT}`,
    other: '被告|起诉|对方',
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
    own: `被告|(?<!被)答辩人|${CLIENT}`,
    other: '原告|被答辩人|对方',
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
  const upToKind = `[^，。；：\\n]{0,30}?(?:${kinds})`;
  const end = '(?=$|[，。：\\n])';
  return new RegExp(
    [
      `(?<!不|别|不[要想用必])(?:起草|草拟|拟|写)(?![了过])${upToKind}`,
      `[发要来出做]一?[份封个]${upToKind}`,
      `(?<!对方)[给向][^，。；：\\n]{2,24}?发(?:${kinds})${end}`,
      `(?<=^|[，。：])(?:民事)?(?:${kinds})${end}`,
      `(?:${kinds})怎么写`,
    ].join('|'),
  );
}

/** What files tell. A contract is only named. */
function factsOfFiles(material: string, files: readonly NamedFile[]): string {
  // Several are told apart by a line with the name before each.
  const parts = [files[0]?.name ?? '', ...material.split(/^【材料\d+：(.*)】$/m)];
  return parts
    .map((text, index) => {
      if (index % 2 === 0 || text.trim() === '') return '';
      const name = parts[index - 1];
      return isContract(name) ? `依据《${name}》。` : text.replace(/^\[段\d+\] /gm, '').trim();
    })
    .filter(Boolean)
    .join('\n\n');
}

/** The one that the question asks for, or else the one last spoken of. The facts are those of the question and its files alone. */
export function letterFor({ task, question, files, earlier = [] }: Turn, material = ''): Letter | null {
  const kind = new RegExp(ALL_KINDS);
  const [name] = [wordsAskingFor().exec(task)?.[0] ?? task, ...earlier].flatMap(
    (text) => kind.exec(text) ?? [],
  );
  if (!name) return null;
  const frame = FRAMES[name]!;
  const said = saidIn(question);
  const read = factsOfFiles(material, files);
  const own = partyBehind(frame.own, `${said}\n${read}`);
  const other = partyBehind(frame.other, `${said}\n${read}`);
  const told = {
    own: own?.name ?? BLANK,
    other: other?.name ?? BLANK,
    facts: [factsIn(said, [own?.words, other?.words]), read].filter(Boolean).join('\n\n') || BLANK,
  };
  return { name, content: `${[`# ${name}`, ...frame.paragraphs(told), DATE].join('\n\n')}\n` };
}

const SURNAMES =
  '王李张刘陈杨黄赵吴周徐孙马朱胡郭何林罗郑梁谢宋唐许韩邓冯曹彭肖田董潘袁蔡蒋杜叶程魏苏吕丁卢姚沈钟姜崔谭陆范汪廖贾夏邹熊孟秦邱侯江尹薛';
/** Such as 原告陈述与事实不符, and 对方公司. */
const NO_NAME = '陈述|何时|马上|许诺|周[一二三四五六日末]|对方|我们|一家';
const PERSON = `[${SURNAMES}]\\p{Script=Han}{1,2}?`;
const COMPANY =
  '[^\\s\\d，。；、：欠诉告给向把和与要的在从到于入]{2,20}?(?:公司|集团|银行|分行|厂|店|中心|医院|学校)';
/** Behind other letters it may be no name: 被告通过银行转账. */
const NAME_END = '(?=$|[\\s，。；、（(\\d]|[与和诉起向欠拖系借签还未不已离发写寄出拟])';
const PARTY = `(?!${NO_NAME})(?:${COMPANY}|${PERSON})${NAME_END}`;

function partyBehind(labels: string, said: string) {
  const [words, name] =
    new RegExp(`(?:${labels})(?:是|为|：)?(${PARTY}(?:、${PARTY})*)(?!、)`, 'u').exec(said) ?? [];
  return name ? { words, name } : undefined;
}

/** The clause that asks for the letter. What stands before the request may be a fact: 对方欠款5万元请写催款函. */
const REQUEST = new RegExp(`(?<=^|[，。；：\\n])([^，。；：\\n]*?)(${wordsAskingFor().source})[，。；：]?`);
const COURTESY = /(?:请|麻烦|能不能|[你您]会?|帮[我忙]|给我|我[想要]|再|重新){1,8}$/;
/** Whoever begins like this only leads to the request. */
const RESTS_ON = /^(?:请|麻烦|帮我|我[想要])*(?:根据|依据|按照|结合|[给向用帮代替])/;
/** 写一份要求退还押金的律师函. */
const ABOUT = new RegExp(`^[^份封个]{1,3}[份封个]?(.+)的(?:${ALL_KINDS})$`);
/** 催款函写成Word is about the file, not the letter. */
const AS_WORD = new RegExp(
  `(?:(?:请|麻烦|帮我){0,3}[把将](?:${ALL_KINDS}))?[再并]?写成\\s*Word(?:一份|文[档件]|格式|的)*`,
  'gi',
);
const SIGNS = '，。；：？！吗 \n';

/** What is left of the question without the request itself and the clauses that only name a party. */
function factsIn(said: string, parties: readonly (string | undefined)[]): string {
  const facts = said
    .replace(AS_WORD, '')
    .replace(REQUEST, (_, before: string, request: string) => {
      const told = RESTS_ON.test(before) ? '' : before.replace(COURTESY, '');
      return [told, ABOUT.exec(request)?.[1]]
        .filter(Boolean)
        .map((part) => `${part}，`)
        .join('');
    })
    .split(/(?<=[，。；\n])/)
    .filter((clause) => {
      const words = withoutTrailing(clause, SIGNS);
      return clause === '\n' || !['', '谢谢', '你好', '您好', ...parties].includes(words);
    })
    .join('');
  const told = withoutTrailing(facts.trimStart(), SIGNS);
  return told && `${told}。`;
}
