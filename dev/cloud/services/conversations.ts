// Conversations that a PC mirrors, and what has changed in them since it looked last.
import { isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { refusal, type Subject, withData } from '../service.ts';
import {
  conversationsOf,
  findConversation,
  incrementsAfter,
  openConversation,
  recordTurn,
} from '../sync/conversations.ts';

/** Shorter than what is asked for, so that a PC has to go on asking. */
const MAX_PAGE = 40;

export const conversations: Subject = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/bank/agents/{agent}/conversations'({ state, body }) {
      const workspaceId = textOrEmpty(body.conversation_workspace_id);
      return { conversation_id: openConversation(state, textOrEmpty(body.title), workspaceId).id };
    },

    'POST /morvelin/api/bank/agents/conversations/{conversation}/recorded-turns'({ state, places, body }) {
      const conversation = findConversation(state, places.conversation);
      // The lookup can find nothing although the record still has an entry under this id. That is
      // taken for a deletion, while an id without an entry gets a 404 with no error code.
      if (!conversation) return missing(conversationsOf(state)[places.conversation] !== undefined);
      // An absent `result_version` reaches `recordTurn` as NaN, not as 0.
      const outcome = recordTurn(conversation, {
        question: textOrEmpty(body.user_content),
        answer: textOrEmpty(body.assistant_content),
        requestId: textOrEmpty(body.request_id),
        resultVersion: Number(body.result_version),
        digest: textOrEmpty(body.content_digest),
        more: {
          metadata: isRecord(body.assistant_metadata) ? body.assistant_metadata : {},
          ...(Array.isArray(body.citations) ? { citations: body.citations } : {}),
        },
      });
      // A duplicate counts as success, so a PC may send the same turn again without harm. Other
      // outcomes become a 409, and the outcome is still passed along for the answer.
      return withData(outcome, ['accepted', 'duplicate'].includes(outcome.ack) ? 200 : 409);
    },

    'GET /morvelin/api/bank/agents/conversations/{conversation}/messages/increments'({
      state,
      places,
      query,
    }) {
      const conversation = findConversation(state, places.conversation);
      if (!conversation) return missing(conversationsOf(state)[places.conversation] !== undefined);
      // A limit of 100 becomes 40, and one of 25 stays 25.
      const limit = Math.min(Number(query.get('limit')), MAX_PAGE);
      // Without `after_sync_seq` the number is 0, because `Number(null)` is 0.
      return incrementsAfter(conversation, Number(query.get('after_sync_seq')), limit);
    },
  },
};

/**
 * Both cases answer 404; the error code is what tells a deleted conversation from an unknown one.
 */
function missing(wasDeleted: boolean) {
  return refusal(404, wasDeleted ? 'conversation_deleted' : null);
}
