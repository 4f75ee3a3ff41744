// The allowed fields and the rules for the requests of each channel. The rules are checked in order, and the first
// broken rule decides which error the page gets.
import { isDshAccessMode } from '#shared/accessMode.ts';
import { CITATION_REPAIR_MAX_QUERIES } from '#shared/citationGate/orchestrator.ts';
import type {
  AgentRequestKey,
  ConversationToExport,
  UserQuestionAnswer,
} from '#shared/protocol/agentRequests.ts';
import {
  DSH_APPROVAL_GRANTS,
  DSH_ARTIFACT_DECISIONS,
  DSH_ARTIFACT_OPS,
  type DshBridgeChannel,
  type DshBridgeErrorCode,
  isDtoId,
  DSH_BRIDGE_LIMITS as LIMITS,
  MAX_MOUNTED_KB_IDS,
} from '#shared/protocol/bridgeTables.ts';
import {
  APPROVAL_DECISIONS,
  isNonEmptyString,
  isOneOf,
  isResourceBinding,
  isResourceRef,
} from '#shared/protocol/index.ts';
import { filledTextUpTo, isBoolean, textMatching, textUpTo, type Unchecked } from '#shared/recordShape.ts';
import { hasOnlyKeys, isIdentifier, isListOf, isRecord } from '#shared/simpleValues.ts';
import {
  isDelegationDisplayNameLike,
  isDshPromptDelegationMarker,
  isDshPromptLocalToolIntent,
} from '../../bridgeContract.ts';

/** `Key` is the type of the field names that the channel allows. */
type Payload<Key extends string> = Readonly<Record<Key, unknown>>;

/**
 * What a broken rule yields. It is plain data, and checkPayload turns it into a BridgeFailure that
 * is marked as not retryable. A rule that finds nothing wrong returns null instead.
 */
export interface Refusal {
  readonly code: DshBridgeErrorCode;
  /**
   * Reaches the page unchanged. The rules here fix the text from field names and limits when they
   * are built, before any payload exists, so it can't contain a value from the request.
   */
  readonly message: string;
}

/**
 * A rule reads only the fields named by Key. It therefore fits into the list of a channel that has
 * more fields, while a rule for a field that the channel doesn't have is a type error.
 */
type Rule<Key extends string> = (payload: Payload<Key>) => Refusal | null;
/**
 * Gets the raw field value, which may be undefined, null or of any type, so a test must answer
 * false for these instead of throwing.
 */
type ValueTest = (value: unknown) => boolean;

/** At most this many searches are made to repair the citations of one answer. */
export const CITATION_REPAIR_QUERY_LIMIT = CITATION_REPAIR_MAX_QUERIES;
/**
 * Counts characters per query, while CITATION_REPAIR_QUERY_LIMIT counts the queries. Together they
 * cap the text of one supplement request at 500 times that limit.
 */
const MAX_REPAIR_QUERY_LENGTH = 500;
const MAX_TURN_REQUEST_ID_LENGTH = 128;
/**
 * Limits only the length of createdAt. The text isn't parsed as a time.
 */
const MAX_MESSAGE_TIME_LENGTH = 64;

/**
 * Listing a name here only admits the field. Its value is checked only if CHANNEL_RULES has a rule
 * for it. The literal types kept by "as const" are what ForgottenKey compares with the request
 * types, and "satisfies" refuses a name that the request type doesn't have. Both would be lost if
 * the object were annotated with plain string lists.
 */
