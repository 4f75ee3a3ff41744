// Professional work that the user has done in the cloud. It may go on after the answer that began it.
import { DSH_CAPABILITY_RULES } from '../../../src/services/dsh/routeDecision.ts';
import { changeDraft, draft } from '../conversation/draft.ts';
import { expectNews } from '../desk.ts';
import type { TurnNews } from '../occasions.ts';

/** Done on this computer. */
const NOT_IN_CLOUD = 'legal.file.desensitization';
/** So long the host waits for work that the model hasn't passed on by itself. */
const FALLBACK_LIMIT_MS = 7 * 60_000;

export const capabilities = DSH_CAPABILITY_RULES.filter(({ capabilityId }) => capabilityId !== NOT_IN_CLOUD);

export const chosenCapability = () =>
  capabilities.find(({ capabilityId }) => capabilityId === draft.value.choices?.capabilityId);

export function chooseCapability(capabilityId: string | undefined): void {
  changeDraft({ choices: { ...draft.value.choices, capabilityId } });
}

/** Its file is told of once, and only to who listens. */
export function awaitFiles({ conversation, turn }: TurnNews): void {
  if (turn.choices?.capabilityId) expectNews(conversation, FALLBACK_LIMIT_MS);
}
