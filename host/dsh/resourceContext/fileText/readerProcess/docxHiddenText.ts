// Finds hidden and struck-through text in a Word file. In a contract, this may be an old price, which must not be
// mistaken for the price that people read and sign.
import { buildTextElement, elementValue, isOn } from './docxElements.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

interface Style {
  /**
   * True for each effect that the style switches on, false if it switches the effect off. Other effects are inherited.
   */
  readonly effects: ReadonlyMap<string, boolean>;
  readonly parent: string | undefined;
}

/**
 * At most this many parent styles are followed. Real styles have only a few, but in a broken file a style can be its
 * own parent.
 */
const MAX_STYLE_DEPTH = 20;

const EFFECT_TAGS = /<w:(vanish|d?strike)(?=[\s/>])[^<>]*>/g;
/** Tags of paragraphs and runs (also in formulas), of their formatting, and of elements that produce text. */
const RELEVANT_TAGS =
  /<(\/?)[wm]:(p|r|pStyle|rStyle|vanish|d?strike|pPrChange|rPrChange|t|br|cr|tab|sym|noBreakHyphen|footnoteReference|endnoteReference)(?=[\s/>])[^<>]*>/g;

/** Temporary marks around struck-through text. No real text contains these characters. */
const [STRUCK_START, STRUCK_END] = ['\ufdd0', '\ufdd1'];

/**
 * Changes the XML of a part: hidden text becomes deleted text, and struck-through text is marked for
 * `replaceStruckText`.
 */
export function markHiddenAndStruckText(part: string, styles: string): string {
  // Returns early if no effect is ever switched on. Some programs write tags that only switch effects off.
  if (!hasEffects(part) && !hasEffects(styles)) return part;
  const effectsByStyle = readStyleEffects(styles);
  /**
   * The paragraphs and runs around the current tag, the innermost last. A run can contain a text box with more
   * paragraphs.
   */
  const openElements: {
    readonly isRun: boolean;
    readonly effects: Set<string>;
    readonly isInsideHidden: boolean;
  }[] = [];
  // True inside formatting that was replaced by a tracked change. This formatting is ignored.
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
        // A run style outside a run formats only the end mark of the paragraph, not its text.
        if (innermost?.isRun !== (name === 'rStyle') || isInFormerFormatting || slash) return tag;
        const effects = effectsByStyle.get(xmlAttrValue(tag, 'w:val')) ?? [];
        // If the styles of both the paragraph and the run hide the text, Word shows it. Other effects cancel out too.
        for (const effect of effects) if (!innermost.effects.delete(effect)) innermost.effects.add(effect);
        // The code that numbers paragraphs looks for this tag to find out whether the end of a paragraph is hidden.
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
        // A line through the number of a note doesn't strike through the text of the note.
        if (!innermost?.isRun || name.endsWith('Reference')) return tag;
        if (!innermost.effects.has('strike') && !innermost.effects.has('dstrike')) return tag;
        if (isStart) return tag + STRUCK_START;
        return slash ? STRUCK_END + tag : buildTextElement(STRUCK_START) + tag + buildTextElement(STRUCK_END);
    }
  });
}

const hasEffects = (xml: string): boolean => xml.matchAll(EFFECT_TAGS).some(([effectTag]) => isOn(effectTag));

/** Returns the effects that each style switches on, including inherited ones. */
function readStyleEffects(xml: string): ReadonlyMap<string | undefined, readonly string[]> {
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

/**
 * Replaces each marked text with the result of `formatText`. Word splits text into many pieces, so adjacent marked
 * pieces are joined first.
 */
export const replaceStruckText = (text: string, formatText: (words: string) => string): string =>
  text
    .replaceAll(STRUCK_END + STRUCK_START, '')
    .replace(STRUCK_TEXT, (_, words: string) => formatText(words));

/**
 * Puts ~~ around the text of each line. Next to spaces or line breaks, Markdown wouldn't recognise the marks, so outer
 * spaces stay outside.
 */
export const strikeThroughInMarkdown = (words: string): string => words.replace(/\S(?:.*\S)?/g, '~~$&~~');