const ALLOWED_KEYS = {
  'dsh.status': ['protocolVersion'],
  'dsh.createSession': ['protocolVersion', 'requestId', 'sessionId'],
  'dsh.prompt': [
    'protocolVersion',
    'requestId',
    'sessionId',
    'text',
    'resourceRefs',
    'delegation',
    'localToolIntent',
    'selectedRuntime',
    'mountedKnowledgeBaseIds',
    'modelAlias',
  ],
  'dsh.bindResources': ['protocolVersion', 'requestId', 'sessionId', 'bindings'],
  'dsh.unbindResources': ['protocolVersion', 'requestId', 'sessionId', 'bindingIds'],
  'dsh.cancel': ['protocolVersion', 'requestId', 'sessionId'],
  'dsh.decideApproval': ['protocolVersion', 'requestId', 'approvalId', 'decision', 'grant'],
  'dsh.subscribe': ['protocolVersion', 'requestId', 'sessionId', 'op', 'subscriptionId'],
  'dsh.bootstrapGatewaySession': ['protocolVersion', 'requestId', 'voktToken', 'deviceId', 'modelAliases'],
  'dsh.artifacts': [
    'protocolVersion',
    'requestId',
    'op',
    'sessionId',
    'candidateId',
    'decision',
    'displayName',
    'overwriteFileId',
    'overwriteContentVersion',
    'taskId',
    'artifactId',
  ],
  'dsh.getRuntimePolicy': ['protocolVersion', 'requestId', 'voktToken'],
  'dsh.accessMode': ['protocolVersion', 'requestId', 'op', 'mode', 'aiRead'],
  'dsh.purgeSession': ['protocolVersion', 'requestId', 'sessionId'],
  'dsh.answerUserQuestion': ['protocolVersion', 'requestId', 'questionId', 'answers'],
  'dsh.spawnRuns': ['protocolVersion', 'requestId', 'sessionId'],
  'dsh:legal-retrieval-supplement': ['protocolVersion', 'requestId', 'sessionId', 'turnRequestId', 'queries'],
  'dsh.cloudDelegateConversations': ['protocolVersion', 'requestId'],
  'dsh.exportConversation': ['protocolVersion', 'requestId', 'title', 'format', 'messages'],
} as const satisfies { readonly [Channel in DshBridgeChannel]: readonly AgentRequestKey<Channel>[] };

/**
 * Request fields that are missing in the lists above. There must be none, or `CHANNEL_ALLOWED_KEYS` doesn't compile.
 * `dsh.status` is left out because it accepts no `requestId`, although its type has one.
 */
type ForgottenKey = {
  /**
   * Gives, per channel, the fields that the request type has and the list lacks; the index below
   * joins them into one union. If sessionId were removed from the list of dsh.cancel, the union
   * would be 'sessionId' instead of never, CHANNEL_ALLOWED_KEYS would get that type, and the
   * frozen object couldn't be assigned to it.
   */
  [Channel in DshBridgeChannel]: Exclude<AgentRequestKey<Channel>, (typeof ALLOWED_KEYS)[Channel][number]>;
}[Exclude<DshBridgeChannel, 'dsh.status'>];

/** A request is refused if it has a field that isn't listed here for its channel. */
export const CHANNEL_ALLOWED_KEYS: [ForgottenKey] extends [never]
  ? Readonly<Record<DshBridgeChannel, readonly string[]>>
  : ForgottenKey = Object.freeze(ALLOWED_KEYS);

/**
 * checkPayload compares only the top-level field names with the allowed ones, so the entries of
 * answers need this list of their own. The type refuses names that UserQuestionAnswer doesn't
 * have, but it doesn't notice a missing one: a field added there must be added here too, or
 * requests that use it are refused at run time.
 */
const USER_ANSWER_KEYS: readonly (keyof UserQuestionAnswer)[] = ['id', 'selected', 'custom'];

/**
 * The prefix and exactly 32 lowercase hex digits, so 35 characters in all. Uppercase digits don't
 * match. The approval and question ids below have the same form with four-character prefixes, so
 * an id of one kind never passes as another.
 */
export const isArtifactCandidateIdLike = textMatching(/^ac_[0-9a-f]{32}$/);
export const isApprovalIdLike = textMatching(/^apr_[0-9a-f]{32}$/);
export const isQuestionIdLike = textMatching(/^qst_[0-9a-f]{32}$/);
/** For the ids of cloud tasks and of their files. */
export const isCloudOpaqueIdLike = textMatching(/^[A-Za-z0-9][\w.-]{0,127}$/);
/**
 * Stricter than the isDtoId test that other channels use for sessionId: the prefix must be there,
 * followed by 1 to 64 letters, digits or hyphens. An underscore after the prefix is refused.
 */
