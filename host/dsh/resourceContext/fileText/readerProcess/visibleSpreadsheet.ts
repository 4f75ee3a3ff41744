// Removes hidden sheets, columns and rows from an Excel file. They often contain internal remarks, so a copy for other
// people must not contain them. The rest stays in its place: hidden columns and rows are emptied, but not deleted.
import JSZip from 'jszip';
import {
  isOfType,
  loadOoxmlZip,
  type OfficePackage,
  type Relationship,
  readRelationships,
  relationshipsPath,
} from './officePackage.ts';
import { type XmlElement, xmlAttrValue, xmlElements } from './officeXml.ts';
import { removeHiddenCells, startOf } from './visibleSpreadsheet/cells.ts';
import { isSheetHidden } from './xlsxHiddenParts.ts';
import { hasUncomputedZeros } from './xlsxText.ts';

const CONTENT_TYPES = '[Content_Types].xml';
/** These parts belong to another part although its XML doesn't mention them. */
const UNMENTIONED_PARTS = /\/(?:officeDocument|styles|theme|sharedStrings|chartStyle|chartColorStyle)$/;

/** Matches the cells to which a chart refers. If they are invalid, the chart shows the values that it has stored. */
const CHART_SOURCE = /(<c:f>)[^<]*/g;

/** Returns null if nothing is hidden. Throws if the file can't be read. */
export async function removeHiddenParts(bytes: Uint8Array): Promise<Uint8Array | null> {
  const source = await loadOoxmlZip(bytes);
  const readXml = async (name: string) => (await source.readZipEntryText(name)) ?? '';
  const workbookName = (await readRelationships(source, '')).find(isOfType('officeDocument'))?.target ?? '';
  const workbook = await readXml(workbookName);
  const relationships = await readRelationships(source, workbookName);
  const sheets = [...xmlElements(workbook, 'sheet')];
  const visibleSheets = sheets.filter(({ tag }) => !isSheetHidden(tag));
  if (visibleSheets.length === 0) throw new Error('The file has no visible sheet.');

  // The parts that change. An empty name stands for the file as a whole.
  const changedParts = new Map([
    ['', ''],
    [workbookName, writeWorkbook(workbook, sheets, visibleSheets)],
  ]);
  const usedTexts = new Set<number>();
  const areZerosUncomputed = hasUncomputedZeros(workbook);
  let hasHiddenParts = visibleSheets.length < sheets.length;
  for (const { tag } of visibleSheets) {
    const sheetPart = relationships.find((relationship) => isMentioned(relationship, tag));
    // A sheet that consists of a chart has no cells.
    if (!sheetPart || !isOfType('worksheet')(sheetPart)) continue;
    const sheet = removeHiddenCells(await readXml(sheetPart.target), { usedTexts, areZerosUncomputed });
    changedParts.set(sheetPart.target, sheet.xml);
    hasHiddenParts ||= sheet.hasHiddenCells;
  }
  if (!hasHiddenParts) return null;
  const textsName = relationships.find(isOfType('sharedStrings'))?.target;
  if (textsName !== undefined)
    changedParts.set(textsName, removeUnusedTexts(await readXml(textsName), usedTexts));
  return copyParts(bytes, source, changedParts);
}

const isMentioned = ({ id }: Relationship, xml: string): boolean =>
  xml.includes(`"${id}"`) || xml.includes(`'${id}'`);

/** The names of other cell ranges may be telling, so only those for printing are kept. */
const PRINT_SETTING = /\sname=["']_xlnm\.Print_(?:Area|Titles)["']/;

function writeWorkbook(
  workbook: string,
  sheets: readonly XmlElement[],
  visibleSheets: readonly XmlElement[],
): string {
  const elements = (name: string) =>
    Array.from(xmlElements(workbook, name), ({ start, end }) => workbook.slice(start, end));
  const printSettings = elements('definedName').flatMap((element) => {
    const index = visibleSheets.indexOf(sheets[Number(xmlAttrValue(element, 'localSheetId'))]!);
    const isKept = index !== -1 && PRINT_SETTING.test(element);
    return isKept ? [element.replace(/\slocalSheetId=["']\d+["']/, ` localSheetId="${index}"`)] : [];
  });
  return [
    startOf(workbook, 'workbook'),
    ...elements('workbookPr'),
    `<sheets>${visibleSheets.map(({ start, end }) => workbook.slice(start, end)).join('')}</sheets>`,
    printSettings.length > 0 ? `<definedNames>${printSettings.join('')}</definedNames>` : '',
    '</workbook>',
  ].join('');
}

/** Texts are found by their index, so the unused ones are emptied instead of deleted. */
function removeUnusedTexts(xml: string, usedTexts: ReadonlySet<number>): string {
  const texts = Array.from(xmlElements(xml, 'si'), ({ start, end }, index) =>
    usedTexts.has(index) ? xml.slice(start, end) : '<si><t/></si>',
  );
  return `${startOf(xml, 'sst')}${texts.join('')}</sst>`;
}

/**
 * Copies the changed parts and what they use. Leaves out everything else, for example the comments and the data of pivot
 * tables, because it may contain hidden values.
 */
async function copyParts(
  bytes: Uint8Array,
  source: OfficePackage,
  changedParts: ReadonlyMap<string, string>,
): Promise<Uint8Array> {
  const archive = await JSZip.loadAsync(bytes);
  const copy = new JSZip();
  const names = new Set(['']);
  // The loop also visits the names that are added meanwhile.
  for (const name of names) {
    const changedXml = changedParts.get(name);
    const content =
      changedXml ??
      (name.endsWith('.xml')
        ? (await source.readZipEntryText(name))?.replace(CHART_SOURCE, '$1#REF!')
        : await archive.file(name)?.async('uint8array'));
    if (content === undefined) continue;
    if (name !== '') copy.file(name, content);
    const relationships = (await readRelationships(source, name)).filter(
      (relationship) =>
        changedXml === undefined ||
        UNMENTIONED_PARTS.test(relationship.type) ||
        isMentioned(relationship, changedXml),
    );
    if (relationships.length === 0) continue;
    const list = relationships.map(({ tag }) => `<Relationship${tag.replace(/\/$/, '')}/>`).join('');
    copy.file(
      relationshipsPath(name),
      `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${list}</Relationships>`,
    );
    for (const { target } of relationships) names.add(target);
  }
  const contentTypes = (await source.readZipEntryText(CONTENT_TYPES)) ?? '';
  copy.file(
    CONTENT_TYPES,
    contentTypes.replace(/<Override\s[^<>]*>/g, (tag) =>
      names.has((xmlAttrValue(tag, 'PartName') ?? '').slice(1)) ? tag : '',
    ),
  );
  return copy.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
}
