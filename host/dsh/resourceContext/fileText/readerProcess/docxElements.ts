// Reads single values out of a Word file's XML, and writes texts into it.
import { xmlAttrValue, xmlElements } from './officeXml.ts';

/** The value of the first element of this name. */
export function elementValue(xml: string, name: string): string | undefined {
  const [element] = xmlElements(xml, name);
  return element && xmlAttrValue(element.tag, 'w:val');
}

/** An element without a value counts as switched on. */
export function isSwitchedOn(xml: string, name: string): boolean {
  const [element] = xmlElements(xml, name);
  return element !== undefined && isOn(element.tag);
}

export const isOn = (tag: string): boolean =>
  !['0', 'false', 'off', 'none'].includes(xmlAttrValue(tag, 'w:val') ?? '');

/** Also those of how the text looks. */
export const hasTrackedChanges = (part: string): boolean =>
  /<w:(?:ins|del|moveFrom|moveTo|\w+Change)[\s/>]/.test(part);

/** NaN for anything else, and for more than Word can count. */
export function parseWholeNumber(value: string | undefined): number {
  return value !== undefined && /^\d{1,5}$/.test(value) ? Number(value) : Number.NaN;
}

/** Where the element ends whose content begins here. Others of its name may stand within it. */
export function findContentEnd(xml: string, name: string, start: number): number {
  const tags = new RegExp(`<(/?)${name}(?=[\\s/>])[^<>]*>`, 'g');
  tags.lastIndex = start;
  let openCount = 1;
  for (let tag = tags.exec(xml); tag; tag = tags.exec(xml)) {
    if (tag[0].endsWith('/>')) continue;
    openCount += tag[1] === '' ? 1 : -1;
    if (openCount === 0) return tag.index;
  }
  return xml.length;
}

/** A piece of text, as it stands in a run. */
export function buildTextElement(text: string): string {
  return `<w:t xml:space="preserve">${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</w:t>`;
}
