// Background assistants that work on parts of a question. Each has a session of its own at the engine. Once the host has
// ended, only the turn knows which: that's why their ids are kept with it.
import type { SubAgentRun } from '../../../host/dsh/tools/toolServices.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { askAgent } from '../host.ts';
import { notifyFailure } from '../notices.ts';
import type { AgentNews } from '../occasions.ts';

export const SPAWNING_TOOL = 'spawn_agent';
/** So long the host may take to begin a session. */
const BEGINS_WITHIN_MS = 500;

/** At the end of the call, too, for one that began later. */
export function noteSubAgents({ conversation, news }: AgentNews): void {
  if (news.kind !== 'events') return;
  const keep = () => keepRuns(conversation).catch(notifyFailure);
  const isTold = (told: string) =>
    news.events.some(({ type, toolId }) => toolId === SPAWNING_TOOL && type === told);
  if (isTold('tool.started')) setTimeout(keep, BEGINS_WITHIN_MS);
  if (isTold('tool.completed')) void keep();
}

async function keepRuns(conversation: Conversation): Promise<void> {
  conversation.addSubAgents(await runsOf(conversation));
}

/** The session in which a call is worked on. */
export async function sessionOfCall(conversation: Conversation, callId: string): Promise<string | undefined> {
  const runs = [
    ...(await runsOf(conversation)),
    ...conversation.turns.flatMap(({ subAgents = [] }) => subAgents),
  ];
  return runs.find((run) => run.callId === callId)?.subSessionId;
}

async function runsOf({ id }: Conversation): Promise<readonly SubAgentRun[]> {
  const { runs } = await askAgent<{ runs: readonly SubAgentRun[] }>('spawnRuns', { sessionId: id });
  return runs;
}
