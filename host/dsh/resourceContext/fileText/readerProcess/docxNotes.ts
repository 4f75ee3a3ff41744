// The footnotes and endnotes of a Word file. The converter leaves them out, and a definition or an exception may stand there.
import { buildTextElement } from './docxElements.ts';
import { xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';

/** Not the marks of where it began and ended. */
const MOVED_TEXT = /<w:moveFrom(?=[\s>])(?:(?!<w:moveFrom[\s>]).)*?<\/w:moveFrom>/gs;
const HYPHEN_TAG = /<w:noBreakHyphen(?=[\s/])[^<>]*\/>/g;
/** One in a line of text. Those that tell where its columns begin have attributes. */
const TAB_TAG = /<w:tab\s*\/>/g;
const NOTE_REFERENCE = /<w:(footnote|endnote)Reference(?=\s)([^<>]*)\/>/g;

/** The document's XML with each note where its number stands. */
export function insertNotes(
  document: string,
  { footnotes, endnotes }: { readonly footnotes: string; readonly endnotes: string },
): string {
  const notes = {
    footnote: readNoteTexts(footnotes, 'w:footnote'),
    endnote: readNoteTexts(endnotes, 'w:endnote'),
  };
  return document.replace(NOTE_REFERENCE, (reference, kind: keyof typeof notes, tag: string) => {
    const text = notes[kind].get(xmlAttrValue(tag, 'w:id'));
    return text ? buildTextElement(`［注：${text}］`) : reference;
  });
}

function readNoteTexts(part: string, name: string): ReadonlyMap<string | undefined, string> {
  const shownXml = part
    .replace(MOVED_TEXT, '')
    .replace(HYPHEN_TAG, buildTextElement('‑'))
    .replace(TAB_TAG, buildTextElement('\t'));
  const notes = Array.from(xmlElements(shownXml, name), ({ tag, content }) => {
    const paragraphs = Array.from(xmlElements(content, 'w:p'), (paragraph) =>
      xmlText(paragraph.content, 'w:t'),
    );
    return [xmlAttrValue(tag, 'w:id'), paragraphs.join('\n').trim()] as const;
  });
  return new Map(notes);
}
