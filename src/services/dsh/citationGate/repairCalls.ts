// The searches that repair the citations of a finished answer. Their ids begin with its turn's: what they find may come
// when the next turn runs.

const MAX_BASE_LENGTH = 80;

/** `turnKey` is a turn's id, or the page's own name for what it wants repaired. */
export function repairCallId(turnKey: string, queryNumber: number): string {
  const base = turnKey.replace(/[^A-Za-z0-9._:-]/g, '').slice(0, MAX_BASE_LENGTH) || 'turn';
  return `${base}-cr-${queryNumber}`;
}

/** Null for any other call. */
export function repairedTurnOf(callId: string): string | null {
  const suffix = callId.search(/-cr-[0-9]+$/);
  return suffix === -1 ? null : callId.slice(0, suffix);
}
