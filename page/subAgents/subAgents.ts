// Finds the sub-agents, which work on parts of a question. Each has its own session in the engine. The ids of these
// sessions are saved with the turn, because the host doesn't save them.
import { eventsOfType } from '#shared/protocol/eventFields.ts';
import { notifyFailure } from '../common/notices.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { askAgent } from '../host.ts';
import type { AgentNews } from '../pageEvents.ts';

export const SPAWNING_TOOL = 'spawn_agent';
/** How long it usually takes until the session of a new sub-agent exists. */
const SESSION_START_MS = 500;

/**
 * Asks the host for new sub-agents shortly after a call has started, so that the user can watch them. Asks again when
 * the call has ended, because the first request may have come too early.
 */
export function handleSubAgentEvents({ conversation, news }: AgentNews): void {
  if (news.kind !== 'events') return;
  const { events } = news;
  const hasSpawnEvent = (type: 'tool.started' | 'tool.completed') =>
    eventsOfType(events, type).some(({ toolId }) => toolId === SPAWNING_TOOL);
  if (hasSpawnEvent('tool.started')) updateSubAgentsSoon(conversation);
  if (hasSpawnEvent('tool.completed')) updateSubAgents(conversation).catch(notifyFailure);
}

function updateSubAgentsSoon(conversation: Conversation): void {
  setTimeout(() => updateSubAgents(conversation).catch(notifyFailure), SESSION_START_MS);
}

async function updateSubAgents(conversation: Conversation): Promise<void> {
  const sessionId = conversation.id;
  if (sessionId === null) return;
  const { runs } = await askAgent('spawnRuns', { sessionId });
  const startedRuns = runs.filter(({ subSessionId }) => subSessionId !== '');
  conversation.addSubAgents(startedRuns);
  if (startedRuns.length < runs.length) updateSubAgentsSoon(conversation);
}
