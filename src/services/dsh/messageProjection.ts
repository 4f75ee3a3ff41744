// Builds what the page shows of each turn from the events of a session: the answer, the thinking, the tool calls and
// how the turn ended.
import type { GateTerminal } from './messageProjection/turn.ts';

export * from './messageProjection/phase.ts';
export * from './messageProjection/projection.ts';
export type { RestoredTerminalInput } from './messageProjection/restoredTerminal.ts';
export {
  DSH_THINKING_RAW_BUFFER_CAP,
  DSH_THINKING_TEXT_MAX_LENGTH,
  type DshTurnView,
  sanitizeDshThinkingText,
} from './messageProjection/turn.ts';
export * from './messageProjection/workspaceEvidence.ts';

/**
 * Returns the final state of a turn after its citations were checked. "partial" means that some could not be verified.
 */
export function mapCitationGateOutcomeToTerminal(outcome: unknown): GateTerminal {
  return outcome === 'fail' ? 'partial' : 'completed';
}
