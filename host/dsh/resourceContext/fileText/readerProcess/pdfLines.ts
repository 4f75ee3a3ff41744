// Joins the texts on a PDF page into lines, and puts the texts of each line in the right order. LibreOffice draws a
// character that the font lacks, such as a rare character in a name or a ticked box, after the rest of the line. In the
// right place, it leaves a gap.

/**
 * A text on a page, as the PDF engine returns it. If the text is a single space, it stands for a gap between two texts.
 */
interface DrawnText {
  readonly str: string;
  readonly dir: string;
  readonly transform: readonly number[];
  readonly width: number;
  readonly height: number;
  readonly fontName: string;
  readonly hasEOL: boolean;
}

/** A word, or a space between two words. */
interface Piece {
  readonly text: string;
  readonly start: number;
  readonly end: number;
  readonly baseline: number;
  readonly font: string;
  /**
   * The width of a Chinese character. It can differ from the height: the recognised words of a scan are stretched to
   * fit the picture.
   */
  readonly size: number;
  readonly height: number;
}

/**
 * If a line has more pieces than this, they stay in the order in which they were drawn. Putting them in the right order
 * would take too long, because each character that was drawn late is compared with all pieces.
 */
const MAX_LINE_PIECES = 500;
/** The width of the narrowest gap, as a share of the character size. */
const MIN_GAP = 0.1;
/**
 * How far a character that was drawn late may overlap the word before its gap, as a share of the character size. The
 * character comes from another font, which may be a little wider.
 */
const MAX_OVERLAP = 0.25;

/** Joins texts into lines. `read` returns the complete lines. At the end, call `finishLine` for the last line. */
export function createLineReader() {
  let line: Piece[] = [];
  let isLineEnded = false;

  function finishLine(): string {
    const pieces = line.length > MAX_LINE_PIECES ? line : orderPieces(line);
    const text = pieces.map(({ text }) => text).join('');
    const end = isLineEnded ? '\n' : '';
    line = [];
    isLineEnded = false;
    return text + end;
  }

  /**
   * Call this before adding a piece. Returns the current line if the piece begins a new line, or an empty string if the
   * piece belongs to the current line.
   */
  function finishLineIfEnded(piece: Piece | undefined): string {
    const last = line.at(-1);
    if (!piece || !last) return isLineEnded ? finishLine() : '';
    const lower = piece.baseline < last.baseline ? piece : last;
    const distance = Math.abs(piece.baseline - last.baseline) / lower.height;
    // The engine often reports a line break where there is none: in slanted text, in scans that aren't quite straight,
    // and after a small raised character.
    const isLineEndCertain = isLineEnded && last.height > piece.height / 2;
    if (distance < (isLineEndCertain ? MIN_GAP : 0.5) && line.length <= MAX_LINE_PIECES) return '';
    // The engine misses the line break between a heading and small text below it, because it compares the distance with
    // the heading's height.
    const isBelowHeading = lower === piece && piece.height < last.height / 2;
    isLineEnded ||= distance > (isBelowHeading ? 0.5 : 1);
    return finishLine();
  }

  return {
    read(items: readonly DrawnText[]): string {
      let text = '';
      for (const item of items) {
        const pieces = splitIntoPieces(item);
        text += finishLineIfEnded(pieces[0]);
        for (const piece of pieces) line.push(piece);
        isLineEnded = item.hasEOL;
      }
      return text;
    },
    finishLine,
  };
}

const WIDE_LETTERS = /[\u2e80-\uff60]/g;

/**
 * Splits a text into words and spaces, and estimates where each begins and ends. Assumes two character widths: one for
 * Chinese characters and one for all others. Text that runs downwards or to the left gets NaN as its position, so that
 * it isn't moved.
 */
