// Services with which a PC copies its conversations to the cloud, and asks what has changed in them.
import { isRecord, textOrEmpty } from '#shared/simpleValues.ts';
import { dataReply, errorReply, type ServiceGroup } from '../service.ts';
import {
  conversationsOf,
  createConversation,
  findConversation,
  incrementsAfter,
  recordTurn,
} from '../sync/conversations.ts';

/** At most this many changes are returned at once. The host asks for more, and has to request the rest separately. */
const MAX_PAGE_SIZE = 40;

/**
 * Services that take a conversation look it up with findConversation first and answer 404 when
 * there is none, so nothing is recorded or listed for a deleted conversation.
 */
export const conversations: ServiceGroup = {
  token: 'bearer',
  services: {
    'POST /morvelin/api/bank/agents/{agent}/conversations'({ state, body }) {
      const workspaceId = textOrEmpty(body.conversation_workspace_id);
      return { conversation_id: createConversation(state, textOrEmpty(body.title), workspaceId).id };
    },

    'POST /morvelin/api/bank/agents/conversations/{conversation}/recorded-turns'({
      state,
      pathParams,
      body,
    }) {
      const conversation = findConversation(state, pathParams.conversation);
      // An entry that is still in conversationsOf although findConversation gave nothing is
      // reported as deleted. An id without an entry gets the same 404 with a null code.
      if (!conversation) return notFoundReply(conversationsOf(state)[pathParams.conversation] !== undefined);
      // The question and its answer go in together as one turn. Metadata is always present, as {}
      // if the PC sent no record, whereas citations is left out unless the PC sent a list.
      const outcome = recordTurn(conversation, {
        question: textOrEmpty(body.user_content),
        answer: textOrEmpty(body.assistant_content),
        requestId: textOrEmpty(body.request_id),
        resultVersion: Number(body.result_version),
        digest: textOrEmpty(body.content_digest),
        extraFields: {
          metadata: isRecord(body.assistant_metadata) ? body.assistant_metadata : {},
          ...(Array.isArray(body.citations) ? { citations: body.citations } : {}),
        },
      });
      // A repeated turn counts as success: "accepted" and "duplicate" both give 200, so a PC can
      // resend after a lost reply. Every other ack gives 409, with the outcome still in the reply.
      return dataReply(outcome, ['accepted', 'duplicate'].includes(outcome.ack) ? 200 : 409);
    },

    'GET /morvelin/api/bank/agents/conversations/{conversation}/messages/increments'({
      state,
      pathParams,
      query,
    }) {
      const conversation = findConversation(state, pathParams.conversation);
      if (!conversation) return notFoundReply(conversationsOf(state)[pathParams.conversation] !== undefined);
      // A limit of 100 becomes 40, and a limit of 15 stays 15.
      const limit = Math.min(Number(query.get('limit')), MAX_PAGE_SIZE);
      return incrementsAfter(conversation, Number(query.get('after_sync_seq')), limit);
    },
  },
};

function notFoundReply(wasDeleted: boolean) {
  return errorReply(404, wasDeleted ? 'conversation_deleted' : null);
}
