// Creates small Office documents and PDFs for tests and stand-ins. With `zip`, a test can also create damaged, unusual
// or huge documents.
import { crc32, deflateRawSync } from 'node:zlib';

/**
 * One file for `zip`. A content given as a string is written as UTF-8.
 */
export interface ZipEntry {
  readonly name: string;
  readonly content: string | Uint8Array;
  /** Stored without compression. */
  readonly stored?: boolean;
  /** The unpacked size that the archive claims, to test wrong sizes. Default: the real size. */
  readonly claimedSize?: number;
  /**
   * Sets only the flag in the headers. The content itself stays readable.
   */
  readonly encrypted?: boolean;
}

/** The files inside an Office document, by their path. */
export type Parts = Readonly<Record<string, string | Uint8Array>>;

/** A paragraph (with line breaks and tabs), a heading, a table, or raw WordprocessingML. */
export type DocxBlock =
  | string
  | { readonly heading: 1 | 2 | 3; readonly text: string }
  | { readonly table: readonly (readonly string[])[] }
  | { readonly xml: string };

/**
 * Null leaves the cell out, but the cells after it keep their columns.
 */
export type XlsxCell = string | number | boolean | null;

export interface XlsxSheet {
  readonly name: string;
  readonly rows: readonly (readonly XlsxCell[])[];
  readonly hidden?: boolean;
}

/** The texts of a slide, the title first. */
export type PptxSlide = readonly string[];

/** Creates a Word document. `parts` are added to its files, or replace files with the same path. */
export function docx(blocks: readonly DocxBlock[], parts: Parts = {}): Buffer {
  // The relations name only the styles. If a test adds a part that the document must refer to, it
  // also has to pass its own `word/_rels/document.xml.rels`, which then replaces this one.
  return buildOfficeFile('word/document.xml', {
    'word/document.xml': toXmlDocument(
      `<w:document ${WORD_NAMESPACES}><w:body>${blocks.map(docxBlockXml).join('')}` +
        '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr></w:body></w:document>',
    ),
    'word/styles.xml': toXmlDocument(
      `<w:styles ${WORD_NAMESPACES}>${PLAIN_STYLE}${[1, 2, 3].map(headingStyleXml).join('')}</w:styles>`,
    ),
    'word/_rels/document.xml.rels': relationsXml({ rId1: ['styles', 'styles.xml'] }),
    ...parts,
  });
}

/**
 * Creates an Excel workbook. The cells don't contain their texts, only indexes into one shared
 * list, so the list and the index map must come from the same array. `parts` are added last and
 * replace files with the same path.
 */
export function xlsx(sheets: readonly XlsxSheet[], parts: Parts = {}): Buffer {
  // The set keeps each text once, in the order of its first use. The rows `['a', 'b']` and `['a']`
  // give the list a, b, and the cells get the indexes 0, 1 and 0.
  const texts = [
    ...new Set(sheets.flatMap(({ rows }) => rows.flat()).filter((cell) => typeof cell === 'string')),
  ];
  const textIndexes = new Map(texts.map((text, index) => [text, index]));
  // `rId1` belongs to the first sheet here and in the relations below, where `mapToObject` also
  // counts from 1. The two must stay in step, or a sheet name would open another sheet's rows. The
  // shared texts have the id `texts`, which can't collide with a sheet's.
  const sheetList = sheets.map(
    ({ name, hidden }, index) =>
      `<sheet name="${escapeXml(name)}" sheetId="${index + 1}"${hidden ? ' state="hidden"' : ''} r:id="rId${index + 1}"/>`,
  );
  return buildOfficeFile('xl/workbook.xml', {
    'xl/workbook.xml': toXmlDocument(
      `<workbook ${SHEET_NAMESPACE} ${RELATION_NAMESPACE}><sheets>${sheetList.join('')}</sheets></workbook>`,
    ),
    'xl/_rels/workbook.xml.rels': relationsXml({
      ...mapToObject(sheets, (number) => [`rId${number}`, ['worksheet', `worksheets/sheet${number}.xml`]]),
      texts: ['sharedStrings', 'sharedStrings.xml'],
    }),
    'xl/sharedStrings.xml': toXmlDocument(
      `<sst ${SHEET_NAMESPACE}>${texts.map((text) => `<si>${textXml('t', text)}</si>`).join('')}</sst>`,
    ),
    ...mapToObject(sheets, (number, { rows }) => [
      `xl/worksheets/sheet${number}.xml`,
      toXmlDocument(
        `<worksheet ${SHEET_NAMESPACE}><sheetData>${rows.map(createRowWriter(textIndexes)).join('')}</sheetData></worksheet>`,
      ),
    ]),
    ...parts,
  });
}

