// Background assistants that work on parts of a question. Each has a session of its own at the engine. Once the host has
// ended, only the turn knows which: that's why their ids are kept with it.
import { eventsOf } from '../../../src/services/dsh/protocol/eventFields.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { askAgent } from '../host.ts';
import { notifyFailure } from '../notices.ts';
import type { AgentNews } from '../occasions.ts';

export const SPAWNING_TOOL = 'spawn_agent';
/** So long the host takes as a rule to begin a session. */
const BEGINS_WITHIN_MS = 500;

/** At the end of the call, too, for one that was over sooner. */
export function noteSubAgents({ conversation, news }: AgentNews): void {
  if (news.kind !== 'events') return;
  const { events } = news;
  const isTold = (type: 'tool.started' | 'tool.completed') =>
    eventsOf(events, type).some(({ toolId }) => toolId === SPAWNING_TOOL);
  if (isTold('tool.started')) keepRunsSoon(conversation);
  if (isTold('tool.completed')) keepRuns(conversation).catch(notifyFailure);
}

function keepRunsSoon(conversation: Conversation): void {
  setTimeout(() => keepRuns(conversation).catch(notifyFailure), BEGINS_WITHIN_MS);
}

async function keepRuns(conversation: Conversation): Promise<void> {
  const sessionId = conversation.id;
  if (sessionId === null) return;
  const { runs } = await askAgent('spawnRuns', { sessionId });
  const begun = runs.filter(({ subSessionId }) => subSessionId !== '');
  conversation.addSubAgents(begun);
  if (begun.length < runs.length) keepRunsSoon(conversation);
}
