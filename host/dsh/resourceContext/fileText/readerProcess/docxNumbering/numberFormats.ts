// How Word writes the number of a list item: 3, 三, 叁, 丙, c, iii, ③.

/** Undefined for a number that can't be told or written so, and for a format that isn't known here. */
export function writeListNumber(value: number, format: string): string | undefined {
  if (Number.isNaN(value)) return undefined;
  const write = WRITER_BY_FORMAT.get(format);
  // Only figures have a zero.
  return value === 0 && !format.startsWith('decimal') ? undefined : write?.(value);
}

type NumberWriter = (value: number) => string | undefined;

const writeChinese: NumberWriter = (value) =>
  createUnitWriter('零一二三四五六七八九', '十百千')(value)?.replace(/^一十/, '十');
/** The formats for small numbers write a hundred in ways of their own. */
const writeChineseBelowHundred: NumberWriter = (value) => (value < 100 ? writeChinese(value) : undefined);
/** After the last sign of this kind plain figures follow. */
const writeCircled: NumberWriter = (value) =>
  value >= 1 && value <= 20 ? String.fromCodePoint(0x245f + value) : `${value}`;

const WRITER_BY_FORMAT: ReadonlyMap<string, NumberWriter> = new Map<string, NumberWriter>([
  ['decimal', String],
  ['decimalZero', (value) => String(value).padStart(2, '0')],
  ['decimalFullWidth', createDigitWriter('０１２３４５６７８９')],
  ['decimalEnclosedCircle', writeCircled],
  ['decimalEnclosedCircleChinese', writeCircled],
  ['lowerLetter', writeLetters],
  ['upperLetter', (value) => writeLetters(value)?.toUpperCase()],
  ['lowerRoman', (value) => writeRoman(value)?.toLowerCase()],
  ['upperRoman', writeRoman],
  ['chineseCounting', writeChineseBelowHundred],
  ['chineseCountingThousand', writeChinese],
  ['taiwaneseCounting', writeChineseBelowHundred],
  ['taiwaneseCountingThousand', writeChinese],
  ['japaneseCounting', writeChineseBelowHundred],
  ['chineseLegalSimplified', createUnitWriter('零壹贰叁肆伍陆柒捌玖', '拾佰仟')],
  ['ideographLegalTraditional', createUnitWriter('零壹貳參肆伍陸柒捌玖', '拾佰仟')],
  ['ideographDigital', createDigitWriter('〇一二三四五六七八九')],
  ['ideographTraditional', (value) => '甲乙丙丁戊己庚辛壬癸'[value - 1]],
]);

function createDigitWriter(digitCharacters: string): NumberWriter {
  return (value) => String(value).replace(/\d/g, (digit) => digitCharacters.charAt(Number(digit)));
}

/** 一千零一: each digit has its unit, and a gap of any length one zero. */
function createUnitWriter(digitCharacters: string, units: string): NumberWriter {
  return (value) => {
    if (value > 9999) return undefined;
    const digitValues = [...String(value)].map(Number);
    const written = digitValues.map((digit, index) => {
      const unit = digit === 0 ? '' : units.charAt(digitValues.length - index - 2);
      return digitCharacters.charAt(digit) + unit;
    });
    return written.join('').replace(/零+/g, '零').replace(/零$/, '');
  };
}

/** z, aa, bb: no list goes on for long after that. */
function writeLetters(value: number): string | undefined {
  if (value > 52) return undefined;
  return String.fromCharCode(97 + ((value - 1) % 26)).repeat(value > 26 ? 2 : 1);
}

/** Without the signs for fifty and more, which no list needs. */
function writeRoman(value: number): string | undefined {
  if (value >= 40) return undefined;
  const ones = ['', 'I', 'II', 'III', 'IV', 'V', 'VI', 'VII', 'VIII', 'IX'];
  return 'X'.repeat(Math.floor(value / 10)) + ones[value % 10];
}