export const isDshPurgeSessionIdLike = textMatching(/^dshs_[A-Za-z0-9-]{1,64}$/);
/**
 * Accepts either the fixed default alias or the model prefix with 1 to 128 word characters or
 * hyphens after it. The model prefix alone fails, and so does the default alias with anything
 * appended.
 */
const isPlatformModelAlias = textMatching(/^hollarvine-(?:default|model-[\w-]{1,128})$/);
/**
 * The same function under a second name, so a change to the test for delegation names also changes
 * which artifact names are accepted.
 */
export const isArtifactDisplayNameLike = isDelegationDisplayNameLike;

/**
 * Shared by the two channels that carry a voktToken. It is required when the gateway session is
 * started and optional when the runtime policy is read.
 */
const isVoktToken: ValueTest = (value) => isIdentifier(value, LIMITS.maxVoktTokenLength);
const isMessageTime = textUpTo(MAX_MESSAGE_TIME_LENGTH);
const isMessageContent = textUpTo(LIMITS.maxExportMessageContentLength);

/**
 * Gives one yes or no for a whole message. The page therefore learns only that some entry failed,
 * not which entry or field it was.
 */
export function isExportMessage(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { role, content, createdAt }: Unchecked<ConversationToExport['messages'][number]> = value;
  // The order matters for createdAt: the length test comes first and also establishes that the
  // value is text before the pattern is applied to it. A line break anywhere in it is refused.
  // Only undefined counts as a missing time.
  return (
    isOneOf(role, ['user', 'assistant']) &&
    isNonEmptyString(content) &&
    isMessageContent(content) &&
    (createdAt === undefined || (isMessageTime(createdAt) && !/[\r\n]/.test(createdAt)))
  );
}

/**
 * The default code of every rule that doesn't name another one.
 */
const INVALID = 'invalid-request';
/**
 * For rules that check a length or a count separately from the shape. A rule that tests both at
 * once, such as the one for mountedKnowledgeBaseIds, keeps INVALID even if only the count is
 * wrong.
 */
const OVER_LIMIT = 'field-limit-exceeded';

/**
 * Only undefined counts as absent. Null, false and an empty string are present, so mayHave tests
 * them and forbids refuses them.
 */
const isPresent = (value: unknown) => value !== undefined;
const oneOf =
  (allowed: readonly string[]): ValueTest =>
  (value) =>
    isOneOf(value, allowed);
/**
 * Without bounds, a list of any length passes, including an empty one. The cast is there because
 * isListOf expects a type guard, while the tests here return a plain boolean; nothing uses the
 * narrowed type.
 */
const listOf =
  (isEntry: ValueTest, minimum = 0, maximum = Number.POSITIVE_INFINITY): ValueTest =>
  (value) =>
    isListOf(value, isEntry as (entry: unknown) => entry is unknown, minimum, maximum);
/**
 * Accepts any entries, so only the count decides. This lets a rule report too many entries
 * separately from wrong ones.
 */
const atMost = (maximum: number) => listOf(() => true, 0, maximum);
/**
 * Refuses the empty list. It is paired with atMost where too few and too many entries need
 * different messages and codes.
 */
const isFilledList = listOf(() => true, 1);

/**
 * The other rule builders for single fields go through this one. Note the direction: isBroken
 * returns true for a bad payload, whereas a ValueTest returns true for a good value, which is why
 * needs and mayHave negate their test.
 */
const refuseIf =
  <Key extends string>(
    isBroken: (payload: Payload<Key>) => boolean,
    message: string,
    code: DshBridgeErrorCode = INVALID,
  ): Rule<Key> =>
  (payload) =>
    isBroken(payload) ? { code, message } : null;
/**
 * A missing field reaches the test as undefined, so it gets the same message as a wrong value.
 */
const needs = <Key extends string>(key: Key, test: ValueTest, message: string, code?: DshBridgeErrorCode) =>
  refuseIf<Key>((payload) => !test(payload[key]), message, code);
