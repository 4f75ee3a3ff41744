// The rows that show a turn's tool calls and cloud tasks to the user, each with its status and duration.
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
  /** Null if the row's first event already reported its end. */
  readonly runningSinceMs: number | null;
}

/** The rows by their keys, in the order in which the rows first appeared. */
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

/** A row keeps its summary when its tool call ends, unless the call failed with a more specific reason than 失败. */
function nextSummary(previousSummary: string, { kind, status, summary }: TraceEntry): string {
  if (kind === 'cloud') return summary || previousSummary;
  if (status === 'running') return previousSummary || summary;
  return status === 'failed' && summary !== GENERIC_FAILURE ? summary : previousSummary;
}

/** Ends all rows that are still running, because their turn has ended. */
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
