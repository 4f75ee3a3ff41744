// Background assistants that work on parts of a question. Each has a session of its own at the engine. Once the host has
// ended, only the turn knows which: that's why their ids are kept with it.
import { eventsOfType } from '../../../src/services/dsh/protocol/eventFields.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { askAgent } from '../host.ts';
import { notifyFailure } from '../notices.ts';
import type { AgentNews } from '../occasions.ts';

export const SPAWNING_TOOL = 'spawn_agent';
/** So long the host takes as a rule to begin a session. */
const SESSION_START_MS = 500;

/** At the end of the call, too, for one that was over sooner. */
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
