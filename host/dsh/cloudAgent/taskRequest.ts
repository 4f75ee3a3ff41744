// Asks the cloud for a task until it has answered. Where the answer gets lost, the cloud may work on it all the same:
// asked under the same id it tells so, and the user doesn't pay again.
import { createAwakeClock } from '../../common/awakeClock.ts';
import { type Clock, pause } from '../../common/clock.ts';
import { type CloudAgentDelegateInput, CloudAgentError, type CloudAgentHttpClient } from './client.ts';
import type { TaskAccess } from './taskAccess.ts';

const ASKED_FOR_MS = 60_000;
/** After that the user would ask for it once more, thinking that nothing is done. */
const ACCEPTED_WITHIN_MS = 500;

type AcceptedTask = Awaited<ReturnType<CloudAgentHttpClient['delegate']>>;

/** Fails at once where the cloud can't have got the request, or has refused it. */
export async function askUntilAnswered(
  access: Pick<TaskAccess, 'delegate'>,
  request: CloudAgentDelegateInput,
  {
    clock: given,
    intervalMs,
    onLate,
  }: { readonly clock: Clock; readonly intervalMs: number; readonly onLate: () => void },
): Promise<AcceptedTask & { readonly wasAskedAgain: boolean }> {
  const clock = createAwakeClock(given);
  let isTimeUp = false;
  const timers = [
    clock.setTimeout(onLate, ACCEPTED_WITHIN_MS),
    clock.setTimeout(() => {
      isTimeUp = true;
    }, ASKED_FOR_MS),
  ];
  try {
    for (let wasAskedAgain = false; ; wasAskedAgain = true) {
      try {
        return { ...(await access.delegate(request)), wasAskedAgain };
      } catch (error) {
        if (isTimeUp || !(error instanceof CloudAgentError)) throw error;
        // Once an answer got lost, others than the cloud may speak up: a gateway, or a sign-in that is being renewed.
        if (!error.mayBeDone && (!wasAskedAgain || error.kind === 'version-conflict')) throw error;
      }
      await pause(intervalMs, clock);
    }
  } finally {
    for (const timer of timers) clock.clearTimeout(timer);
  }
}
