// Browsers print "人民" with the signs of the radicals, which look the same and are other characters: no search, quotation
// or law title would match them. Whoever takes text out of a PDF file passes it through here.

/** Those without a character of the same meaning in Unicode's own tables. */
const CHARACTER_BY_RADICAL: ReadonlyMap<string, string> = new Map(
  [...'⼾⺒⺓⺟⺠⻁⻄⻅⻆⻉⻋⻓⻔⻘⻙⻚⻛⻜⻝⻢⻣⻤⻥⻦⻧⻨⻩⻬⻮⻰⻳'].map((radical, index) => [
    radical,
    '户巳幺母民虎西见角贝车长门青韦页风飞食马骨鬼鱼鸟卤麦黄齐齿龙龟'[index],
  ]),
);
const RADICAL_PATTERN = new RegExp(`[\\u2f00-\\u2fd5${[...CHARACTER_BY_RADICAL.keys()].join('')}]`, 'g');

export const replaceRadicals = (text: string): string =>
  text.replace(RADICAL_PATTERN, (radical) => CHARACTER_BY_RADICAL.get(radical) ?? radical.normalize('NFKC'));