/**
 * Skips the test only for undefined. A modelAlias of undefined passes, but null is handed to the
 * test like any other value.
 */
const mayHave = <Key extends string>(key: Key, test: ValueTest, message: string, code?: DshBridgeErrorCode) =>
  refuseIf<Key>((payload) => isPresent(payload[key]) && !test(payload[key]), message, code);
/**
 * Looks at presence, not at the value: a request with op get and aiRead false is refused just like
 * one with aiRead true.
 */
const forbids = <Key extends string>(keys: readonly Key[], message: string) =>
  refuseIf<Key>((payload) => keys.some((key) => isPresent(payload[key])), message);
const needsId = <Key extends string>(key: Key) => needs(key, isDtoId, `${key} must be a non-empty id`);
const mayHaveId = <Key extends string>(key: Key) => mayHave(key, isDtoId, `${key} must be a non-empty id`);

/** Applies the rules only if the field has the given value. */
const whenEqual =
  <Key extends string, Ruled extends string>(
    key: Key,
    value: unknown,
    ...rules: Rule<Ruled>[]
  ): Rule<Key | Ruled> =>
  (payload) =>
    payload[key] === value ? firstRefusal(rules, payload) : null;
/** Applies the rules to each entry of a list. An earlier rule must have checked that the field is a list. */
const eachEntryOf =
  <Key extends string>(key: Key, ...rules: Rule<string>[]): Rule<Key> =>
  (payload) => {
    // The cast checks nothing. If the field weren't iterable, the loop would throw, and
    // checkPayload runs the rules outside its try block. For answers, isFilledList stands earlier
    // in the list and prevents this.
    for (const entry of payload[key] as unknown[]) {
      // Must come before the rules, since they read fields from the entry and would throw on null.
      if (!isRecord(entry)) return { code: INVALID, message: `${key} entries must be objects` };
      // The entry takes the place of the payload, so the key 'id' in these rules means the id of
      // the entry and not a field of the request.
      const refusal = firstRefusal(rules, entry);
      if (refusal !== null) return refusal;
    }
    return null;
  };

/**
 * Used by checkPayload for a whole channel and by whenEqual and eachEntryOf for their inner rules,
 * so a nested list also stops at its first refusal. Because later rules don't run after a refusal,
 * they may rely on what earlier ones have established.
 */
export function firstRefusal<Key extends string>(
  rules: readonly Rule<Key>[],
  payload: Payload<Key>,
): Refusal | null {
  for (const rule of rules) {
    const refusal = rule(payload);
    if (refusal !== null) return refusal;
  }
  // Also the result for an empty rule list, as dsh.status has.
  return null;
}

const voktTokenMessage = 'voktToken must be a non-empty opaque token';

/**
 * The type demands an entry for each channel, even an empty one. Order decides the error: a reject
 * decision with a grant passes the first two rules of dsh.decideApproval and then fails with
 * 'grant must not accompany reject', whatever the grant is. In dsh.subscribe, a missing op is
 * treated like subscribe, through a rule of its own, because whenEqual compares strictly. For
 * bindings, the count is checked before the entries, so an overlong list is refused without
 * testing each entry.
 */
