// Writes the number of a list item as Word does: 3, 三, 叁, 丙, c, iii, ③.

/** Returns undefined if the number is NaN or can't be written in this format, or if the format isn't supported. */
export function writeListNumber(value: number, format: string): string | undefined {
  if (Number.isNaN(value)) return undefined;
  const write = WRITER_BY_FORMAT.get(format);
  // 0 is written only in the decimal formats.
  return value === 0 && !format.startsWith('decimal') ? undefined : write?.(value);
}

type NumberWriter = (value: number) => string | undefined;

const writeChinese: NumberWriter = (value) =>
  createUnitWriter('零一二三四五六七八九', '十百千')(value)?.replace(/^一十/, '十');
/** Some formats write numbers from 100 on in a different way, which isn't supported. */
const writeChineseBelowHundred: NumberWriter = (value) => (value < 100 ? writeChinese(value) : undefined);
/** Numbers get a circle only up to ⑳. Larger numbers are written as plain digits. */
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

/** Writes each digit with its unit. Several zeros in a row become one 零, as in 一千零一. */
function createUnitWriter(digitCharacters: string, units: string): NumberWriter {
  return (value) => {
    if (value > 9999) return undefined;
    const digitValues = [...String(value)].map(Number);
    const writtenDigits = digitValues.map((digit, index) => {
      const unit = digit === 0 ? '' : units.charAt(digitValues.length - index - 2);
      return digitCharacters.charAt(digit) + unit;
    });
    return writtenDigits.join('').replace(/零+/g, '零').replace(/零$/, '');
  };
}

/** Writes 26 as z, 27 as aa and 28 as bb. Returns undefined after zz: hardly any list is longer. */
function writeLetters(value: number): string | undefined {
  if (value > 52) return undefined;
  return String.fromCharCode(97 + ((value - 1) % 26)).repeat(value > 26 ? 2 : 1);
}

/** Returns undefined from 40 on, where more letters would be needed: hardly any list is that long. */
function writeRoman(value: number): string | undefined {
  if (value >= 40) return undefined;
  const ones = ['', 'I', 'II', 'III', 'IV', 'V', 'VI', 'VII', 'VIII', 'IX'];
  return 'X'.repeat(Math.floor(value / 10)) + ones[value % 10];
}
