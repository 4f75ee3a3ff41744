// The texts of a Word file that it no longer says: Word doesn't show them, or draws a line through them. A contract may hold
// another price there than the one that people read and sign.
import { buildTextElement, elementValue, isOn } from './docxElements.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

interface Style {
  /** By their names, whether it switches them on. Its parent decides about the others. */
  readonly effects: ReadonlyMap<string, boolean>;
  readonly parent: string | undefined;
}

/** Real styles are based on a handful of others, a broken one on itself. */
const MAX_STYLE_DEPTH = 20;

const EFFECT_TAGS = /<w:(vanish|d?strike)(?=[\s/>])[^<>]*>/g;
/** Paragraphs and runs, also those of formulas, what tells how they look, and all that gives text. */
const RELEVANT_TAGS =
  /<(\/?)[wm]:(p|r|pStyle|rStyle|vanish|d?strike|pPrChange|rPrChange|t|br|cr|tab|sym|noBreakHyphen|footnoteReference|endnoteReference)(?=[\s/>])[^<>]*>/g;

/** They stand around what has a line through it until it is written out. No text has these signs. */
const [STRUCK_START, STRUCK_END] = ['\ufdd0', '\ufdd1'];

/** The part's XML, in which hidden texts count as deleted, and struck ones are marked for `replaceStruckText`. */
export function markHiddenAndStruckText(part: string, styles: string): string {
  // Some programs write for each run that it has none of them.
  if (!hasEffects(part) && !hasEffects(styles)) return part;
  const effectsByStyle = readStyles(styles);
  /** A run can hold a text box with paragraphs of its own. */
  const openElements: {
    readonly isRun: boolean;
    readonly effects: Set<string>;
    readonly isInsideHidden: boolean;
  }[] = [];
  // How it looked before a tracked change.
  let isInFormerFormatting = false;
  return part.replace(RELEVANT_TAGS, (tag, slash: string, name: string) => {
    const innermost = openElements.at(-1);
    const isHidden =
      innermost !== undefined &&
      (innermost.isInsideHidden || (innermost.isRun && innermost.effects.has('vanish')));
    const isStart = slash === '' && !tag.endsWith('/>');
    switch (name) {
      case 'p':
      case 'r': {
        const inheritedEffects = name === 'r' && !innermost?.isRun ? innermost?.effects : [];
        if (isStart)
          openElements.push({
            isRun: name === 'r',
            effects: new Set(inheritedEffects),
            isInsideHidden: isHidden,
          });
        else if (slash) openElements.pop();
        return tag;
      }
      case 'pPrChange':
      case 'rPrChange':
        isInFormerFormatting = isStart;
        return tag;
      case 'pStyle':
      case 'rStyle': {
        // The end of a paragraph has looks of its own.
        if (innermost?.isRun !== (name === 'rStyle') || isInFormerFormatting || slash) return tag;
        const effects = effectsByStyle.get(xmlAttrValue(tag, 'w:val')) ?? [];
        // A hidden style within another shows the text again.
        for (const effect of effects) if (!innermost.effects.delete(effect)) innermost.effects.add(effect);
        // Whoever numbers the paragraphs looks for this at their ends.
        return innermost.isRun || !effects.includes('vanish') ? tag : `${tag}<w:rPr><w:vanish/></w:rPr>`;
      }
      case 'vanish':
      case 'strike':
      case 'dstrike':
        if (innermost?.isRun && !isInFormerFormatting && !slash)
          innermost.effects[isOn(tag) ? 'add' : 'delete'](name);
        return tag;
      default:
        if (isHidden) return tag.replace(`w:${name}`, 'w:delText');
        // The line goes through the number of a note, not through the note.
        if (!innermost?.isRun || name.endsWith('Reference')) return tag;
        if (!innermost.effects.has('strike') && !innermost.effects.has('dstrike')) return tag;
        if (isStart) return tag + STRUCK_START;
        return slash ? STRUCK_END + tag : buildTextElement(STRUCK_START) + tag + buildTextElement(STRUCK_END);
    }
  });
}

const hasEffects = (xml: string): boolean => xml.matchAll(EFFECT_TAGS).some(([effectTag]) => isOn(effectTag));

/** The looks that each style has switched on, by itself or by those on which it is based. */
function readStyles(xml: string): ReadonlyMap<string | undefined, readonly string[]> {
  const styles = new Map<string | undefined, Style>();
  for (const { tag, content } of xmlElements(xml, 'w:style')) {
    const [{ content: properties } = { content: '' }] = xmlElements(content, 'w:rPr');
    const effects = Array.from(
      properties.matchAll(EFFECT_TAGS),
      ([effectTag, name = '']) => [name, isOn(effectTag)] as const,
    );
    const parent = elementValue(content, 'w:basedOn');
    styles.set(xmlAttrValue(tag, 'w:styleId'), { effects: new Map(effects), parent });
  }
  const effectsOf = ({ effects, parent }: Style, depth = 0): Style['effects'] => {
    const baseStyle = styles.get(parent);
    return baseStyle && depth < MAX_STYLE_DEPTH
      ? new Map([...effectsOf(baseStyle, depth + 1), ...effects])
      : effects;
  };
  const listActiveEffects = (style: Style) =>
    [...effectsOf(style)].filter(([, isSwitchedOn]) => isSwitchedOn).map(([name]) => name);
  return new Map(Array.from(styles, ([id, style]) => [id, listActiveEffects(style)]));
}

const STRUCK_TEXT = new RegExp(`${STRUCK_START}([^${STRUCK_START}${STRUCK_END}]*)${STRUCK_END}`, 'g');

/** The text that came of such XML, with these words as `write` gives them. Word cuts a text into many pieces. */
export const replaceStruckText = (text: string, formatText: (words: string) => string): string =>
  text
    .replaceAll(STRUCK_END + STRUCK_START, '')
    .replace(STRUCK_TEXT, (_, words: string) => formatText(words));

/** Blanks and the ends of lines stand outside of the marks: these mark nothing else. */
export const strikeThroughInMarkdown = (words: string): string => words.replace(/\S(?:.*\S)?/g, '~~$&~~');
