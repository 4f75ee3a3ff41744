// Inserts the footnotes and endnotes of a Word file into its text. The converter would leave them out, but they may
// contain a definition or an exception.
import { buildTextElement } from './docxElements.ts';
import { xmlAttrValue, xmlElements, xmlText } from './officeXml.ts';

/** Text that was moved to another place. The tags `w:moveFromRangeStart` and `w:moveFromRangeEnd` don't match. */
const MOVED_TEXT = /<w:moveFrom(?=[\s>])(?:(?!<w:moveFrom[\s>]).)*?<\/w:moveFrom>/gs;
const HYPHEN_TAG = /<w:noBreakHyphen(?=[\s/])[^<>]*\/>/g;
/** A tab character in the text. Tags that define tab stops have attributes, so they don't match. */
const TAB_TAG = /<w:tab\s*\/>/g;
const NOTE_REFERENCE = /<w:(footnote|endnote)Reference(?=\s)([^<>]*)\/>/g;

/** Returns the document's XML with the text of each note in place of its number. */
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