/**
 * Creates a PowerPoint presentation. Each slide refers to one shared layout, the layout to the
 * master, and the master to the layout and the theme. The layout and the master contain no texts
 * of their own.
 */
export function pptx(slides: readonly PptxSlide[], parts: Parts = {}): Buffer {
  // The format reserves ids below 256, so the first slide gets 256. The ids of masters and layouts
  // start at 2147483648 and must differ from each other.
  const slideList = slides.map((_, index) => `<p:sldId id="${256 + index}" r:id="rId${index + 1}"/>`);
  return buildOfficeFile('ppt/presentation.xml', {
    'ppt/presentation.xml': toXmlDocument(
      `<p:presentation ${SLIDE_NAMESPACES}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="master"/></p:sldMasterIdLst>` +
        `<p:sldIdLst>${slideList.join('')}</p:sldIdLst>` +
        '<p:sldSz cx="12192000" cy="6858000"/><p:notesSz cx="6858000" cy="9144000"/></p:presentation>',
    ),
    'ppt/_rels/presentation.xml.rels': relationsXml({
      ...mapToObject(slides, (number) => [`rId${number}`, ['slide', `slides/slide${number}.xml`]]),
      master: ['slideMaster', 'slideMasters/slideMaster1.xml'],
    }),
    ...mapToObject(slides, (number, texts) => [
      `ppt/slides/slide${number}.xml`,
      toXmlDocument(`<p:sld ${SLIDE_NAMESPACES}>${slideTextXml(texts)}</p:sld>`),
    ]),
    ...mapToObject(slides, (number) => [
      `ppt/slides/_rels/slide${number}.xml.rels`,
      relationsXml({ rId1: ['slideLayout', '../slideLayouts/slideLayout1.xml'] }),
    ]),
    'ppt/slideLayouts/slideLayout1.xml': toXmlDocument(
      `<p:sldLayout ${SLIDE_NAMESPACES}>${slideTextXml([])}</p:sldLayout>`,
    ),
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels': relationsXml({
      rId1: ['slideMaster', '../slideMasters/slideMaster1.xml'],
    }),
    'ppt/slideMasters/slideMaster1.xml': toXmlDocument(
      `<p:sldMaster ${SLIDE_NAMESPACES}>${slideTextXml([])}<p:clrMap ${COLOUR_MAP}/>` +
        '<p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/></p:sldLayoutIdLst></p:sldMaster>',
    ),
    'ppt/slideMasters/_rels/slideMaster1.xml.rels': relationsXml({
      rId1: ['slideLayout', '../slideLayouts/slideLayout1.xml'],
      rId2: ['theme', '../theme/theme1.xml'],
    }),
    'ppt/theme/theme1.xml': toXmlDocument(themeXml()),
    ...parts,
  });
}

/**
 * Creates a PDF with one page for each text. An empty text creates an empty page, like a scan without its picture.
 * `fields` are form fields, written as PDF entries such as `/FT/Tx/T(Name)/V(Value)`. The form fields appear on every
 * page, and also a grey picture if it has a height. The page's height is 842.
 */
