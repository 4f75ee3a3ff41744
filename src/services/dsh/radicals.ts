// PDF files printed by browsers may contain radicals such as ⺠ instead of characters such as 民. Both look the same, but
// searches and quotations wouldn't match. So text from PDF files is converted here.

/** Radicals for which Unicode normalization (NFKC) isn't enough: it leaves most of these unchanged. */
const CHARACTER_BY_RADICAL: ReadonlyMap<string, string> = new Map(
  [...'⼾⺒⺓⺟⺠⻁⻄⻅⻆⻉⻋⻓⻔⻘⻙⻚⻛⻜⻝⻢⻣⻤⻥⻦⻧⻨⻩⻬⻮⻰⻳'].map((radical, index) => [
    radical,
    '户巳幺母民虎西见角贝车长门青韦页风飞食马骨鬼鱼鸟卤麦黄齐齿龙龟'[index],
  ]),
);
const RADICAL_PATTERN = new RegExp(`[\\u2f00-\\u2fd5${[...CHARACTER_BY_RADICAL.keys()].join('')}]`, 'g');

export const replaceRadicals = (text: string): string =>
  text.replace(RADICAL_PATTERN, (radical) => CHARACTER_BY_RADICAL.get(radical) ?? radical.normalize('NFKC'));
