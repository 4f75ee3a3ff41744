// The texts of a Word file that Word doesn't show. A contract may hold another price there than the one that people read
// and sign.
import { contentEnd, elementValue, isSwitchedOn } from './docxElements.ts';
import { xmlAttrValue, xmlElements } from './officePackage.ts';

interface Style {
  /** Undefined where its parent decides. */
  readonly isHidden: boolean | undefined;
  readonly parent: string | undefined;
}

/** Real styles are based on a handful of others, a broken one on itself. */
const MAX_STYLE_DEPTH = 20;

/** The part's XML, in which such texts count as deleted. */
export function withoutHiddenTexts(part: string, styles: string): string {
  if (!part.includes('<w:vanish') && !styles.includes('<w:vanish')) return part;
  const isHiddenStyle = readStyles(styles);
  const shown = withoutTexts(part, 'w:p', (looks) => isHiddenStyle(elementValue(looks, 'w:pStyle')));
  return withoutTexts(
    shown,
    'w:r',
    (looks) => isHidden(looks) ?? isHiddenStyle(elementValue(looks, 'w:rStyle')),
  );
}

const isHidden = (looks: string): boolean | undefined =>
  looks.includes('<w:vanish') ? isSwitchedOn(looks, 'w:vanish') : undefined;

function readStyles(xml: string): (id: string | undefined) => boolean {
  const styles = new Map<string | undefined, Style>();
  for (const { tag, content } of xmlElements(xml, 'w:style')) {
    const [{ content: looks } = { content: '' }] = xmlElements(content, 'w:rPr');
    const style = { isHidden: isHidden(looks), parent: elementValue(content, 'w:basedOn') };
    styles.set(xmlAttrValue(tag, 'w:styleId'), style);
  }
  return (id) => {
    let style = styles.get(id);
    for (let depth = 0; style && style.isHidden === undefined && depth < MAX_STYLE_DEPTH; depth += 1)
      style = styles.get(style.parent);
    return style?.isHidden ?? false;
  };
}

const TEXTS = /(<\/?w:)(?:t|br|cr|tab|sym|noBreakHyphen)(?=[\s/>])/g;
const LONGEST_TAG = 500;

/** Without the texts in all paragraphs or runs whose looks say so. */
function withoutTexts(part: string, name: 'w:p' | 'w:r', isConcealed: (looks: string) => boolean): string {
  const opening = new RegExp(`<${name}(?:\\s[^<>]*)?>\\s*$`);
  const pieces: string[] = [];
  let copied = 0;
  for (const { content, start, end } of xmlElements(part, `${name}Pr`)) {
    // What follows there is from before a tracked change.
    const [looks] = content.split(`<${name}PrChange`, 1);
    if (start < copied || !isConcealed(looks)) continue;
    // The end of a paragraph has looks of its own.
    if (!opening.test(part.slice(Math.max(0, start - LONGEST_TAG), start))) continue;
    const textEnd = contentEnd(part, name, end);
    pieces.push(part.slice(copied, end), part.slice(end, textEnd).replace(TEXTS, '$1delText'));
    copied = textEnd;
  }
  return pieces.join('') + part.slice(copied);
}