export function pdf(pages: readonly string[], fields: readonly string[] = [], pictureHeight = 0): Buffer {
  // Objects 1 to 4 are the catalog, the page list, the font and the font's descendant. An object's
  // number is its place in `objects`, so an object added before the pages changes this number.
  const firstPage = 5;
  // Each page takes two numbers, one for the page and one for its content. With two pages, the
  // pages are 5 and 7, their contents 6 and 8, and the first field is 9.
  const firstField = firstPage + 2 * pages.length;
  // The same references serve as the form's field list and as the annotations of every page. That
  // is why the fields appear on all pages.
  const fieldList = `[${fields.map((_, index) => `${firstField + index} 0 R`).join(' ')}]`;
  const objects = [
    `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields${fieldList}>>>>`,
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, index) => `${firstPage + 2 * index} 0 R`).join(' ')}]>>`,
    // PDF readers have their own font for this name, so the file doesn't contain one.
    '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[4 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/DW 1000/W[1 95 500]/FontDescriptor<</Type' +
      '/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[-25 -254 1000 880]/ItalicAngle 0/Ascent 880' +
      '/Descent -120/CapHeight 880/StemV 93>>/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>>>',
    ...pages.flatMap((text, index) => {
      // Contains only ASCII, because the text is written as hexadecimal codes. So the number of
      // characters is also the number of bytes that `/Length` needs.
      const content = pdfPictureContent(pictureHeight) + pdfPageContent(text);
      return [
        '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F1 3 0 R>>>>' +
          `/Annots${fieldList}/Contents ${firstPage + 2 * index + 1} 0 R>>`,
        `<</Length ${content.length}>>stream\n${content}\nendstream`,
      ];
    }),
    ...fields.map((entries) => `<</Type/Annot/Subtype/Widget/Rect[60 700 300 720]${entries}>>`),
  ];
  // Offsets are taken from the string's length, so everything in it must be ASCII. Other
  // characters in a form field have to go through `pdfText`.
  let file = '%PDF-1.7\n';
  // Appends each object to `file` and notes where it begins, so the order of the two steps
  // matters. The first object begins at 9, right after the header line, and its row starts with
  // 0000000009. Each row must be exactly 20 bytes long, including the space before the line break,
  // because readers calculate the position of a row.
  const crossReferences = objects.map((object, index) => {
    const offset = String(file.length).padStart(10, '0');
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${offset} 00000 n \n`;
  });
  // One more than the objects, for the free entry with the number 0 that opens the table.
  const size = objects.length + 1;
  // Kept apart from `file`, so that `file.length` is still the position of the table when
  // `startxref` is written.
  const table = `xref\n0 ${size}\n0000000000 65535 f \n${crossReferences.join('')}`;
  return Buffer.from(
    `${file}${table}trailer\n<</Size ${size}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF\n`,
  );
}

/** Encodes a text as a PDF string, for example for the value of a form field. */
export const pdfText = (text: string): string => `<feff${utf16Codes(text)}>`;

/**
 * Big-endian UTF-16 as hexadecimal digits: `A` becomes 0041. Page texts use the codes alone, as
 * the font's encoding expects, while `pdfText` puts the byte order mark `feff` in front.
 */
const utf16Codes = (text: string) => Buffer.from(text, 'utf16le').swap16().toString('hex');

/**
 * Creates a ZIP archive: first each file with its header, then the directory that repeats the
 * headers, then the end record. Names and sizes aren't checked, so a test can pass duplicate names
 * or a wrong size. The same entries give the same bytes.
 */
