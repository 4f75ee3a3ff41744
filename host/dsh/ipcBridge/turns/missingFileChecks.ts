// Stores the checks that find out which files of a turn the user didn't get, and creates the notice that names these
// files at the end of the turn.
import { MISSING_FILES_NOTICE_START } from '#shared/protocol/bridgeTables.ts';
import { wrapInTitleMarks } from '../../tools/fileTarget.ts';

/** Returns the names of the files that the user doesn't get. */
type FindMissing = () => Promise<readonly string[]>;

export function createMissingFileChecks() {
  /**
   * The checks, by turn id and by the number of the event that reported the files. The same event is reported again for
   * each page that opens the conversation.
   */
  const checksByTurn = new Map<string, Map<number, FindMissing>>();
  const noticeByTurn = new Map<string, string>();
  return {
    addCheck(turnId: string, recordSeq: number, findMissing: FindMissing): void {
      const checkBySeq = checksByTurn.get(turnId) ?? new Map<number, FindMissing>();
      if (!checkBySeq.has(recordSeq)) checksByTurn.set(turnId, checkBySeq.set(recordSeq, findMissing));
    },
    /**
     * Call this each time the turn's end is shown, because the result changes when files expire or are handed over
     * again. Returns null if the turn has handed over no files.
     */
    runChecks(turnId: string): Promise<unknown> | null {
      const checkBySeq = checksByTurn.get(turnId);
      if (!checkBySeq) return null;
      return Promise.all([...checkBySeq.values()].map((findMissing) => findMissing())).then((missingNames) =>
        noticeByTurn.set(turnId, buildMissingNotice([...new Set(missingNames.flat())])),
      );
    },
    /** Returns the notice from the last check. Empty if no file is missing. */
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
