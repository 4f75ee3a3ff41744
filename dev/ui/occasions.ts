// What happens to the user's work, for whatever wants to hear of it. The listeners are put in by places.ts.
import type { DshBridgeStreamEvent } from '../../src/services/dsh/protocol/bridgeTables.ts';
import type { Conversation } from './conversation/conversation.ts';
import type { Question, ShownTurn } from './conversation/question.ts';
import type { Workspace } from './workspace/workspaces.ts';

/** As the host tells it, before the conversation has made turns of it. */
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
  /** It isn't sent before everybody is done with it, and comes back where a listener fails. */
  questionAsked: createEvent<Question>(),
  /** Told once for each turn, also for one that has ended while nobody looked. */
  turnEnded: createEvent<EndedTurn>(),
  /** One that there was before, not a new one. */
  conversationOpened: createEvent<Conversation>(),
  /** While its turns can still be read. It stays when a listener fails. */
  conversationDeleted: createEvent<{ readonly id: string }>(),
  /** Null when there is none. Also told when the user has signed in. */
  workspaceChanged: createEvent<Workspace | null>(),
};

function createEvent<News>() {
  const listeners: Listener<News>[] = [];
  return {
    subscribe: (listener: Listener<News>): void => void listeners.push(listener),
    /** Every listener hears it, even where one fails; the first failure is thrown in the end. */
    async emit(news: News): Promise<void> {
      const outcomes = await Promise.allSettled(listeners.map(async (listener) => listener(news)));
      const failed = outcomes.find(({ status }) => status === 'rejected');
      if (failed) throw (failed as PromiseRejectedResult).reason;
    },
  };
}