export function zip(entries: readonly ZipEntry[]): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, content, stored = false, claimedSize, encrypted = false } of entries) {
    const nameBytes = Buffer.from(name);
    const bytes = Buffer.from(content);
    const compressed = stored ? bytes : deflateRawSync(bytes);
    // These 26 bytes are the same in a file's own header and in the directory. Fields that aren't
    // written below stay 0, such as the time of day and the length of the extra field.
    const sharedHeader = Buffer.alloc(26);
    sharedHeader.writeUInt16LE(20, 0); // the version that a reader needs
    // The lowest bit marks an encrypted file, so the flags are 0x800 or 0x801.
    sharedHeader.writeUInt16LE(UTF8_NAMES | Number(encrypted), 2);
    // Method 8 is Deflate without a zlib header, which is why `deflateRawSync` is used above.
    // Method 0 means stored.
    sharedHeader.writeUInt16LE(stored ? 0 : 8, 4);
    sharedHeader.writeUInt16LE(FIRST_DAY, 8);
    // Calculated from the real unpacked content, even if `claimedSize` is given. So only the size
    // is wrong then.
    sharedHeader.writeUInt32LE(crc32(bytes), 10);
    sharedHeader.writeUInt32LE(compressed.length, 14);
    // The claimed size appears in both headers, so a reader can't find the real one by comparing
    // them.
    sharedHeader.writeUInt32LE(claimedSize ?? bytes.length, 18);
    sharedHeader.writeUInt16LE(nameBytes.length, 22);
    // The directory's additional fields: comment length, disk number and attributes, all 0, and
    // then the position of the file's own header.
    const directoryFields = Buffer.alloc(14);
    directoryFields.writeUInt32LE(offset, 10);
    const file = [Buffer.from('PK\x03\x04'), sharedHeader, nameBytes, compressed];
    files.push(...file);
    directory.push(Buffer.from('PK\x01\x02\x14\x00'), sharedHeader, directoryFields, nameBytes);
    // Adds the length of header, name and content. A stored file of 10 bytes with the name `a.txt`
    // moves the offset by 4 + 26 + 5 + 10 = 45.
    offset += file.reduce((length, piece) => length + piece.length, 0);
  }
  const endRecord = Buffer.alloc(18);
  // The count has 16 bits: with more than 65535 entries, this throws a `RangeError`.
  endRecord.writeUInt16LE(entries.length, 4);
  endRecord.writeUInt16LE(entries.length, 6);
  endRecord.writeUInt32LE(Buffer.concat(directory).length, 8);
  // After the loop, the offset is the end of the last file, which is where the directory begins.
  endRecord.writeUInt32LE(offset, 12);
  return Buffer.concat([...files, ...directory, Buffer.from('PK\x05\x06'), endRecord]);
}

/**
 * Bit 11 of the flags says that names are UTF-8, as `Buffer.from(name)` writes them. Without it,
 * readers may show Chinese names wrongly.
 */
const UTF8_NAMES = 0x800;
/** 1 January 1980. The date is fixed, so that the same content always gives the same bytes. */
const FIRST_DAY = 0x21;

const FORMATS_URL = 'http://schemas.openxmlformats.org';
const RELATION_NAMESPACE = `xmlns:r="${FORMATS_URL}/officeDocument/2006/relationships"`;
const WORD_NAMESPACES = `xmlns:w="${FORMATS_URL}/wordprocessingml/2006/main" ${RELATION_NAMESPACE}`;
/**
 * A default namespace, so the elements of a workbook have no prefix, unlike those of Word
 * documents and slides.
 */
const SHEET_NAMESPACE = `xmlns="${FORMATS_URL}/spreadsheetml/2006/main"`;
const SLIDE_NAMESPACES = `xmlns:p="${FORMATS_URL}/presentationml/2006/main" xmlns:a="${FORMATS_URL}/drawingml/2006/main" ${RELATION_NAMESPACE}`;

/** The content types of files in an Office document, by their path. Other files get the default for their extension. */
const PART_KINDS: readonly (readonly [RegExp, string])[] = [
  [/^word\/document\.xml$/, 'wordprocessingml.document.main'],
  [/^word\/(styles|numbering|comments|footnotes|endnotes|settings)\.xml$/, 'wordprocessingml.$1'],
  [/^word\/(header|footer)\d*\.xml$/, 'wordprocessingml.$1'],
  [/^xl\/workbook\.xml$/, 'spreadsheetml.sheet.main'],
  [/^xl\/worksheets\/[^/]+\.xml$/, 'spreadsheetml.worksheet'],
  [/^xl\/(sharedStrings|styles)\.xml$/, 'spreadsheetml.$1'],
  [/^ppt\/presentation\.xml$/, 'presentationml.presentation.main'],
  [/^ppt\/(slide|slideLayout|slideMaster|notesSlide)s\/[^/]+\.xml$/, 'presentationml.$1'],
  [/^ppt\/theme\/[^/]+\.xml$/, 'theme'],
];

