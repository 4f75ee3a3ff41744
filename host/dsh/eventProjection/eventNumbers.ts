// Numbers the events of a session without gaps, and remembers which inputs were already processed.
import { isWholeNumber } from '#shared/simpleValues.ts';
import type { ProjectionState } from './state.ts';

export function allocateSeq(state: Pick<ProjectionState, 'nextSeq'>): { readonly seq: number } {
  const seq = state.nextSeq;
  if (!isWholeNumber(seq, 1)) throw new Error(`projection allocator: invalid nextSeq ${seq}`);
  state.nextSeq = seq + 1;
  return { seq };
}

type ProcessedSources = Pick<ProjectionState, 'processedSourceSeqs'>;

/**
 * Returns the number of the first event that an input has produced, or -1 if it has produced no event. Returns
 * undefined if the input is new.
 */
export function allocatedSeqFor(state: ProcessedSources, sourceKey: string): number | undefined {
  return state.processedSourceSeqs.get(sourceKey);
}

export function recordAllocation(state: ProcessedSources, sourceKey: string, firstSeq: number): void {
  if (!state.processedSourceSeqs.has(sourceKey)) state.processedSourceSeqs.set(sourceKey, firstSeq);
}
