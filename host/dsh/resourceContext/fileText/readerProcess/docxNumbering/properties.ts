// Reads single values out of the properties in a Word file's XML.
import { xmlAttrValue, xmlElements } from '../officePackage.ts';

/** The value of the first element of this name. */
export function elementValue(xml: string, name: string): string | undefined {
  const [element] = xmlElements(xml, name);
  return element && xmlAttrValue(element.tag, 'w:val');
}

/** An element without a value counts as switched on. */
export function isSwitchedOn(xml: string, name: string): boolean {
  const [element] = xmlElements(xml, name);
  return element !== undefined && !['0', 'false', 'off'].includes(xmlAttrValue(element.tag, 'w:val') ?? '');
}

/** NaN for anything else, and for more than Word can count. */
export function wholeNumber(value: string | undefined): number {
  return value !== undefined && /^\d{1,5}$/.test(value) ? Number(value) : Number.NaN;
}
