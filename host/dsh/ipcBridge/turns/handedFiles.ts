// The files that each turn has handed over. One that nobody gets stands nowhere else, so the turn's end names it.
import { MISSING_FILES_NOTICE_START } from '../../../../src/services/dsh/protocol/bridgeTables.ts';
import { wrapInTitleMarks } from '../../tools/fileTarget.ts';

/** Gives the names of those that nobody gets. */
type FindMissing = () => Promise<readonly string[]>;

export function createHandedFiles() {
  /** By turn, and by the record that tells of them: every view of the past tells of them again. */
  const checksByTurn = new Map<string, Map<number, FindMissing>>();
  const noticeByTurn = new Map<string, string>();
  return {
    addCheck(turnId: string, recordSeq: number, findMissing: FindMissing): void {
      const checkBySeq = checksByTurn.get(turnId) ?? new Map<number, FindMissing>();
      if (!checkBySeq.has(recordSeq)) checksByTurn.set(turnId, checkBySeq.set(recordSeq, findMissing));
    },
    /**
     * For every view of the turn's end: since the last one, a file may have waited too long, or have been handed over after
     * all. Gives nothing to wait for where the turn has handed nothing over.
     */
    checkAgain(turnId: string): Promise<unknown> | null {
      const checkBySeq = checksByTurn.get(turnId);
      if (!checkBySeq) return null;
      return Promise.all([...checkBySeq.values()].map((findMissing) => findMissing())).then((missingNames) =>
        noticeByTurn.set(turnId, buildMissingNotice([...new Set(missingNames.flat())])),
      );
    },
    /** What the last look has found, in words for the user. */
    noticeOf: (turnId: string): string => noticeByTurn.get(turnId) ?? '',
  };
}

const MAX_NAMED_FILES = 5;
const MAX_NAME_LENGTH = 60;

function buildMissingNotice(names: readonly string[]): string {
  if (names.length === 0) return '';
  const shownNames = names.slice(0, MAX_NAMED_FILES).map((name) => wrapInTitleMarks(name, MAX_NAME_LENGTH));
  const countSuffix = names.length > MAX_NAMED_FILES ? `等 ${names.length} 份文件` : '';
  return `${MISSING_FILES_NOTICE_START}${shownNames.join('、')}${countSuffix}。可以请助手只把没交付的再交付一次，或换一种格式`;
}