/**
 * Zips the files of a document, and adds two files that every Office document needs: the list of content types at the
 * beginning, and the file that names the main part.
 */
function buildOfficeFile(mainPart: string, parts: Parts): Buffer {
  // Each pattern covers the whole path, so `replace` leaves only the kind. For
  // `ppt/slides/slide2.xml`, `$1` is `slide` and the kind becomes `presentationml.slide`.
  const contentTypes = Object.keys(parts).flatMap((name) => {
    const [pattern, kind] = PART_KINDS.find(([pattern]) => pattern.test(name)) ?? [];
    // There are defaults only for rels, xml and png. For a file with another extension, a test has
    // to pass its own `[Content_Types].xml`.
    if (!pattern || !kind) return [];
    const type = `application/vnd.openxmlformats-officedocument.${name.replace(pattern, kind)}+xml`;
    return `<Override PartName="/${escapeXml(name)}" ContentType="${type}"/>`;
  });
  // The caller's parts come last, so they can replace these two files as well. A replaced file
  // keeps its place in the object, and so the content types remain first in the archive.
  const allParts: Parts = {
    '[Content_Types].xml': toXmlDocument(
      `<Types xmlns="${FORMATS_URL}/package/2006/content-types">` +
        '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
        '<Default Extension="xml" ContentType="application/xml"/>' +
        `<Default Extension="png" ContentType="image/png"/>${contentTypes.join('')}</Types>`,
    ),
    '_rels/.rels': relationsXml({ rId1: ['officeDocument', mainPart] }),
    ...parts,
  };
  return zip(Object.entries(allParts).map(([name, content]) => ({ name, content })));
}

/**
 * Writes a relations file. The keys are the ids that other XML refers to with `r:id`. A target is
 * relative to the folder of the part that owns the relations: `styles.xml` of `word/document.xml`
 * means `word/styles.xml`. Targets are inserted without escaping.
 */
function relationsXml(targets: Readonly<Record<string, readonly [kind: string, target: string]>>): string {
  const rows = Object.entries(targets).map(
    ([id, [kind, target]]) =>
      `<Relationship Id="${id}" Type="${FORMATS_URL}/officeDocument/2006/relationships/${kind}" Target="${target}"/>`,
  );
  return toXmlDocument(
    `<Relationships xmlns="${FORMATS_URL}/package/2006/relationships">${rows.join('')}</Relationships>`,
  );
}

/** Builds an object with one entry for each item. The items are numbered from 1. */
function mapToObject<Item, Value>(
  items: readonly Item[],
  entry: (number: number, item: Item) => readonly [string, Value],
): Record<string, Value> {
  return Object.fromEntries(items.map((item, index) => entry(index + 1, item)));
}

/**
 * The declaration must be the very first text of the file, so nothing may be put before the
 * result.
 */
const toXmlDocument = (content: string) =>
  `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${content}`;

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/**
 * Replaces everything in one pass, so the `&` of an inserted entity isn't escaped again: `a<b&c`
 * becomes `a&lt;b&amp;c`. Single quotes stay, so attributes must be written with double quotes.
 */
