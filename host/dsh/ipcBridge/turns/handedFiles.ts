// The files that each turn has handed over. One that couldn't be taken stands nowhere else, so the turn's end names it.
import path from 'node:path';
import { cutText } from '../../../../src/services/dsh/text.ts';
import { withoutTitleMarks } from '../../tools/fileTarget.ts';

export interface HandedFile {
  readonly name: string;
  /** Saved, about to be, or waiting for the user. */
  readonly isTaken: boolean;
  /** The agent may hand over once more what was taken before. */
  readonly isNew: boolean;
}

type HandedFiles = readonly HandedFile[];

/** Without a look at them: those that were taken before stay taken. */
export const refusedFiles = (files: readonly { readonly path: string }[]): HandedFiles =>
  files.map((file) => ({ name: path.basename(file.path), isTaken: false, isNew: false }));

export function createHandedFiles() {
  /** By turn, and by the record that tells of them: every view of the past tells of them again. */
  const turns = new Map<string, Map<number, HandedFiles | Promise<HandedFiles>>>();
  return {
    /** They are settled once each is checked. */
    note(turnId: string, recordSeq: number, files: HandedFiles | Promise<HandedFiles>): void {
      const records = turns.get(turnId) ?? new Map<number, HandedFiles | Promise<HandedFiles>>();
      if (records.has(recordSeq)) return;
      turns.set(turnId, records.set(recordSeq, files));
      if (files instanceof Promise) void files.then((settled) => records.set(recordSeq, settled));
    },
    /** What the user is told of those that he doesn't get, or nothing; a promise until all of them are settled. */
    noticeOf(turnId: string): string | Promise<unknown> {
      const records = [...(turns.get(turnId)?.values() ?? [])];
      if (records.some((files) => files instanceof Promise)) return Promise.all(records);
      // The last of each name: a broken file may have been followed by a good one.
      const taken = new Map<string, boolean>();
      for (const { name, isTaken, isNew } of (records as HandedFiles[]).flat())
        if (isNew || !taken.has(name)) taken.set(name, isTaken);
      return noticeOfRefused([...taken.keys()].filter((name) => !taken.get(name)));
    },
  };
}

const MAX_NAMED = 5;
const MAX_NAME_LENGTH = 60;

function noticeOfRefused(names: readonly string[]): string {
  if (names.length === 0) return '';
  const shown = names
    .slice(0, MAX_NAMED)
    .map((name) => `《${cutText(withoutTitleMarks(name), MAX_NAME_LENGTH)}》`);
  const count = names.length > MAX_NAMED ? `等 ${names.length} 份文件` : '';
  return `没有交付${shown.join('、')}${count}。可以请助手再交付一次，或换一种格式`;
}