function splitIntoPieces({ str, dir, transform, width, height, fontName }: DrawnText): Piece[] {
  if (str === '') return [];
  const [across = 0, up = 0, slant = 0, upright = 0, x = 0, y = 0] = transform;
  const size = Math.hypot(across, up);
  const textStart = (across * x + up * y) / size;
  // In vertical text, the engine wrongly returns the direction "ltr" for spaces.
  const isDownwards = dir === 'ttb' || (str === ' ' && height > width);
  const baseline = isDownwards ? textStart : (across * y - up * x) / size;
  const countWide = (text: string) => text.match(WIDE_LETTERS)?.length ?? 0;
  const wideCount = countWide(str);
  const narrowWidth = (width - wideCount * size) / (str.length - wideCount);
  let end = dir === 'ltr' ? textStart : Number.NaN;
  const words = str.split(/(?<= )|(?= )/);
  return words.map((text) => {
    const start = end;
    const wideCount = countWide(text);
    end =
      words.length === 1 ? start + width : start + wideCount * size + (text.length - wideCount) * narrowWidth;
    return { text, start, end, baseline, font: fontName, size, height: Math.hypot(slant, upright) };
  });
}

function orderPieces(line: readonly Piece[]): readonly Piece[] {
  const orderedPieces: Piece[] = [];
  let end = Number.NEGATIVE_INFINITY;
  let isMoved = false;
  for (const piece of line) {
    const isBlank = piece.text === ' ';
    // After a moved piece, a space is only the gap before the next piece, and isn't part of the text.
    if (isMoved && isBlank) continue;
    isMoved =
      !isBlank &&
      piece.end < end &&
      (putIntoGap(orderedPieces, piece) || putBeforeLine(orderedPieces, piece));
    if (isMoved) continue;
    const hasBlank = isBlank || (orderedPieces.at(-1)?.text ?? ' ') === ' ';
    if (!hasBlank && isGap(end, piece.start, piece)) orderedPieces.push({ ...piece, text: ' ' });
    orderedPieces.push(piece);
    if (!isBlank) end = Math.max(end, piece.end);
  }
  return orderedPieces;
}

const isGap = (start: number, end: number, { size }: Piece) => end - start > MIN_GAP * size;

/** Moves a piece that was drawn late into the gap that was left for it. Returns false if there is no such gap. */
function putIntoGap(orderedPieces: Piece[], latePiece: Piece): boolean {
  const blankIndex = orderedPieces.findIndex(({ text }, index) => {
    const before = orderedPieces[index - 1];
    const after = orderedPieces[index + 1];
    const isBehind = before && latePiece.start - before.end > -MAX_OVERLAP * latePiece.size;
    const isInBlank = text === ' ' && isBehind && after && isGap(latePiece.start, after.start, latePiece);
    // A piece that was drawn late has another font than the text before or after its gap. The recognised words of a
    // scan can overlap too, but they all have the same font.
    return isInBlank && (before.font !== latePiece.font || after.font !== latePiece.font);
  });
  const [before, blank, after] = blankIndex === -1 ? [] : orderedPieces.slice(blankIndex - 1, blankIndex + 2);
  if (!before || !blank || !after) return false;
  const isWider = isGap(latePiece.end - latePiece.start, after.start - before.end, latePiece);
  orderedPieces.splice(
    blankIndex,
    1,
    ...(isWider && isGap(before.end, latePiece.start, latePiece) ? [blank] : []),
    latePiece,
    ...(isWider && isGap(latePiece.end, after.start, latePiece) ? [blank] : []),
  );
  return true;
}

/**
 * Moves a piece that was drawn late to the beginning of the line. No gap shows its place there, so it must be close to
 * the first word and have another font.
 */
function putBeforeLine(orderedPieces: Piece[], latePiece: Piece): boolean {
  const [first] = orderedPieces;
  const isBeside =
    first && isGap(latePiece.start, first.start, latePiece) && first.start - latePiece.end < latePiece.size;
  if (!isBeside || first.font === latePiece.font) return false;
  orderedPieces.unshift(
    latePiece,
    ...(isGap(latePiece.end, first.start, latePiece) ? [{ ...latePiece, text: ' ' }] : []),
  );
  return true;
}
