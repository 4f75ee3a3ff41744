// Gives the elements of Office files their usual XML prefixes. Some programs write <ns0:p> or <x:row> instead of <w:p>
// and <row>: only the address of the namespace says what a prefix means. Works without Node, because the page also uses
// this code to show Word files.

/** The usual prefixes. The addresses are shortened by `shortenAddress`. */
const PREFIX_BY_NAMESPACE: ReadonlyMap<string, string> = new Map([
  ['package/relationships', ''],
  ['package/content-types', ''],
  ['spreadsheetml/main', ''],
  ['officeDocument/relationships', 'r'],
  ['officeDocument/math', 'm'],
  ['wordprocessingml/main', 'w'],
  ['presentationml/main', 'p'],
  ['drawingml/main', 'a'],
  ['drawingml/chart', 'c'],
  ['drawingml/diagram', 'dgm'],
  ['drawingml/wordprocessingDrawing', 'wp'],
  ['drawingml/spreadsheetDrawing', 'xdr'],
  ['markup-compatibility', 'mc'],
  ['http://schemas.microsoft.com/office/word/2010/wordml', 'w14'],
  ['http://schemas.microsoft.com/office/word/2010/wordprocessingShape', 'wps'],
  ['http://schemas.microsoft.com/office/word/2010/wordprocessingGroup', 'wpg'],
  ['http://schemas.microsoft.com/office/word/2010/wordprocessingCanvas', 'wpc'],
  ['urn:schemas-microsoft-com:vml', 'v'],
  ['urn:schemas-microsoft-com:office:office', 'o'],
]);

/** Removes what differs between the two variants of the file format ("transitional" and "strict"). */
const shortenAddress = (address: string) =>
  address.replace(/^http:\/\/(?:schemas\.openxmlformats\.org|purl\.oclc\.org\/ooxml)\/|\/2006(?=\/|$)/g, '');

const DECLARATIONS = /xmlns(?::([\w.-]+))?\s*=\s*(?:"([^"<]*)"|'([^'<]*)')/g;
const PIECE_LENGTH = 1024 * 1024;

/** Returns the XML unchanged if it has the usual prefixes. */
export function renameXmlPrefixes(xml: string): string {
  const newPrefixes = new Map<string, string>();
  for (const [, prefix = '', doubleQuoted, address = doubleQuoted ?? ''] of xml.matchAll(DECLARATIONS)) {
    // If a prefix is declared several times, the outermost declaration counts.
    if (!newPrefixes.has(prefix))
      newPrefixes.set(prefix, PREFIX_BY_NAMESPACE.get(shortenAddress(address)) ?? prefix);
  }
  if ([...newPrefixes].every(([prefix, newPrefix]) => prefix === newPrefix)) return xml;
  const renameTag = createTagRenamer(newPrefixes);
  // Goes on piece by piece. Replacing all tags at once would take much more memory if the part is large.
  const pieces: string[] = [];
  for (let start = 0; start < xml.length; ) {
    const nextTag = xml.indexOf('<', start + PIECE_LENGTH);
    const end = nextTag === -1 ? xml.length : nextTag;
    pieces.push(xml.slice(start, end).replace(/<[^<>]+/g, renameTag));
    start = end;
  }
  return pieces.join('');
}

function createTagRenamer(newPrefixes: ReadonlyMap<string, string>) {
  const withColon = (prefix: string) => (prefix === '' ? '' : `${prefix}:`);
  const rename = (whole: string, before: string, prefix = '') => {
    const newPrefix = newPrefixes.get(prefix);
    return newPrefix === undefined ? whole : before + withColon(newPrefix);
  };
  return (tag: string): string => {
    const renamed = tag
      .replace(/^(<\/?)(?:([\w.-]+):)?(?=\w)/, rename)
      .replace(/(\s)([\w.-]+):(?=[\w.-]+\s*=)/g, rename);
    return renamed.includes('xmlns') ? renameDeclarations(renamed, newPrefixes) : renamed;
  };
}

/** Declares the new prefixes, each only once: the old tag may already declare the usual prefix, too. */
function renameDeclarations(tag: string, newPrefixes: ReadonlyMap<string, string>): string {
  const declared = new Set<string>();
  return tag.replace(DECLARATIONS, (declaration, prefix = '') => {
    const newPrefix = newPrefixes.get(prefix) ?? prefix;
    if (declared.has(newPrefix)) return '';
    declared.add(newPrefix);
    const name = newPrefix === '' ? 'xmlns' : `xmlns:${newPrefix}`;
    return name + declaration.slice(declaration.indexOf('='));
  });
}
