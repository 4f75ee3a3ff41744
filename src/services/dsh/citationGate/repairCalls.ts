// Task ids that name the turn to which sources belong: whoever is told of sources without such an id takes them for
// those of the turn that runs.

const MAX_TURN_KEY_LENGTH = 80;

/**
 * For a search that repairs the citations of a finished answer: what it finds may come when the next turn runs.
 * `turnKey` is a turn's id, or the page's own name for what it wants repaired.
 */
export function repairCallId(turnKey: string, queryNumber: number): string {
  const shortKey = turnKey.replace(/[^A-Za-z0-9._:-]/g, '').slice(0, MAX_TURN_KEY_LENGTH) || 'turn';
  return `${shortKey}-cr-${queryNumber}`;
}

/** Null for any other call. */
export function repairedTurnIdOf(callId: string): string | null {
  return turnIdBefore(callId, /-cr-[0-9]+$/);
}

/** For the sources of a turn whose end is known when they are told: its first, its second and so on. */
export function lateSourcesTaskId(turnId: string, batchNumber: number): string {
  return `${turnId}-late-${batchNumber}`;
}

/** Null where the id names no turn. */
export function turnIdOfSources(taskId: string): string | null {
  return turnIdBefore(taskId, /-(?:cr|late)-[0-9]+$/);
}

function turnIdBefore(id: string, suffix: RegExp): string | null {
  const suffixStart = id.search(suffix);
  return suffixStart === -1 ? null : id.slice(0, suffixStart);
}
