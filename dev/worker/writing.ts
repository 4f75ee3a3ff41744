// Creates documents from Markdown: Word, PDF, Excel and text files.
import {
  Document,
  HeadingLevel,
  Packer,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx';
import { xlsx } from '../../host/common/testDocuments.ts';
import { WorkFailure } from './failure.ts';
import { type Block, blocksOf, plainTextOf, type Run } from './markdown.ts';
import { markdownToPdf } from './pdfPages.ts';

type Writer = (texts: readonly string[], signal: AbortSignal) => Promise<Buffer>;

const WRITERS_BY_FORMAT: Readonly<Record<string, Writer>> = {
  docx: createWordFile,
  pdf: markdownToPdf,
  // Leaves out empty cells. Otherwise, Excel would cut off a long text before an empty cell, and an amount of money
  // could lose its last digits.
  xlsx: async (texts) =>
    xlsx([{ name: '内容', rows: rowsOf(texts).map((cells) => cells.map((cell) => cell || null)) }]),
  // Begins with a byte order mark. Without this mark, Excel would read the file in another encoding.
  csv: async (texts) => Buffer.from(`\ufeff${rowsOf(texts).map(toCsvLine).join('\r\n')}\r\n`),
  md: async (texts) => Buffer.from(texts.join('\n\n')),
  txt: async (texts) => Buffer.from(blocksOf(texts).map(blockToText).join('\n')),
};

export async function writeDocument(
  texts: readonly string[],
  format: string,
  signal: AbortSignal,
): Promise<Buffer> {
  const write = WRITERS_BY_FORMAT[format];
  if (!write) throw new WorkFailure('unsupported_format');
  return write(texts, signal);
}

/**
 * Returns the rows of all tables, and one row for each line of other text. Replaces line breaks in cells with spaces:
 * Excel doesn't show line breaks, and two sums would look like one.
 */
const rowsOf = (texts: readonly string[]): readonly (readonly string[])[] =>
  blocksOf(texts).flatMap((block) =>
    block.kind === 'table'
      ? block.rows.map((cells) => cells.map((cell) => cell.replaceAll('\n', ' ')))
      : blockToText(block)
          .split('\n')
          .map((line) => [line]),
  );

const toCsvLine = (cells: readonly string[]) =>
  cells.map((cell) => `"${cell.replaceAll('"', '""')}"`).join(',');

function blockToText(block: Block): string {
  if (block.kind === 'table') return block.rows.map((cells) => cells.join('\t')).join('\n');
  const text = plainTextOf(block.runs);
  return block.kind === 'item' ? `${'  '.repeat(block.depth)}${block.mark || ' '} ${text}` : text;
}

const HEADING_LEVELS = Object.values(HeadingLevel);
const FONT = { ascii: 'Times New Roman', hAnsi: 'Times New Roman', eastAsia: '宋体' };

function createWordFile(texts: readonly string[]): Promise<Buffer> {
  const children = blocksOf(texts).map(toWordBlock);
  return Packer.toBuffer(
    new Document({
      styles: { default: { document: { run: { font: FONT, size: 24 } } } },
      sections: [{ children: children.length > 0 ? children : [new Paragraph('')] }],
    }),
  );
}

function toWordBlock(block: Block): Paragraph | Table {
  if (block.kind === 'table')
    return new Table({
      width: { size: 100, type: WidthType.PERCENTAGE },
      rows: block.rows.map(
        (cells) =>
          new TableRow({
            children: cells.map(
              (text) => new TableCell({ children: [new Paragraph({ children: toWordRuns({ text }) })] }),
            ),
          }),
      ),
    });
  const children = block.runs.flatMap(toWordRuns);
  if (block.kind === 'heading') return new Paragraph({ heading: HEADING_LEVELS[block.level - 1], children });
  if (block.kind === 'paragraph') return new Paragraph({ spacing: { after: 120, line: 360 }, children });
  const indent = { left: 420 * (block.depth + 1), hanging: block.mark ? 420 : 0 };
  const mark = block.mark ? [new TextRun(`${block.mark} `)] : [];
  return new Paragraph({ indent, children: [...mark, ...children] });
}

const toWordRuns = ({ text, ...looks }: Run): TextRun[] =>
  text.split('\n').map((line, index) => new TextRun({ ...looks, text: line, break: index === 0 ? 0 : 1 }));