function escapeXml(text: string): string {
  return text.replaceAll(/[&<>"]/g, (character) => ENTITIES[character] ?? character);
}

/**
 * Without `xml:space`, Office programs may drop spaces at the beginning or end of the text.
 */
const textXml = (tag: string, text: string) => `<${tag} xml:space="preserve">${escapeXml(text)}</${tag}>`;

function docxBlockXml(block: DocxBlock): string {
  if (typeof block === 'string') return docxParagraphXml(block);
  if ('heading' in block) return docxParagraphXml(block.text, `<w:pStyle w:val="Heading${block.heading}"/>`);
  // Inserted unchanged, so it must be valid inside the document's body and use only the prefixes
  // `w` and `r`.
  if ('xml' in block) return block.xml;
  const rows = block.table.map((cells) => {
    // The text is wrapped in a paragraph because Word requires one in every cell, even an empty
    // one.
    const cellsXml = cells.map((text) => `<w:tc><w:tcPr/>${docxParagraphXml(text)}</w:tc>`);
    return `<w:tr>${cellsXml.join('')}</w:tr>`;
  });
  // The first row decides the number of grid columns. A table without rows gets an empty grid.
  const grid = (block.table[0] ?? []).map(() => '<w:gridCol w:w="2400"/>').join('');
  return `<w:tbl><w:tblPr><w:tblW w:w="0" w:type="auto"/></w:tblPr><w:tblGrid>${grid}</w:tblGrid>${rows.join('')}</w:tbl>`;
}

function docxParagraphXml(text: string, properties = ''): string {
  // The group in the pattern makes `split` keep the separators: `a\tb` gives `a`, the tab and `b`.
  // So breaks and tabs become elements at their original places.
  const pieces = text.split(/(\n|\t)/).map((piece) => {
    if (piece === '\n') return '<w:br/>';
    return piece === '\t' ? '<w:tab/>' : textXml('w:t', piece);
  });
  return `<w:p><w:pPr>${properties}</w:pPr><w:r>${pieces.join('')}</w:r></w:p>`;
}

const PLAIN_STYLE =
  '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/></w:style>';

/**
 * The style id must match the one that `docxBlockXml` writes. Outline levels count from 0, so
 * heading 1 has level 0.
 */
const headingStyleXml = (level: number) =>
  `<w:style w:type="paragraph" w:styleId="Heading${level}"><w:name w:val="heading ${level}"/>` +
  `<w:pPr><w:outlineLvl w:val="${level - 1}"/></w:pPr><w:rPr><w:b/></w:rPr></w:style>`;

/**
 * The returned function fits `rows.map`, which passes the row's index from 0. Excel counts rows
 * from 1.
 */
function createRowWriter(textIndexes: ReadonlyMap<string, number>) {
  return (cells: readonly XlsxCell[], row: number): string => {
    const cellsXml = cells.map((cell, column) => {
      const cellReference = `r="${columnName(column)}${row + 1}"`;
      // The column still counts: `['a', null, 3]` in the first row gives the cells A1 and C1.
      if (cell === null) return '';
      // With `t="s"`, the value is an index into the shared texts. The map contains every text, as
      // it was built from the same sheets.
      if (typeof cell === 'string') return `<c ${cellReference} t="s"><v>${textIndexes.get(cell)}</v></c>`;
      if (typeof cell === 'boolean') return `<c ${cellReference} t="b"><v>${Number(cell)}</v></c>`;
      return `<c ${cellReference}><v>${cell}</v></c>`;
    });
    return `<row r="${row + 1}">${cellsXml.join('')}</row>`;
  };
}

/** Returns the letters of a column: A for 0, Z for 25, AA for 26. */
function columnName(column: number): string {
  // Subtracts 1 because the letters have no zero. For column 27, the leading part is column 0, A,
  // and the remainder 1 gives B: AB. Column 702 leads with column 26, AA, and becomes AAA.
  const leadingLetters = column < 26 ? '' : columnName(Math.floor(column / 26) - 1);
  return leadingLetters + String.fromCharCode(65 + (column % 26));
}

/**
 * Creates the shapes of a slide, one box for each text. An empty list gives an empty shape tree,
 * which the layout and the master use.
 */
function slideTextXml(texts: readonly string[]): string {
  const boxes = texts.map((text, index) => {
    // A line break starts a new paragraph, so an empty text still gives the one paragraph that a
    // text box needs.
    const lines = text.split('\n').map((line) => `<a:p><a:r><a:t>${escapeXml(line)}</a:t></a:r></a:p>`);
    const placeholder = index === 0 ? '<p:ph type="title"/>' : `<p:ph idx="${index}"/>`;
    // Boxes are 1,000,000 units high and begin 1,200,000 apart, so they don't overlap. The fifth
    // ends at 6,200,000, within the slide's height of 6,858,000. A sixth would extend below the
    // slide.
    const top = 400_000 + index * 1_200_000;
    // Shape ids start at 2, because the group around the shapes has the id 1.
    return (
      `<p:sp><p:nvSpPr><p:cNvPr id="${index + 2}" name="Text ${index + 1}"/><p:cNvSpPr/><p:nvPr>${placeholder}</p:nvPr>` +
      `</p:nvSpPr><p:spPr><a:xfrm><a:off x="600000" y="${top}"/><a:ext cx="10900000" cy="1000000"/></a:xfrm></p:spPr>` +
      `<p:txBody><a:bodyPr/>${lines.join('')}</p:txBody></p:sp>`
    );
  });
  return (
    '<p:cSld><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>' +
    `${boxes.join('')}</p:spTree></p:cSld>`
  );
}

/**
 * Used for both the master's colour map and the theme, so that each accent in the map has a
 * colour.
 */
const ACCENTS = [1, 2, 3, 4, 5, 6].map((number) => `accent${number}`);
const COLOUR_MAP =
  'bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" hlink="hlink" folHlink="folHlink" ' +
  ACCENTS.map((accent) => `${accent}="${accent}"`).join(' ');

/** Office programs may refuse slides without a theme. This theme has only what is required. */
function themeXml(): string {
  const colours = ['dk1', 'lt1', 'dk2', 'lt2', ...ACCENTS, 'hlink', 'folHlink'].map((name) => {
    const value = name.startsWith('lt') ? 'FFFFFF' : '1F2937';
    return `<a:${name}><a:srgbClr val="${value}"/></a:${name}>`;
  });
  const font = '<a:latin typeface="Arial"/><a:ea typeface=""/><a:cs typeface=""/>';
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
  // Each style is repeated three times because the format requires at least three entries in each
  // of these lists.
  const styles = [
    ['fillStyleLst', fill],
    ['lnStyleLst', `<a:ln>${fill}</a:ln>`],
    ['effectStyleLst', '<a:effectStyle><a:effectLst/></a:effectStyle>'],
    ['bgFillStyleLst', fill],
  ].map(([list, style]) => `<a:${list}>${style}${style}${style}</a:${list}>`);
  return (
    `<a:theme xmlns:a="${FORMATS_URL}/drawingml/2006/main" name="Plain"><a:themeElements>` +
    `<a:clrScheme name="Plain">${colours.join('')}</a:clrScheme><a:fontScheme name="Plain">` +
    `<a:majorFont>${font}</a:majorFont><a:minorFont>${font}</a:minorFont></a:fontScheme>` +
    `<a:fmtScheme name="Plain">${styles.join('')}</a:fmtScheme></a:themeElements></a:theme>`
  );
}

/**
 * Draws a picture of one grey pixel, stretched to the page's width and the given height from the
 * bottom edge. `q` and `Q` limit the stretching to the picture. Otherwise, the text that follows
 * would be stretched too.
 */
const pdfPictureContent = (height: number): string =>
  height > 0 ? `q 595 0 0 ${height} 0 0 cm BI/W 1/H 1/BPC 8/CS/G/F/AHx ID 80> EI Q\n` : '';

function pdfPageContent(text: string): string {
  // Each `T*` moves down by the 18 points that `TL` sets: the first line is at 780, the second at
  // 762. The 44th is at 6, and further lines would be below the page.
  const lines = text.split('\n').map((line) => `<${utf16Codes(line)}> Tj T*`);
  // The check is needed because splitting an empty text gives one empty line, and the page would
  // then contain a text block.
  return text === '' ? '' : `BT /F1 12 Tf 18 TL 60 780 Td\n${lines.join('\n')}\nET`;
}
