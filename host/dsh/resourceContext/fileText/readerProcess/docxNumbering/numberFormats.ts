// How Word writes the number of a list item: 3, 三, 叁, 丙, c, iii, ③.

/** Beyond this the signs for Chinese numbers would need further units, and Roman ones get long. */
const MAX_WRITTEN = 3999;
/** Letters are repeated (z, aa, bb), which no reader counts for long. */
const MAX_LETTERS = 26 * 30;

/** Undefined for a number that can't be told or written so, and for a format that isn't known here. */
export function writeListNumber(value: number, format: string): string | undefined {
  if (Number.isNaN(value)) return undefined;
  const write = FORMATS.get(format);
  // Only figures have a zero.
  return value === 0 && !format.startsWith('decimal') ? undefined : write?.(value);
}

const ROMAN = [
  [1000, 'M'],
  [900, 'CM'],
  [500, 'D'],
  [400, 'CD'],
  [100, 'C'],
  [90, 'XC'],
  [50, 'L'],
  [40, 'XL'],
  [10, 'X'],
  [9, 'IX'],
  [5, 'V'],
  [4, 'IV'],
  [1, 'I'],
] as const;

type Writer = (value: number) => string | undefined;

const chinese: Writer = (value) => withUnits('零一二三四五六七八九', '十百千')(value)?.replace(/^一十/, '十');
const digitByDigit = digits('〇一二三四五六七八九');
const fullWidth = digits('０１２３４５６７８９');
/** After the last sign of this kind plain figures follow. */
const circled: Writer = (value) =>
  value >= 1 && value <= 20 ? String.fromCodePoint(0x245f + value) : `${value}`;

const FORMATS: ReadonlyMap<string, Writer> = new Map<string, Writer>([
  ['decimal', String],
  ['decimalHalfWidth', String],
  ['decimalZero', (value) => String(value).padStart(2, '0')],
  ['decimalFullWidth', fullWidth],
  ['decimalFullWidth2', fullWidth],
  ['decimalEnclosedCircle', circled],
  ['decimalEnclosedCircleChinese', circled],
  ['lowerLetter', letters],
  ['upperLetter', (value) => letters(value)?.toUpperCase()],
  ['lowerRoman', (value) => roman(value)?.toLowerCase()],
  ['upperRoman', roman],
  ['chineseCounting', chinese],
  ['chineseCountingThousand', chinese],
  ['taiwaneseCounting', chinese],
  ['taiwaneseCountingThousand', chinese],
  ['japaneseCounting', chinese],
  ['chineseLegalSimplified', withUnits('零壹贰叁肆伍陆柒捌玖', '拾佰仟')],
  ['ideographLegalTraditional', withUnits('零壹貳參肆伍陸柒捌玖', '拾佰仟')],
  ['ideographDigital', digitByDigit],
  ['japaneseDigitalTenThousand', digitByDigit],
  ['ideographTraditional', (value) => '甲乙丙丁戊己庚辛壬癸'[value - 1]],
  ['ideographZodiac', (value) => '子丑寅卯辰巳午未申酉戌亥'[value - 1]],
]);

function digits(signs: string): Writer {
  return (value) => String(value).replace(/\d/g, (digit) => signs.charAt(Number(digit)));
}

/** 一千零一: each digit has its unit, and a gap of any length one zero. */
function withUnits(signs: string, units: string): Writer {
  return (value) => {
    if (value > MAX_WRITTEN) return undefined;
    const places = [...String(value)].map(Number);
    const written = places.map((digit, index) => {
      const unit = digit === 0 ? '' : units.charAt(places.length - index - 2);
      return signs.charAt(digit) + unit;
    });
    return written.join('').replace(/零+/g, '零').replace(/零$/, '');
  };
}

function letters(value: number): string | undefined {
  if (value > MAX_LETTERS) return undefined;
  return String.fromCharCode(97 + ((value - 1) % 26)).repeat(Math.ceil(value / 26));
}

function roman(value: number): string | undefined {
  if (value > MAX_WRITTEN) return undefined;
  let rest = value;
  let written = '';
  for (const [worth, signs] of ROMAN) for (; rest >= worth; rest -= worth) written += signs;
  return written;
}
