// The texts of a Word file that Word doesn't show. A contract may hold another price there than the one that people
// read and sign.
import { elementValue, isOn, isSwitchedOn } from './docxElements.ts';
import { xmlAttrValue, xmlElements } from './officeXml.ts';

interface Style {
  /** Undefined where its parent decides. */
  readonly isHidden: boolean | undefined;
  readonly parent: string | undefined;
}

/** Real styles are based on a handful of others, a broken one on itself. */
const MAX_STYLE_DEPTH = 20;

/** Paragraphs and runs, what tells how they look, and all that gives text. */
const TAGS =
  /<(\/?)w:(p|r|pStyle|rStyle|vanish|pPrChange|rPrChange|t|br|cr|tab|sym|noBreakHyphen|footnoteReference|endnoteReference)(?=[\s/>])[^<>]*>/g;

/** The part's XML, in which such texts count as deleted. */
export function withoutHiddenTexts(part: string, styles: string): string {
  if (!part.includes('<w:vanish') && !styles.includes('<w:vanish')) return part;
  const isHiddenStyle = readStyles(styles);
  /** A run can hold a text box with paragraphs of its own. */
  const open: { readonly isRun: boolean; isHidden: boolean }[] = [];
  // How it looked before a tracked change.
  let isFormer = false;
  return part.replace(TAGS, (tag, slash: string, name: string) => {
    const place = open.at(-1);
    const isStart = slash === '' && !tag.endsWith('/>');
    switch (name) {
      case 'p':
      case 'r':
        if (isStart) open.push({ isRun: name === 'r', isHidden: name === 'r' && (place?.isHidden ?? false) });
        else if (slash) open.pop();
        return tag;
      case 'pPrChange':
      case 'rPrChange':
        isFormer = isStart;
        return tag;
      case 'pStyle':
      case 'rStyle':
        // The end of a paragraph has looks of its own.
        if (place?.isRun !== (name === 'rStyle') || isFormer || slash) return tag;
        if (!isHiddenStyle(xmlAttrValue(tag, 'w:val'))) return tag;
        // A hidden style within another shows the text again.
        place.isHidden = !place.isHidden;
        // Whoever numbers the paragraphs looks for this at their ends.
        return place.isRun ? tag : `${tag}<w:rPr><w:vanish/></w:rPr>`;
      case 'vanish':
        if (place?.isRun && !isFormer && !slash) place.isHidden = isOn(tag);
        return tag;
      default:
        return open.some(({ isRun, isHidden }) => isRun && isHidden)
          ? tag.replace(`w:${name}`, 'w:delText')
          : tag;
    }
  });
}

function readStyles(xml: string): (id: string | undefined) => boolean {
  const styles = new Map<string | undefined, Style>();
  for (const { tag, content } of xmlElements(xml, 'w:style')) {
    const [{ content: looks } = { content: '' }] = xmlElements(content, 'w:rPr');
    const isHidden = looks.includes('<w:vanish') ? isSwitchedOn(looks, 'w:vanish') : undefined;
    styles.set(xmlAttrValue(tag, 'w:styleId'), { isHidden, parent: elementValue(content, 'w:basedOn') });
  }
  return (id) => {
    let style = styles.get(id);
    for (let depth = 0; style && style.isHidden === undefined && depth < MAX_STYLE_DEPTH; depth += 1)
      style = styles.get(style.parent);
    return style?.isHidden ?? false;
  };
}
