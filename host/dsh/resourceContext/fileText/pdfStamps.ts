// Finds scanned pages that have some text of their own. Data rooms and scanning apps print a line on each page, such as
// "downloaded by Zhang San, page 3", and copiers add page numbers. The text of the document itself is only in the picture.

/** Longer texts aren't stamps, even if other pages have the same lines, as in the receipts of a bank. */
const MAX_STAMP_LENGTH = 300;
const MAX_STAMP_LINES = 4;
/** Looking for pictures can take a second for each page. After this many stamps, the remaining pages count as text. */
const MAX_CHECKED_STAMPS = 20;
/** If none of the first pages with the same stamp has a large picture, all these pages count as text. */
const MAX_CHECKED_PAGES_PER_STAMP = 10;

/**
 * Returns the numbers of the pages that have a large picture and no text except a stamp. A stamp is a single line, or
 * lines that also stand on other pages; digits may differ. In a file of one page, any short text is a stamp.
 */
export async function findStampedScans(
  pageTexts: readonly string[],
  hasLargePicture: (pageNumber: number) => Promise<boolean>,
): Promise<ReadonlySet<number>> {
  const linesByPage = pageTexts.map((text) => new Set(text.split('\n').map(removeDigits).filter(Boolean)));
  const pageCountByLine = new Map<string, number>();
  for (const lines of linesByPage)
    for (const line of lines) pageCountByLine.set(line, (pageCountByLine.get(line) ?? 0) + 1);

  const pagesByStamp = new Map<string, number[]>();
  for (const [index, text] of pageTexts.entries()) {
    const lines = [...(linesByPage[index] ?? [])];
    const isShort = text.length <= MAX_STAMP_LENGTH && lines.length <= MAX_STAMP_LINES;
    const isAlone = lines.length === 1 || pageTexts.length === 1;
    if (text === '' || !isShort || !(isAlone || lines.every((line) => pageCountByLine.get(line) !== 1)))
      continue;
    const stamp = lines.join('\n');
    pagesByStamp.set(stamp, [...(pagesByStamp.get(stamp) ?? []), index + 1]);
  }

  const scans: number[] = [];
  for (const pageNumbers of [...pagesByStamp.values()].slice(0, MAX_CHECKED_STAMPS))
    for (const pageNumber of pageNumbers.slice(0, MAX_CHECKED_PAGES_PER_STAMP))
      if (await hasLargePicture(pageNumber)) {
        // One picture is enough for all pages with the same stamp.
        scans.push(...pageNumbers);
        break;
      }
  return new Set(scans);
}

const removeDigits = (line: string): string => line.replace(/[\d\s]+/g, '');
