// Adds the pictures of a Word file to its web page. The converter finds pictures in only one folder and drops their
// size. So a placeholder replaces each picture in the document's XML, and the picture replaces the placeholder in the
// HTML.
import { buildTextElement } from '../../../../host/dsh/resourceContext/fileText/readerProcess/docxElements.ts';
import { xmlAttrValue } from '../../../../host/dsh/resourceContext/fileText/readerProcess/officeXml.ts';
import { type Archive, TOO_LARGE } from './archive.ts';
import type { Part } from './parts.ts';

export interface Picture {
  readonly path: string | undefined;
  /** The width in points. Undefined if it is missing, or if the picture has the format of older programs. */
  readonly width: number | undefined;
}

/** Returns the URL with which the web page can show the picture. */
export type CreatePictureUrl = (picture: Uint8Array<ArrayBuffer>) => string | Promise<string>;

/** At most this many bytes of pictures are shown. A picture that appears twice counts twice. */
const MAX_TOTAL_BYTES = 72 * 1024 * 1024;
const UNSHOWN_PICTURE = '［这张图片在这里显示不了］';
const UNSHOWN_CHART = '［这张图表在这里显示不了］';

/** A private-use character, which ordinary texts don't contain. */
const PLACEHOLDER_CHARACTER = '\u{10fffd}';
const PLACEHOLDERS = new RegExp(`${PLACEHOLDER_CHARACTER}(\\d+)${PLACEHOLDER_CHARACTER}`, 'gu');

const DRAWINGS = /<w:drawing(?=[\s>])(?:(?!<w:drawing[\s>]).)*?<\/w:drawing>/gs;
const DRAWN_PICTURES = /<a:blip(?=\s)[^<>]*/g;
/** Pictures in the format of older programs. */
const OLD_PICTURES = /<v:imagedata(?=\s)([^<>]*?)(?:\/>|>\s*<\/v:imagedata>)/g;
const EMBEDDED_OBJECTS = /<w:object(?=[\s>])(?:(?!<w:object[\s>]).)*?<\/w:object>/gs;
const UNITS_PER_POINT = 12_700;
/** Picture formats that browsers can show. */
const SHOWN_FORMATS = /\.(?:png|jpe?g|jfif|gif|bmp|webp)$/;

/** Returns the part's XML with placeholders for the pictures, and adds the pictures to `pictures`. */
export function insertPicturePlaceholders(part: Part, pictures: Picture[]): string {
  const createPlaceholder = (id: string | undefined, width?: number) => {
    pictures.push({ path: part.pathById(id), width });
    return buildTextElement(`${PLACEHOLDER_CHARACTER}${pictures.length - 1}${PLACEHOLDER_CHARACTER}`);
  };
  return (
    part.xml
      .replace(DRAWINGS, (drawing) => {
        // A drawing with a text box stays as it is: the text matters more than a picture behind it.
        if (drawing.includes('<w:txbxContent')) return drawing;
        if (/<(?:c:chart|dgm:relIds)\s/.test(drawing)) return buildTextElement(UNSHOWN_CHART);
        const pictureTags = drawing.match(DRAWN_PICTURES) ?? [];
        const width =
          Number(/<wp:extent\s[^<>]*?\bcx="(\d+)"/.exec(drawing)?.[1]) / UNITS_PER_POINT || undefined;
        return pictureTags.length === 0
          ? drawing
          : pictureTags.map((tag) => createPlaceholder(xmlAttrValue(tag, 'r:embed'), width)).join('');
      })
      // Removes the picture of a formula, because the text "［公式］" will replace the formula.
      .replace(EMBEDDED_OBJECTS, (object) =>
        object.includes('ProgID="Equation.') ? object.replace(OLD_PICTURES, '') : object,
      )
      .replace(OLD_PICTURES, (_, tag: string) => createPlaceholder(xmlAttrValue(tag, 'r:id')))
  );
}

export async function insertPictures(
  html: string,
  pictures: readonly Picture[],
  archive: Archive,
  createPictureUrl: CreatePictureUrl,
): Promise<string> {
  const picturesByPath = new Map<string, { readonly size: number; readonly address: string }>();
  let bytesLeft = MAX_TOTAL_BYTES;
  const readPicture = async (path: string) => {
    const bytes = await readIfSmall(archive, path, bytesLeft);
    return { size: bytes.length, address: bytes.length > 0 ? await createPictureUrl(bytes) : '' };
  };
  const findPictureUrl = async (path = ''): Promise<string> => {
    if (!SHOWN_FORMATS.test(path)) return '';
    // Reads each picture only once: a logo may appear on every page.
    const picture = picturesByPath.get(path) ?? (await readPicture(path));
    picturesByPath.set(path, picture);
    if (picture.size > bytesLeft) return '';
    bytesLeft -= picture.size;
    return picture.address;
  };
  const pictureTexts: string[] = [];
  for (const { path, width } of pictures) {
    const address = await findPictureUrl(path);
    const size = width ? ` style="width: ${width}pt"` : '';
    pictureTexts.push(address ? `<img src="${address}" alt="图片"${size}>` : UNSHOWN_PICTURE);
  }
  return html.replace(
    PLACEHOLDERS,
    (placeholder, index: string) => pictureTexts[Number(index)] ?? placeholder,
  );
}

/** Returns an empty array if the picture is missing or larger than `maxBytes`. */
async function readIfSmall(
  archive: Archive,
  path: string,
  maxBytes: number,
): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = await archive.read(path, maxBytes).catch((error: Error) => {
    if (error.message !== TOO_LARGE) throw error;
  });
  return bytes ?? new Uint8Array();
}
