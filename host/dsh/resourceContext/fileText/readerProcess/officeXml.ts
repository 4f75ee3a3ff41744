// Finds elements in the XML of Office files. Doesn't build an element tree, which would need many times the memory of
// the text. Works without Node, because the page also uses this code to show Word files.

export interface XmlElement {
  /** The rest of the start tag after the name, with the attributes. */
  readonly tag: string;
  /** The XML up to the next end tag with this name. Empty if the element closes itself. */
  readonly content: string;
  /** The positions at which the element begins and ends in the XML. */
  readonly start: number;
  readonly end: number;
}

/** Finds the elements with this name, in order. Takes only linear time, even if end tags are missing. */
export function* xmlElements(xml: string, name: string): Generator<XmlElement> {
  const startTag = `<${name}`;
  const endTag = `</${name}>`;
  let elementStart = xml.indexOf(startTag);
  while (elementStart !== -1) {
    const tagStart = elementStart + startTag.length;
    let end = tagStart;
    if (/[\s/>]/.test(xml.charAt(tagStart))) {
      const tagEnd = xml.indexOf('>', tagStart);
      if (tagEnd === -1) return;
      const tag = xml.slice(tagStart, tagEnd);
      end = tagEnd + 1;
      if (tag.endsWith('/')) {
        yield { tag, content: '', start: elementStart, end };
      } else {
        const contentEnd = xml.indexOf(endTag, end);
        if (contentEnd === -1) return;
        const content = xml.slice(end, contentEnd);
        end = contentEnd + endTag.length;
        yield { tag, content, start: elementStart, end };
      }
    }
    elementStart = xml.indexOf(startTag, end);
  }
}

/** Returns the joined text of all elements with this name. */
export function xmlText(xml: string, name: string): string {
  let text = '';
  for (const { content } of xmlElements(xml, name)) text += decodeXmlEntities(content);
  return text;
}

/** Returns undefined if the tag has no such attribute. */
export function xmlAttrValue(tag: string, name: string): string | undefined {
  const value = new RegExp(`(?:^|\\s)${name}=(["'])(.*?)\\1`, 's').exec(tag)?.[2];
  return value === undefined ? undefined : decodeXmlEntities(value);
}

const NAMED_ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export function decodeXmlEntities(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(
    /&(?:(amp|lt|gt|quot|apos)|#(\d+)|#x([\da-fA-F]+));/g,
    (reference, named?: string, decimal?: string, hexadecimal?: string) => {
      if (named !== undefined) return NAMED_ENTITIES[named];
      const codePoint = decimal === undefined ? Number.parseInt(hexadecimal!, 16) : Number(decimal);
      return codePoint >= 1 && codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : reference;
    },
  );
}
