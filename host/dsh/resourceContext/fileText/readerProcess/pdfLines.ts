// Puts together the lines of a PDF's page, and the texts of each in their order. LibreOffice draws a sign that the
// text's font lacks, such as a rare character of a name or a ticked box, after the rest of the line, and leaves a blank
// where it belongs.

/** What the engine tells of a text on a page. A single blank stands for a gap between two texts. */
interface DrawnText {
  readonly str: string;
  readonly dir: string;
  readonly transform: readonly number[];
  readonly width: number;
  readonly height: number;
  readonly fontName: string;
  readonly hasEOL: boolean;
}

/** A word, or a blank between two. */
interface Piece {
  readonly text: string;
  readonly start: number;
  readonly end: number;
  readonly baseline: number;
  readonly font: string;
  /** The width of a Chinese character. Recognised words behind a scan are drawn wider or narrower than high. */
  readonly size: number;
  readonly height: number;
}

/** A longer one stays as it was drawn: for each sign all words of its line are looked at. */
const MAX_LINE_PIECES = 500;
/** In parts of the size: what is narrower is no gap. */
const MIN_GAP = 0.1;
/** By so much a sign may stand in the text before its blank, since the other font is a little wider. */
const MAX_OVERLAP = 0.25;

/** Gives the text of the lines that are complete; `finishLine` gives what is left of the last one. */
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

  /** Gives the line so far where the piece doesn't stand on it. */
  function finishLineBefore(piece: Piece | undefined): string {
    const last = line.at(-1);
    if (!piece || !last) return isLineEnded ? finishLine() : '';
    const lower = piece.baseline < last.baseline ? piece : last;
    const distance = Math.abs(piece.baseline - last.baseline) / lower.height;
    // The engine errs about the lines of slanted text and of words on a scan that lies a little askew. It measures by the
    // height of the last text, so it also errs behind a small raised sign, and about a small text below a heading.
    const isLineEndCertain = isLineEnded && last.height > piece.height / 2;
    if (distance < (isLineEndCertain ? MIN_GAP : 0.5) && line.length <= MAX_LINE_PIECES) return '';
    const isBelowHeading = lower === piece && piece.height < last.height / 2;
    isLineEnded ||= distance > (isBelowHeading ? 0.5 : 1);
    return finishLine();
  }

  return {
    read(items: readonly DrawnText[]): string {
      let text = '';
      for (const item of items) {
        const pieces = splitIntoPieces(item);
        text += finishLineBefore(pieces[0]);
        for (const piece of pieces) line.push(piece);
        isLineEnded = item.hasEOL;
      }
      return text;
    },
    finishLine,
  };
}

const WIDE_LETTERS = /[\u2e80-\uff60]/g;

/** Chinese fonts have two widths of letters. Text that runs downwards or to the left lies nowhere, so it isn't moved. */
function splitIntoPieces({ str, dir, transform, width, height, fontName }: DrawnText): Piece[] {
  if (str === '') return [];
  const [across = 0, up = 0, slant = 0, upright = 0, x = 0, y = 0] = transform;
  const size = Math.hypot(across, up);
  const textStart = (across * x + up * y) / size;
  // The engine calls the blanks in a column "ltr".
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
    // It only leads to where the next sign belongs.
    if (isMoved && isBlank) continue;
    isMoved =
      !isBlank &&
      piece.end < end &&
      (putIntoBlank(orderedPieces, piece) || putBeforeLine(orderedPieces, piece));
    if (isMoved) continue;
    const hasBlank = isBlank || (orderedPieces.at(-1)?.text ?? ' ') === ' ';
    if (!hasBlank && isGap(end, piece.start, piece)) orderedPieces.push({ ...piece, text: ' ' });
    orderedPieces.push(piece);
    if (!isBlank) end = Math.max(end, piece.end);
  }
  return orderedPieces;
}

const isGap = (start: number, end: number, { size }: Piece) => end - start > MIN_GAP * size;

/** False where no blank was left for the sign. */
function putIntoBlank(orderedPieces: Piece[], latePiece: Piece): boolean {
  const blankIndex = orderedPieces.findIndex(({ text }, index) => {
    const before = orderedPieces[index - 1];
    const after = orderedPieces[index + 1];
    const isBehind = before && latePiece.start - before.end > -MAX_OVERLAP * latePiece.size;
    const isInBlank = text === ' ' && isBehind && after && isGap(latePiece.start, after.start, latePiece);
    // Recognised words behind a scan, which overlap, share a font.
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

/** At the beginning no blank shows, and another font has to tell such a sign from a text of its own. */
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
