// Reads single values from a Word file's XML, and builds XML for text.
import { xmlAttrValue, xmlElements } from './officeXml.ts';

/** Returns the `w:val` attribute of the first element with this name. */
export function elementValue(xml: string, name: string): string | undefined {
  const [element] = xmlElements(xml, name);
  return element && xmlAttrValue(element.tag, 'w:val');
}

/** Returns false if there is no such element. An element without a value counts as switched on. */
export function isSwitchedOn(xml: string, name: string): boolean {
  const [element] = xmlElements(xml, name);
  return element !== undefined && isOn(element.tag);
}

export const isOn = (tag: string): boolean =>
  !['0', 'false', 'off', 'none'].includes(xmlAttrValue(tag, 'w:val') ?? '');

/** Returns whether the XML contains tracked changes, including changes of the formatting. */
export const hasTrackedChanges = (part: string): boolean =>
  /<w:(?:ins|del|moveFrom|moveTo|\w+Change)[\s/>]/.test(part);

/** Returns NaN if the value isn't a whole number, or has more than five digits. */
export function parseWholeNumber(value: string | undefined): number {
  return value !== undefined && /^\d{1,5}$/.test(value) ? Number(value) : Number.NaN;
}

/**
 * Returns the position of an element's end tag. `start` is the position where the element's content begins. The content
 * may include elements with the same name.
 */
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

/** Builds the XML element for a piece of text. It belongs inside a run (`w:r`). */
export function buildTextElement(text: string): string {
  return `<w:t xml:space="preserve">${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</w:t>`;
}
