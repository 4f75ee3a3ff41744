// Creates and reads ids for lists of sources that arrive after their turn has ended. Such an id contains the turn's id.
// The page adds lists with any other id to the current turn.

const MAX_TURN_KEY_LENGTH = 80;

/**
 * Returns the id for a search for missing sources of a finished answer. Its results may arrive during the next turn.
 * `turnKey` is the turn's id, or an id that the page has chosen for its request.
 */
export function repairCallId(turnKey: string, queryNumber: number): string {
  const shortKey = turnKey.replace(/[^A-Za-z0-9._:-]/g, '').slice(0, MAX_TURN_KEY_LENGTH) || 'turn';
  return `${shortKey}-cr-${queryNumber}`;
}

/** Returns the `turnKey` for which `repairCallId` created the id, or null for any other id. */
export function repairedTurnIdOf(callId: string): string | null {
  return idBeforeSuffix(callId, /-cr-[0-9]+$/);
}

/** Returns the id for sources that the page gets only after their turn has ended. `batchNumber` begins at 1. */
export function lateSourcesTaskId(turnId: string, batchNumber: number): string {
  return `${turnId}-late-${batchNumber}`;
}

/** Returns the id of the turn to which the sources belong, or null if `taskId` doesn't contain it. */
export function turnIdOfSources(taskId: string): string | null {
  return idBeforeSuffix(taskId, /-(?:cr|late)-[0-9]+$/);
}

function idBeforeSuffix(id: string, suffix: RegExp): string | null {
  const suffixStart = id.search(suffix);
  return suffixStart === -1 ? null : id.slice(0, suffixStart);
}