export const CHANNEL_RULES: {
  readonly [Channel in DshBridgeChannel]: readonly Rule<AgentRequestKey<Channel>>[];
} = {
  'dsh.status': [],
  'dsh.createSession': [mayHaveId('sessionId')],
  'dsh.prompt': [
    mayHave('modelAlias', isPlatformModelAlias, 'modelAlias must be a platform model alias'),
    needsId('sessionId'),
    needs('text', isNonEmptyString, 'text must be a non-empty string'),
    needs('text', textUpTo(LIMITS.maxTextLength), 'text length exceeds limit', OVER_LIMIT),
    mayHave('resourceRefs', Array.isArray, 'resourceRefs must be an array'),
    mayHave('resourceRefs', atMost(LIMITS.maxResourceRefs), 'resourceRefs count exceeds limit', OVER_LIMIT),
    mayHave('resourceRefs', listOf(isResourceRef), 'resourceRefs failed protocol guard'),
    mayHave('delegation', isDshPromptDelegationMarker, 'delegation must be a delegation marker'),
    mayHave(
      'localToolIntent',
      isDshPromptLocalToolIntent,
      'localToolIntent must be a local tool intent marker',
    ),
    mayHave(
      'mountedKnowledgeBaseIds',
      listOf(isDtoId, 0, MAX_MOUNTED_KB_IDS),
      `mountedKnowledgeBaseIds must be an array of ids (max ${MAX_MOUNTED_KB_IDS})`,
    ),
  ],
  'dsh.bindResources': [
    needsId('sessionId'),
    needs('bindings', Array.isArray, 'bindings must be an array'),
    needs('bindings', atMost(LIMITS.maxBindings), 'bindings count exceeds limit', OVER_LIMIT),
    needs('bindings', listOf(isResourceBinding), 'bindings failed protocol guard'),
  ],
  'dsh.unbindResources': [
    needsId('sessionId'),
    needs('bindingIds', listOf(isDtoId), 'bindingIds must be an array of ids'),
    needs('bindingIds', atMost(LIMITS.maxBindingIds), 'bindingIds count exceeds limit', OVER_LIMIT),
  ],
  'dsh.cancel': [needsId('sessionId')],
  'dsh.decideApproval': [
    needs('approvalId', isApprovalIdLike, 'approvalId must be a Main-issued approval id'),
    needs('decision', oneOf(APPROVAL_DECISIONS), 'decision must be allow-once or reject'),
    whenEqual('decision', 'reject', forbids(['grant'], 'grant must not accompany reject')),
    mayHave('grant', oneOf(DSH_APPROVAL_GRANTS), 'grant must be session or workspace'),
  ],
  'dsh.subscribe': [
    mayHave('op', oneOf(['subscribe', 'unsubscribe']), 'op must be subscribe or unsubscribe'),
    whenEqual('op', 'unsubscribe', needsId('subscriptionId')),
    whenEqual('op', 'subscribe', needsId('requestId'), needsId('sessionId')),
    whenEqual('op', undefined, needsId('requestId'), needsId('sessionId')),
  ],
  'dsh.bootstrapGatewaySession': [
    needs('voktToken', isVoktToken, voktTokenMessage),
    mayHaveId('deviceId'),
    mayHave(
      'modelAliases',
      listOf(() => true, 1, LIMITS.maxModelAliases),
      'modelAliases count exceeds limit',
      OVER_LIMIT,
    ),
    mayHave('modelAliases', listOf(isDtoId), 'modelAliases entries must be ids'),
  ],
  'dsh.artifacts': [
    needs('op', oneOf(DSH_ARTIFACT_OPS), 'op must be list-candidates, decide or stage-cloud-artifact'),
    whenEqual(
      'op',
      'list-candidates',
      needsId('sessionId'),
      forbids(['candidateId', 'decision'], 'list-candidates must not carry decision fields'),
    ),
    whenEqual(
      'op',
      'stage-cloud-artifact',
      needsId('sessionId'),
      needs('taskId', isCloudOpaqueIdLike, 'taskId format invalid'),
      needs('artifactId', isCloudOpaqueIdLike, 'artifactId format invalid'),
      forbids(
        ['candidateId', 'decision', 'displayName'],
        'stage-cloud-artifact must not carry decision fields',
      ),
    ),
    whenEqual(
      'op',
      'decide',
      needs('candidateId', isArtifactCandidateIdLike, 'candidateId format invalid'),
      needs('decision', oneOf(DSH_ARTIFACT_DECISIONS), 'decision must be reject, create or overwrite'),
      mayHave('displayName', isArtifactDisplayNameLike, 'displayName must be a display name'),
      whenEqual(
        'decision',
        'reject',
        forbids(
          ['displayName', 'overwriteFileId', 'overwriteContentVersion'],
          'reject must not carry target fields',
        ),
      ),
      whenEqual(
        'decision',
        'create',
        forbids(['overwriteFileId', 'overwriteContentVersion'], 'create must not carry overwrite fields'),
      ),
      whenEqual(
        'decision',
        'overwrite',
        refuseIf(
          (payload) => !isDtoId(payload.overwriteFileId) || !isDtoId(payload.overwriteContentVersion),
          'overwrite requires overwriteFileId and overwriteContentVersion',
        ),
      ),
    ),
  ],
  'dsh.getRuntimePolicy': [mayHave('voktToken', isVoktToken, voktTokenMessage)],
  'dsh.accessMode': [
    needs('op', oneOf(['get', 'set']), 'op must be get or set'),
    whenEqual(
      'op',
      'get',
      forbids(['mode'], 'get must not carry mode'),
      forbids(['aiRead'], 'get must not carry aiRead'),
    ),
    mayHave('mode', isDshAccessMode, 'mode must be view-only, workspace-write or full'),
    mayHave('aiRead', isBoolean, 'aiRead must be a boolean'),
    whenEqual(
      'op',
      'set',
      refuseIf(({ mode, aiRead }) => !isPresent(mode) && !isPresent(aiRead), 'set requires mode or aiRead'),
    ),
  ],
  'dsh.purgeSession': [needs('sessionId', isDshPurgeSessionIdLike, 'sessionId must be a dsh session id')],
  'dsh.answerUserQuestion': [
    needs('questionId', isQuestionIdLike, 'questionId must be a Main-issued question id'),
    needs('answers', isFilledList, 'answers must be a non-empty array'),
    needs('answers', atMost(LIMITS.maxQuestionItemsPerRequest), 'answers count exceeds limit', OVER_LIMIT),
    eachEntryOf(
      'answers',
      refuseIf((entry) => !hasOnlyKeys(entry, USER_ANSWER_KEYS), 'answers entry field not allowed'),
      needs('id', filledTextUpTo(LIMITS.maxIdLength), 'answers entry id must be a non-empty id'),
      needs('selected', Array.isArray, 'answers entry selected must be an array'),
      needs(
        'selected',
        atMost(LIMITS.maxQuestionOptionsPerItem),
        'answers entry selected count exceeds limit',
        OVER_LIMIT,
      ),
      needs(
        'selected',
        listOf(filledTextUpTo(LIMITS.maxQuestionLabelLength)),
        'answers entry selected must be option labels',
      ),
      mayHave(
        'custom',
        textUpTo(LIMITS.maxQuestionAnswerTextLength),
        'answers entry custom length exceeds limit',
        OVER_LIMIT,
      ),
    ),
  ],
  'dsh.spawnRuns': [needsId('sessionId')],
  'dsh:legal-retrieval-supplement': [
    needsId('sessionId'),
    needs(
      'turnRequestId',
      (value) => isIdentifier(value, MAX_TURN_REQUEST_ID_LENGTH),
      `turnRequestId must be a non-empty id (max ${MAX_TURN_REQUEST_ID_LENGTH})`,
    ),
    needs('queries', isFilledList, 'queries must be a non-empty array'),
    needs('queries', atMost(CITATION_REPAIR_QUERY_LIMIT), 'queries count exceeds limit', OVER_LIMIT),
    needs(
      'queries',
      listOf(filledTextUpTo(MAX_REPAIR_QUERY_LENGTH)),
      `queries entries must be non-empty strings (max ${MAX_REPAIR_QUERY_LENGTH} chars)`,
    ),
  ],
  'dsh.cloudDelegateConversations': [],
  'dsh.exportConversation': [
    needs('title', isNonEmptyString, 'title must be a non-empty string'),
    needs('title', textUpTo(LIMITS.maxExportTitleLength), 'title length exceeds limit', OVER_LIMIT),
    needs('format', oneOf(['word', 'pdf']), 'format must be word or pdf'),
    needs('messages', isFilledList, 'messages must be a non-empty array'),
    needs('messages', atMost(LIMITS.maxExportMessages), 'messages count exceeds limit', OVER_LIMIT),
    needs('messages', listOf(isExportMessage), 'messages entries failed guard'),
  ],
};
