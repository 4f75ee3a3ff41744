// Task ids that name the turn to which sources belong: whoever is told of sources without such an id takes them for
// those of the turn that runs.

const MAX_BASE_LENGTH = 80;

/**
 * For a search that repairs the citations of a finished answer: what it finds may come when the next turn runs.
 * `turnKey` is a turn's id, or the page's own name for what it wants repaired.
 */
export function repairCallId(turnKey: string, queryNumber: number): string {
  const base = turnKey.replace(/[^A-Za-z0-9._:-]/g, '').slice(0, MAX_BASE_LENGTH) || 'turn';
  return `${base}-cr-${queryNumber}`;
}

/** Null for any other call. */
export function repairedTurnOf(callId: string): string | null {
  return turnIn(callId, /-cr-[0-9]+$/);
}

/** For the sources of a turn whose end is known when they are told: its first, its second and so on. */
export function lateSourcesId(turnId: string, number: number): string {
  return `${turnId}-late-${number}`;
}

/** Null where the id names no turn. */
export function turnOfSources(taskId: string): string | null {
  return turnIn(taskId, /-(?:cr|late)-[0-9]+$/);
}

function turnIn(id: string, ending: RegExp): string | null {
  const at = id.search(ending);
  return at === -1 ? null : id.slice(0, at);
}
