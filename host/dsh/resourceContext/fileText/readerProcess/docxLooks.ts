// The texts of a Word file that it no longer says: Word doesn't show them, or draws a line through them. A contract may hold
// another price there than the one that people read and sign.
import { elementValue, isOn, textElement } from './docxElements.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

interface Style {
  /** By their names, whether it switches them on. Its parent decides about the others. */
  readonly looks: ReadonlyMap<string, boolean>;
  readonly parent: string | undefined;
}

/** Real styles are based on a handful of others, a broken one on itself. */
const MAX_STYLE_DEPTH = 20;

const LOOKS = /<w:(vanish|d?strike)(?=[\s/>])[^<>]*>/g;
/** Paragraphs and runs, also those of formulas, what tells how they look, and all that gives text. */
const TAGS =
  /<(\/?)[wm]:(p|r|pStyle|rStyle|vanish|d?strike|pPrChange|rPrChange|t|br|cr|tab|sym|noBreakHyphen|footnoteReference|endnoteReference)(?=[\s/>])[^<>]*>/g;

/** They stand around what has a line through it until it is written out. No text has these signs. */
const [STRUCK, END] = ['\ufdd0', '\ufdd1'];

/** The part's XML, in which hidden texts count as deleted, and struck ones are marked for `withStruckWords`. */
export function withReadableLooks(part: string, styles: string): string {
  // Some programs write for each run that it has none of them.
  if (!switchesOnLooks(part) && !switchesOnLooks(styles)) return part;
  const looksByStyle = readStyles(styles);
  /** A run can hold a text box with paragraphs of its own. */
  const open: { readonly isRun: boolean; readonly looks: Set<string>; readonly isInHidden: boolean }[] = [];
  // How it looked before a tracked change.
  let isFormer = false;
  return part.replace(TAGS, (tag, slash: string, name: string) => {
    const place = open.at(-1);
    const isHidden = place !== undefined && (place.isInHidden || (place.isRun && place.looks.has('vanish')));
    const isStart = slash === '' && !tag.endsWith('/>');
    switch (name) {
      case 'p':
      case 'r': {
        const inherited = name === 'r' && !place?.isRun ? place?.looks : [];
        if (isStart) open.push({ isRun: name === 'r', looks: new Set(inherited), isInHidden: isHidden });
        else if (slash) open.pop();
        return tag;
      }
      case 'pPrChange':
      case 'rPrChange':
        isFormer = isStart;
        return tag;
      case 'pStyle':
      case 'rStyle': {
        // The end of a paragraph has looks of its own.
        if (place?.isRun !== (name === 'rStyle') || isFormer || slash) return tag;
        const looks = looksByStyle.get(xmlAttrValue(tag, 'w:val')) ?? [];
        // A hidden style within another shows the text again.
        for (const look of looks) if (!place.looks.delete(look)) place.looks.add(look);
        // Whoever numbers the paragraphs looks for this at their ends.
        return place.isRun || !looks.includes('vanish') ? tag : `${tag}<w:rPr><w:vanish/></w:rPr>`;
      }
      case 'vanish':
      case 'strike':
      case 'dstrike':
        if (place?.isRun && !isFormer && !slash) place.looks[isOn(tag) ? 'add' : 'delete'](name);
        return tag;
      default:
        if (isHidden) return tag.replace(`w:${name}`, 'w:delText');
        // The line goes through the number of a note, not through the note.
        if (!place?.isRun || name.endsWith('Reference')) return tag;
        if (!place.looks.has('strike') && !place.looks.has('dstrike')) return tag;
        if (isStart) return tag + STRUCK;
        return slash ? END + tag : textElement(STRUCK) + tag + textElement(END);
    }
  });
}

const switchesOnLooks = (xml: string): boolean => xml.matchAll(LOOKS).some(([look]) => isOn(look));

/** The looks that each style has switched on, by itself or by those on which it is based. */
function readStyles(xml: string): ReadonlyMap<string | undefined, readonly string[]> {
  const styles = new Map<string | undefined, Style>();
  for (const { tag, content } of xmlElements(xml, 'w:style')) {
    const [{ content: properties } = { content: '' }] = xmlElements(content, 'w:rPr');
    const looks = Array.from(properties.matchAll(LOOKS), ([look, name = '']) => [name, isOn(look)] as const);
    const parent = elementValue(content, 'w:basedOn');
    styles.set(xmlAttrValue(tag, 'w:styleId'), { looks: new Map(looks), parent });
  }
  const looksOf = ({ looks, parent }: Style, depth = 0): Style['looks'] => {
    const base = styles.get(parent);
    return base && depth < MAX_STYLE_DEPTH ? new Map([...looksOf(base, depth + 1), ...looks]) : looks;
  };
  const switchedOn = (style: Style) =>
    [...looksOf(style)].filter(([, isSwitchedOn]) => isSwitchedOn).map(([name]) => name);
  return new Map(Array.from(styles, ([id, style]) => [id, switchedOn(style)]));
}

const STRUCK_WORDS = new RegExp(`${STRUCK}([^${STRUCK}${END}]*)${END}`, 'g');

/** The text that came of such XML, with these words as `write` gives them. Word cuts a text into many pieces. */
export const withStruckWords = (text: string, write: (words: string) => string): string =>
  text.replaceAll(END + STRUCK, '').replace(STRUCK_WORDS, (_, words: string) => write(words));

/** Blanks and the ends of lines stand outside of the marks: these mark nothing else. */
export const markedInMarkdown = (words: string): string => words.replace(/\S(?:.*\S)?/g, '~~$&~~');
