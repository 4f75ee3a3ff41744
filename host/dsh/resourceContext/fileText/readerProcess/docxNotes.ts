// The footnotes and endnotes of a Word file. The converter leaves them out, and a definition or an exception may stand there.
import { textElement } from './docxElements.ts';
import { xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';

/** Not the marks of where it began and ended. */
const MOVED_AWAY = /<w:moveFrom(?=[\s>])(?:(?!<w:moveFrom[\s>]).)*?<\/w:moveFrom>/gs;
const HYPHEN = /<w:noBreakHyphen(?=[\s/])[^<>]*\/>/g;
/** One in a line of text. Those that tell where its columns begin have attributes. */
const TAB = /<w:tab\s*\/>/g;
const REFERENCE = /<w:(footnote|endnote)Reference(?=\s)([^<>]*)\/>/g;

/** The document's XML with each note where its number stands. */
export function withNotes(
  document: string,
  { footnotes, endnotes }: { readonly footnotes: string; readonly endnotes: string },
): string {
  const notes = { footnote: textsOf(footnotes, 'w:footnote'), endnote: textsOf(endnotes, 'w:endnote') };
  return document.replace(REFERENCE, (reference, kind: keyof typeof notes, tag: string) => {
    const text = notes[kind].get(xmlAttrValue(tag, 'w:id'));
    return text ? textElement(`［注：${text}］`) : reference;
  });
}

function textsOf(part: string, name: string): ReadonlyMap<string | undefined, string> {
  const shown = part
    .replace(MOVED_AWAY, '')
    .replace(HYPHEN, textElement('‑'))
    .replace(TAB, textElement('\t'));
  const notes = Array.from(xmlElements(shown, name), ({ tag, content }) => {
    const paragraphs = Array.from(xmlElements(content, 'w:p'), (paragraph) =>
      xmlText(paragraph.content, 'w:t'),
    );
    return [xmlAttrValue(tag, 'w:id'), paragraphs.join('\n').trim()] as const;
  });
  return new Map(notes);
}
