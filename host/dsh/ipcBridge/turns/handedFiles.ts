// The files that each turn has handed over. One that nobody gets stands nowhere else, so the turn's end names it.
import { MISSING_FILES_NOTICE } from '../../../../src/services/dsh/protocol/bridgeTables.ts';
import { inTitleMarks } from '../../tools/fileTarget.ts';

/** Gives the names of those that nobody gets. */
type FindMissing = () => Promise<readonly string[]>;

export function createHandedFiles() {
  /** By turn, and by the record that tells of them: every view of the past tells of them again. */
  const turns = new Map<string, Map<number, FindMissing>>();
  const notices = new Map<string, string>();
  return {
    note(turnId: string, recordSeq: number, findMissing: FindMissing): void {
      const records = turns.get(turnId) ?? new Map<number, FindMissing>();
      if (!records.has(recordSeq)) turns.set(turnId, records.set(recordSeq, findMissing));
    },
    /**
     * For every view of the turn's end: since the last one, a file may have waited too long, or have been handed over after
     * all. Gives nothing to wait for where the turn has handed nothing over.
     */
    lookAgain(turnId: string): Promise<unknown> | null {
      const records = turns.get(turnId);
      if (!records) return null;
      return Promise.all([...records.values()].map((findMissing) => findMissing())).then((found) =>
        notices.set(turnId, noticeOfMissing([...new Set(found.flat())])),
      );
    },
    /** What the last look has found, in words for the user. */
    noticeOf: (turnId: string): string => notices.get(turnId) ?? '',
  };
}

const MAX_NAMED = 5;
const MAX_NAME_LENGTH = 60;

function noticeOfMissing(names: readonly string[]): string {
  if (names.length === 0) return '';
  const shown = names.slice(0, MAX_NAMED).map((name) => inTitleMarks(name, MAX_NAME_LENGTH));
  const count = names.length > MAX_NAMED ? `等 ${names.length} 份文件` : '';
  return `${MISSING_FILES_NOTICE}${shown.join('、')}${count}。可以请助手只把没交付的再交付一次，或换一种格式`;
}
