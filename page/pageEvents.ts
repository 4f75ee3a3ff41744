// Events to which the parts of the page can subscribe. Most listeners are added in `pageParts.ts`.
import type { DshBridgeStreamEvent } from '#shared/protocol/bridgeTables.ts';
import type { Conversation } from './conversation/conversation.ts';
import type { Question, ShownTurn } from './conversation/question.ts';
import type { Workspace } from './workspace/workspaces.ts';

/** An event from the host. The listeners get it before the conversation itself handles it. */
export interface AgentNews {
  readonly conversation: Conversation;
  readonly news: DshBridgeStreamEvent;
}

export interface EndedTurn {
  readonly conversation: Conversation;
  readonly turn: ShownTurn;
}

type Listener<News> = (news: News) => unknown;

export const pageEvents = {
  agentNews: createEvent<AgentNews>(),
  /** The question is sent when all listeners have finished. If a listener fails, the user gets the question back. */
  questionAsked: createEvent<Question>(),
  /** If a turn ends while the page isn't following its conversation, the event comes when the page follows it again. */
  turnEnded: createEvent<EndedTurn>(),
  /** Emitted when the user opens an existing conversation, but not when he begins a new one. */
  conversationOpened: createEvent<Conversation>(),
  /** Emitted before the saved turns are deleted. If a listener fails, the conversation stays in the list. */
  conversationDeleted: createEvent<{ readonly id: string }>(),
  /** The workspace that was opened, or null if there is none. Also emitted during the sign-in. */
  workspaceChanged: createEvent<Workspace | null>(),
};

function createEvent<News>() {
  const listeners: Listener<News>[] = [];
  return {
    subscribe: (listener: Listener<News>): void => void listeners.push(listener),
    /** Calls all listeners, even if one fails. Then throws the first error. */
    async emit(news: News): Promise<void> {
      const outcomes = await Promise.allSettled(listeners.map(async (listener) => listener(news)));
      const failed = outcomes.find(({ status }) => status === 'rejected');
      if (failed) throw (failed as PromiseRejectedResult).reason;
    },
  };
}
