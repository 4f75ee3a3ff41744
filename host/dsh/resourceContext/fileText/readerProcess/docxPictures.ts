// Puts a note in the place of each picture whose content the reader would miss, such as a price list or a screenshot of
// a chat. Logos, signatures, seals and lines get no note.
import { buildTextElement } from './docxElements.ts';

export const PICTURE_PLACEHOLDER = '［图片，内容未读取］';

const UNITS_PER_CM = 360_000;
/** A picture is readable text or a photo only if it is at least this large on the page. */
const MIN_SIDE_CM = 2.5;
const MIN_AREA_CM2 = 30;

/** Decides by the size on the page, in the units of Office drawings (`cx`, `cy`). */
export function isContentPicture(width: number, height: number): boolean {
  const [widthCm, heightCm] = [width / UNITS_PER_CM, height / UNITS_PER_CM];
  return Math.min(widthCm, heightCm) >= MIN_SIDE_CM && widthCm * heightCm >= MIN_AREA_CM2;
}

/** Matches an innermost drawing, picture in the format of older programs, or embedded object. */
const DRAWINGS = /<w:(drawing|pict|object)(?=[\s>])(?:(?!<w:(?:drawing|pict|object)[\s>]).)*?<\/w:\1>/gs;
/** Pictures, charts and diagrams. Other drawings, such as frames and arrows, have no content of their own. */
const CONTENT_TAG = /<(?:a:blip|c:chart|dgm:relIds|v:imagedata)\s/;

/** Returns the document's XML with a note after each of these pictures. */
export const insertPicturePlaceholders = (document: string): string =>
  document.replace(DRAWINGS, (drawing) => {
    const isFormula = drawing.includes('ProgID="Equation.');
    const hasContent = CONTENT_TAG.test(drawing) && !isFormula && isContentPicture(...sizeOf(drawing));
    return hasContent ? drawing + buildTextElement(PICTURE_PLACEHOLDER) : drawing;
  });

/** Returns width and height. Both are 0 if the size is missing. */
function sizeOf(drawing: string): [width: number, height: number] {
  const [extent = ''] = /<wp:extent\s[^<>]*/.exec(drawing) ?? [];
  const [style = ''] = /\sstyle="[^"]*/.exec(drawing) ?? [];
  const readSize = (attribute: RegExp, property: RegExp) => {
    const [, length = 0, unit = ''] = property.exec(style) ?? [];
    return Number(attribute.exec(extent)?.[1] ?? Number(length) * (UNITS_BY_NAME[unit] ?? 0));
  };
  return [
    readSize(/\scx="(\d+)"/, /[";]\s*width:([\d.]+)([a-z]+)/),
    readSize(/\scy="(\d+)"/, /[";]\s*height:([\d.]+)([a-z]+)/),
  ];
}

const UNITS_BY_NAME: Readonly<Record<string, number>> = {
  pt: 12_700,
  in: 914_400,
  cm: UNITS_PER_CM,
  mm: UNITS_PER_CM / 10,
  px: 9525,
};
