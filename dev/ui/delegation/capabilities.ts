// Professional work that the user asks for. All but masking is done in the cloud, and may go on after the answer that
// began it.
import { DSH_CAPABILITY_RULES } from '../../../src/services/dsh/routeDecision.ts';
import { changeDraft, draft } from '../conversation/draft.ts';
import { followFor } from '../desk.ts';
import type { EndedTurn } from '../occasions.ts';

/** Done on this computer, with settings of its own. */
const MASKING_CAPABILITY = 'legal.file.desensitization';
/** So long the host waits for work that the model hasn't passed on by itself. */
const FALLBACK_LIMIT_MS = 7 * 60_000;

export function chosenCapability() {
  const { capabilityId, masking } = draft.value.choices ?? {};
  const chosen = masking ? MASKING_CAPABILITY : capabilityId;
  return DSH_CAPABILITY_RULES.find((rule) => rule.capabilityId === chosen);
}

export function chooseCapability(chosen: string | undefined): void {
  const { capabilityId: _, masking: __, ...others } = draft.value.choices ?? {};
  const choice =
    chosen === MASKING_CAPABILITY ? { masking: { maskChar: '*' } as const } : { capabilityId: chosen };
  changeDraft({ choices: { ...others, ...choice } });
}

/** Why nothing came of it may be told once only, and to who listens. */
export function expectCloudFiles({ conversation, turn }: EndedTurn): void {
  if (turn.choices?.capabilityId) followFor(conversation, FALLBACK_LIMIT_MS);
}
