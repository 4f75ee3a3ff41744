// The trace rows of one turn, each followed from its first event to its end with the time that it took.
import {
  GENERIC_FAILURE,
  isQuotaRejectedToolCompleted,
  projectTraceEvent,
  type TraceEntry,
} from '../safeTraceProjection.ts';

export interface TraceTimelineRow extends TraceEntry {
  readonly durationMs: number | null;
}

interface TimedRow {
  readonly row: TraceTimelineRow;
  /** Null for a row that was never seen running. */
  readonly runningSinceMs: number | null;
}

/** By row key, in order of first event. */
export type TraceTimeline = Map<string, TimedRow>;

export function upsertTraceEntry(
  timeline: TraceTimeline,
  event: unknown,
  context: { readonly sessionId: string; readonly turnId: string },
  now: () => number,
): void {
  const entry = projectTraceEvent(event, context);
  if (entry === null) return;
  if (isQuotaRejectedToolCompleted(event)) {
    timeline.delete(entry.key);
    return;
  }
  const { row, runningSinceMs } = timeline.get(entry.key) ?? {
    row: { ...entry, summary: '', durationMs: null },
    runningSinceMs: entry.status === 'running' ? now() : null,
  };
  const timedRow = { row: { ...row, summary: nextSummary(row.summary, entry) }, runningSinceMs };
  timeline.set(entry.key, entry.status === 'running' ? timedRow : endRow(timedRow, entry.status, now));
}

/** A call that has ended says more than its status only where it failed for a reason that the user can act on. */
function nextSummary(previousSummary: string, { kind, status, summary }: TraceEntry): string {
  if (kind === 'cloud') return summary || previousSummary;
  if (status === 'running') return previousSummary || summary;
  return status === 'failed' && summary !== GENERIC_FAILURE ? summary : previousSummary;
}

/** Ends what still runs when the turn ends. */
export function settleRunningTraceEntries(
  timeline: TraceTimeline,
  status: 'done' | 'failed',
  now: () => number,
): void {
  for (const [key, timedRow] of timeline)
    if (timedRow.row.status === 'running') timeline.set(key, endRow(timedRow, status, now));
}

function endRow({ row, runningSinceMs }: TimedRow, status: 'done' | 'failed', now: () => number) {
  const endsNow = row.status === 'running' && runningSinceMs !== null;
  const durationMs = endsNow ? Math.max(0, now() - runningSinceMs) : row.durationMs;
  return { row: { ...row, status, durationMs }, runningSinceMs };
}
