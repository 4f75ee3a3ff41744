// The professional work that the user can choose for a question. Masking is done on this computer. Everything else is
// done in the cloud, and may go on after the answer.
import { DSH_CAPABILITY_RULES } from '#shared/routeDecision.ts';
import { followFor } from '../activeWorkspace.ts';
import { changeDraft, draft } from '../conversation/draft.ts';
import type { EndedTurn } from '../pageEvents.ts';

/**
 * The capability for masking personal data. If the user chooses it, the draft contains `masking` instead of a
 * `capabilityId`.
 */
const MASKING_CAPABILITY = 'legal.file.desensitization';
/**
 * How long the page follows a conversation after its answer. If the model hasn't started the chosen cloud work, the
 * host does, and usually waits up to 6.5 minutes for the result.
 */
const FOLLOW_CLOUD_WORK_MS = 7 * 60_000;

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

/**
 * Follows the conversation after the answer: if the cloud work fails, the host may report the reason only once, and
 * only to a page that follows the conversation.
 */
export function followCloudWork({ conversation, turn }: EndedTurn): void {
  if (turn.choices?.capabilityId) followFor(conversation, FOLLOW_CLOUD_WORK_MS);
}
