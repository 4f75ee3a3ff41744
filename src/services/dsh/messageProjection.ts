// The view of a conversation: the events of one session as turns with an answer, thinking, tool calls and how
// they ended, and the rules by which a turn is described to the user.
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

/** The terminal that a turn gets from what the citation gate found. */
export function mapCitationGateOutcomeToTerminal(outcome: unknown): GateTerminal {
  return outcome === 'fail' ? 'partial' : 'completed';
}
