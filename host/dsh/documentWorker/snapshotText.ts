// Turns a document that the worker has read into plain text.
import { isRecord, toText } from '#shared/simpleValues.ts';

export interface SnapshotText {
  readonly text: string;
  readonly parser: string;
  readonly blockCount: number;
  readonly tableCount: number;
}

/** Returns the text of all blocks, followed by the tables with one line for each row. */
export function renderSnapshotText(snapshot: unknown): SnapshotText {
  const { parser, blocks, tables } = isRecord(snapshot) ? snapshot : {};
  const blockList = listOf(blocks);
  const tableList = listOf(tables);
  const texts = blockList.flatMap((block) =>
    isRecord(block) && typeof block.text === 'string' && block.text !== '' ? [block.text] : [],
  );
  const rows = tableList.flatMap((table) =>
    isRecord(table) ? listOf(table.rows).filter(Array.isArray) : [],
  );
  return {
    text: [...texts, ...rows.map((cells) => cells.map(toText).join(' | '))].join('\n'),
    parser: typeof parser === 'string' ? parser : 'unknown',
    blockCount: blockList.length,
    tableCount: tableList.length,
  };
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
