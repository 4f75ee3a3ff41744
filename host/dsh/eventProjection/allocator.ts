// Numbers the events of a session without gaps and remembers which sources have been projected.
import { isWholeNumber } from '../../../src/services/dsh/text.ts';
import type { ProjectionState } from './state.ts';

export function allocateSeq(state: Pick<ProjectionState, 'nextSeq'>): { readonly seq: number } {
  const seq = state.nextSeq;
  if (!isWholeNumber(seq, 1)) throw new Error(`projection allocator: invalid nextSeq ${seq}`);
  state.nextSeq = seq + 1;
  return { seq };
}

type ProcessedSources = Pick<ProjectionState, 'processedSourceSeqs'>;

/** The first number that the source was given, -1 where it produced nothing, undefined for a new source. */
export function allocatedSeqFor(state: ProcessedSources, sourceKey: string): number | undefined {
  return state.processedSourceSeqs.get(sourceKey);
}

export function recordAllocation(state: ProcessedSources, sourceKey: string, firstSeq: number): void {
  if (!state.processedSourceSeqs.has(sourceKey)) state.processedSourceSeqs.set(sourceKey, firstSeq);
}
