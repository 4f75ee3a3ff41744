/*
 * Guards the code that handles texts from outside, such as questions, pleadings, file paths and
 * Office files, against input that makes it extremely slow. Each case pairs the pieces to repeat
 * with a function that passes the repeated text to the code under test. The loop at the end turns
 * every case into a test, and the results of the calls are ignored, since only the growth of the
 * time counts.
 */
import { test } from 'node:test';
import { extractCitedArticles } from '#shared/citationGate/extract.ts';
import { assertLinearForRepeats } from '../common/testSpeed.ts';
import { areSameNames, partiesIn } from './elementIndictment/parties.ts';
import { createResourceContextStore } from './resourceContext/contextStore.ts';
import { createNameDistinguisher } from './resourceContext/fileNames.ts';
import { planUtf8Segments } from './resourceContext/fileText/longDocument.ts';
import { insertFieldTexts } from './resourceContext/fileText/readerProcess/docxFields.ts';
import {
  markHiddenAndStruckText,
  replaceStruckText,
  strikeThroughInMarkdown,
} from './resourceContext/fileText/readerProcess/docxHiddenText.ts';
import { simplifyMarkup } from './resourceContext/fileText/readerProcess/docxMarkup.ts';
import { createValueFormatter } from './resourceContext/fileText/readerProcess/xlsxFormats.ts';
import { renameXmlPrefixes } from './resourceContext/fileText/readerProcess/xmlPrefixes.ts';
import { mutateChatCompletionsBody } from './resourceContext/modelCalls/modelCallRewriting.ts';

/**
 * A minimal form field for a party, whose label means "plaintiff". The case for party names
 * supplies its value under the same `field_id`.
 */
const NAME_FIELD = {
  field_id: 'name',
  label: '原告',
  group_label: '',
  input_type: 'text',
  options: [],
  required: true,
  section: '',
  semantic_kind: '',
  table_index: 0,
};
/**
 * Shared by all runs of the file marker case, so creating it isn't part of the measured time.
 */
const contextStore = createResourceContextStore();

/**
 * With these two, the case for Word fields builds one complete field around the repeated text and
 * then adds the same text again behind it. The text is thus tried both inside and outside a field.
 */
const fieldBegin = '<w:fldChar w:fldCharType="begin"/>';
const fieldEnd = '<w:fldChar w:fldCharType="end"/>';

/**
 * Long texts that repeat a few characters can make a regular expression extremely slow. For each of its `pieces`, a
 * case calls `work` with a text that repeats the piece. `length` is the length of the text.
 */
const CASES: readonly (readonly [
  what: string,
  pieces: readonly string[],
  length: number,
  work: (run: string) => unknown,
])[] = [
  [
    'file markers in a question',
    ['[morvelin-local-file ', '[morvelin-local-file:v2 '],
    400_000,
    (run) =>
      mutateChatCompletionsBody(
        Buffer.from(JSON.stringify({ messages: [{ role: 'user', content: run }] })),
        contextStore,
      ),
  ],
  [
    'names of parties in a pleading',
    ['\u0301\u0316'],
    100_000,
    (run) => {
      // The name consists of combining marks alone, in pairs that are the reverse of Unicode's
      // canonical order. Normalizing such a text means reordering one single run of 100,000 marks,
      // which is slow if done naively.
      const parties = partiesIn([NAME_FIELD], { name: run });
      areSameNames(parties, parties);
    },
  ],
  [
    'the name of a law inside the name of another law',
    ['\u0301\u0316'],
    100_000,
    (run) => extractCitedArticles(`《关于《${run}》的解释》第一条`),
  ],
  [
    'folders in the path of a file',
    ['/', 'a/'],
    20_000,
    (run) => {
      // At full length, the piece `a/` gives 10,000 nested folders, and `/` gives 20,000 empty
      // folder names.
      const file = { id: '', name: 'a.txt', relative_path: `${run}a.txt`, area: 'my_file' } as const;
      createNameDistinguisher([file])(file);
    },
  ],
  [
    'splitting a long text into segments',
    ['1', '1 ', '1,', 'a'],
    400_000,
    (run) => planUtf8Segments(run, 65_536),
  ],
  [
    'number formats of a workbook',
    ['[', "'", '\\'],
    100_000,
    (run) =>
      createValueFormatter({
        styles: `<numFmt numFmtId="200" formatCode="${run}"/><cellXfs><xf numFmtId="200"/></cellXfs>`,
        workbook: '',
      }),
  ],
  [
    'prefixes of an Office file',
    [' xmlns:a="', ' xmlns', ' a:b', '<a:', '<a:b a:c="', '<a:b xmlns:a="urn:a"'],
    200_000,
    (run) =>
      renameXmlPrefixes(`<a:p xmlns:a="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${run}`),
  ],
  [
    'fields of a Word file',
    [fieldBegin, fieldEnd, '<w:fldChar>', '<w:instrText>', '\\o ', '\\s ', '\\* MERGEFORMAT ', '(', ' '],
    200_000,
    (run) => insertFieldTexts(`${fieldBegin}<w:instrText>EQ \\o(□,${run}</w:instrText>${fieldEnd}${run}`),
  ],
  [
    'formatting in a Word file',
    ['<w:rPr>', '<w:pPr/>', '<m:oMath>', '<o:OLEObject ', '<w:br ', '<w:br/'],
    200_000,
    simplifyMarkup,
  ],
  [
    'struck-through text in a Word file',
    ['<w:r>', '<w:p>', '<w:r><w:strike/><w:t>', '\ufdd0', '\ufdd1\ufdd0', ' ', 'a '],
    200_000,
    (run) => {
      markHiddenAndStruckText(`<w:strike/>${run}`, '');
      // The two marker characters enclose the text here, while the pieces contain them too. This
      // covers markers that are repeated without an end, and ones that close and reopen at once.
      replaceStruckText(`\ufdd0${run}\ufdd1`, strikeThroughInMarkdown);
    },
  ],
];

// The description becomes part of the test's name, so a failure tells which kind of text has
// become slow.
for (const [what, pieces, length, work] of CASES)
  test(`the time grows only linearly with the text: ${what}`, () =>
    assertLinearForRepeats(pieces, length, work));
