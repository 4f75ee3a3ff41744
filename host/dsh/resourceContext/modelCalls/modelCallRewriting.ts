// Rewrites the engine's model calls before they are sent to the gateway. Replaces the markers of tool results with
// their texts, and adds the text of attached files to the user's message. If a file was attached to an earlier question,
// tells the model how to read the file again. Each call contains the whole conversation, so every call is rewritten from
// the beginning.
import type { MarkerFamilyName } from '#shared/markerFamilies.ts';
import {
  containsDurableResourceMarkerToken,
  type DurableResourceMarker,
  describeMarkedFiles,
  extractDurableResourceMarkers,
  stripDurableResourceMarkerTokens,
} from '#shared/resourceMarker.ts';
import { isFilled, isRecord, parseJson } from '#shared/simpleValues.ts';
import { parseWorkspaceFileRefUri } from '#shared/workspaceResourceRef.ts';
import { ENGINE_TITLE_PROMPT } from '../../engineProfile/enginePackages.ts';
import { MARKER_TOKENS, type MarkerTokenStore } from '../../tools/markerTokenStore.ts';
import type { ResourceContextStore } from '../contextStore.ts';
import { formatNameForList } from '../fileNames.ts';
import { maskFileTexts } from './contentRedaction.ts';
import { type MarkerOccurrence, prepareWorkspaceInjectionForModel } from './injectionGate.ts';

export const TITLE_PROMPT_PREFIX = ENGINE_TITLE_PROMPT;

const CONSUMER = 'dsh-resource-proxy';
const FAMILY_NAMES = Object.keys(MARKER_TOKENS) as MarkerFamilyName[];

type Message = Record<string, unknown>;
type ModelCall = Readonly<Record<string, unknown>> & { readonly messages: readonly unknown[] };
export type OccurringFamilies = Readonly<Partial<Record<MarkerFamilyName, boolean>>>;

/**
 * Returns the new body, or null if the call needs no change. Throws if masking fails: then the call must not be sent.
 */
export function mutateChatCompletionsBody(
  body: Buffer,
  contextStore: Pick<ResourceContextStore, 'findActiveByMarkerLines'>,
  workspaceReadStore?: MarkerTokenStore,
): Buffer | null {
  const text = body.toString();
  const call = parseCall(text);
  if (call === null) return null;
  const buildBody = (messages: readonly unknown[]) => toBytes({ ...call, messages });

  const titleRequest = sanitizeTitleGenerationMessages(call.messages);
  if (titleRequest !== null) return titleRequest.changed ? buildBody(titleRequest.messages) : null;

  const occurringFamilies = Object.fromEntries(
    FAMILY_NAMES.map((family) => [family, text.search(MARKER_TOKENS[family].markerPattern) !== -1]),
  );
  const hasToolMarkers = Object.values(occurringFamilies).includes(true);
  const nextOccurrence = createOccurrenceCounter();
  const messages = hasToolMarkers
    ? call.messages.map((message) =>
        hasRole(message, 'tool') || hasRole(message, 'assistant')
          ? substituteMarkersInMessage(message, occurringFamilies, workspaceReadStore, nextOccurrence)
          : message,
      )
    : call.messages;

  const messagesWithFiles = containsDurableResourceMarkerToken(text)
    ? replaceFileMarkers(messages, contextStore)
    : null;
  if (messagesWithFiles !== null) return buildBody(messagesWithFiles);
  return hasToolMarkers ? buildBody(messages) : null;
}

/**
 * Returns the sessions to which a request from the engine belongs. A tool call contains its session ID. A model call
 * doesn't, so its sessions are found through the markers in it.
 */
export function sessionsOf(
  body: Buffer,
  contextStore: Pick<ResourceContextStore, 'findActiveByMarkerLines'>,
): string[] {
  const text = body.toString();
  const call = parseJson(text);
  if (isRecord(call) && isFilled(call.sessionId)) return [call.sessionId];
  const markerEntries = Object.values(MARKER_TOKENS).flatMap(({ markerPattern, getSharedStore }) =>
    Array.from(text.matchAll(markerPattern), ([, token]) => getSharedStore().lookup(token as string)),
  );
  return [...markerEntries, contextStore.findActiveByMarkerLines(text)].flatMap(
    (entry) => entry?.sessionId ?? [],
  );
}

function parseCall(text: string): ModelCall | null {
  const call = parseJson(text);
  if (!isRecord(call) || !Array.isArray(call.messages) || call.messages.length === 0) return null;
  return { ...call, messages: call.messages };
}

/** Converts each message separately. Converting a long conversation as one string would take longer. */
function toBytes(call: ModelCall): Buffer {
  const pieces: Buffer[] = [];
  const write = (text: string) => pieces.push(Buffer.from(text));
  for (const [name, value] of Object.entries(call)) {
    write(`${pieces.length === 0 ? '{' : ','}${JSON.stringify(name)}:`);
    if (name !== 'messages') {
      write(JSON.stringify(value));
      continue;
    }
    write('[');
    for (const [index, message] of call.messages.entries()) {
      if (index > 0) write(',');
      write(JSON.stringify(message));
    }
    write(']');
  }
  write('}');
  return Buffer.concat(pieces);
}

function hasRole(message: unknown, role: string): message is Message {
  return isRecord(message) && message.role === role;
}

// Requests for the title of a conversation

/**
 * Removes the markers of attached files from a request for a title, so that they don't influence the title. Returns
 * null if the request isn't for a title.
 */
export function sanitizeTitleGenerationMessages(
  messages: readonly unknown[],
): { readonly messages: unknown[]; readonly changed: boolean } | null {
  const unchanged = { messages: [...messages], changed: false };
  const [message, ...otherUserMessages] = messages.filter((candidate) => hasRole(candidate, 'user'));
  const userText = message && otherUserMessages.length === 0 ? extractUserText(message) : null;
  if (!message || !userText?.startsWith(TITLE_PROMPT_PREFIX)) return null;
  if (!containsDurableResourceMarkerToken(userText)) return unchanged;

  const messagesJson = stripMarkersInJson(userText.slice(TITLE_PROMPT_PREFIX.length));
  const isOneText = typeof message.content === 'string' || textParts(message).length === 1;
  if (messagesJson === null || !isOneText) return unchanged;
  const rebuiltMessage = mapTexts(message, () => `${TITLE_PROMPT_PREFIX}\n${messagesJson}`);
  return {
    messages: messages.map((candidate) => (candidate === message ? rebuiltMessage : candidate)),
    changed: true,
  };
}

/**
 * Removes the markers from the texts in a JSON list of messages. Returns null if the list is invalid or nothing
 * changes.
 */
function stripMarkersInJson(json: string): string | null {
  const quotedMessages = parseJson(json);
  if (!Array.isArray(quotedMessages)) return null;
  let changed = false;
  const strippedMessages = quotedMessages.map((entry) => {
    if (!isRecord(entry) || typeof entry.text !== 'string') return entry;
    const text = stripMarkerLines(entry.text);
    changed ||= text !== entry.text;
    return { ...entry, text };
  });
  return changed ? JSON.stringify(strippedMessages) : null;
}

// Markers of tool results

type OccurrenceCounter = (token: string) => MarkerOccurrence;

function createOccurrenceCounter(): OccurrenceCounter {
  const seen = new Map<string, number>();
  return (token) => {
    const occurrence = (seen.get(token) ?? 0) + 1;
    seen.set(token, occurrence);
    return { token, occurrence };
  };
}

/**
 * Replaces the markers of one family in a text, and counts the inserted texts of the user's files for the session. A
 * marker occurs again in every model call: with `nextOccurrence`, its text is counted only once.
 */
type Substitution = (
  text: string,
  store?: Pick<MarkerTokenStore, 'lookup'>,
  nextOccurrence?: OccurrenceCounter,
) => string;

function createSubstitution(family: MarkerFamilyName): Substitution {
  const { markerPattern, stalePlaceholder, insertion, getSharedStore } = MARKER_TOKENS[family];
  return (text, store = getSharedStore(), nextOccurrence) =>
    text.replace(markerPattern, (_marker, token: string) => {
      const entry = store.lookup(token);
      if (entry === null || entry.isWithheld?.()) return stalePlaceholder;
      if (insertion === 'as-stored') return entry.injection;
      return prepareWorkspaceInjectionForModel(entry.injection, entry.sessionId, nextOccurrence?.(token))
        .text;
    });
}

const SUBSTITUTIONS = Object.fromEntries(
  FAMILY_NAMES.map((family) => [family, createSubstitution(family)]),
) as Readonly<Record<MarkerFamilyName, Substitution>>;

export const {
  workspaceRead: substituteWorkspaceReadMarkersInText,
  cloudDelegate: substituteCloudDelegateMarkersInText,
  documentTool: substituteDocumentToolMarkersInText,
  documentReading: substituteDocumentReadingMarkersInText,
  legalRetrieval: substituteLegalRetrievalMarkersInText,
  webSearch: substituteWebSearchMarkersInText,
  kbSearch: substituteKbSearchMarkersInText,
  skillLoad: substituteSkillLoadMarkersInText,
} = SUBSTITUTIONS;

/**
 * Replaces one family of markers after another. A marker inside an inserted text is also replaced if its family comes
 * later.
 */
export function substituteMarkersInMessage(
  message: Message,
  occurringFamilies: OccurringFamilies,
  workspaceReadStore?: MarkerTokenStore,
  nextOccurrence?: OccurrenceCounter,
): Message {
  const families = FAMILY_NAMES.filter((family) => occurringFamilies[family]);
  const storeOf = (family: MarkerFamilyName) => (family === 'workspaceRead' ? workspaceReadStore : undefined);
  return mapTexts(message, (text) =>
    families.reduce(
      (current, family) => SUBSTITUTIONS[family](current, storeOf(family), nextOccurrence),
      text,
    ),
  );
}

// Attached files

/**
 * Adds the text of attached files to the newest message whose files are still stored, and removes their markers. The
 * texts of all other files aren't sent, so their markers are replaced with a note. Returns null if no user message
 * contains a marker.
 */
function replaceFileMarkers(
  messages: readonly unknown[],
  contextStore: Pick<ResourceContextStore, 'findActiveByMarkerLines'>,
): unknown[] | null {
  const markedMessages = messages.filter(
    (message): message is Message =>
      hasRole(message, 'user') && containsDurableResourceMarkerToken(extractUserText(message)),
  );
  if (markedMessages.length === 0) return null;
  const sent = findTextToSend(markedMessages, contextStore);
  const describe = (marker: DurableResourceMarker) =>
    sent?.uris.has(marker.uri) ? '' : describeUnsentFile(marker);
  return messages.map((message) => {
    if (!hasRole(message, 'user')) return message;
    if (message === sent?.message) return appendBlock(sanitizeUserMessage(message), sent.filesBlock);
    return mapTexts(message, (text) => describeMarkedFiles(text, describe));
  });
}

/** Returns the newest message whose files are still stored, with their text. Null if there is no text to send. */
function findTextToSend(
  markedMessages: readonly Message[],
  contextStore: Pick<ResourceContextStore, 'findActiveByMarkerLines'>,
) {
  for (const message of markedMessages.toReversed()) {
    const userText = extractUserText(message) ?? '';
    const fileContext = contextStore.findActiveByMarkerLines(userText);
    if (fileContext === null) continue;
    const filesBlock = maskFileTexts(fileContext.modelContext.openForInjection(CONSUMER)).text;
    const uris = new Set(extractDurableResourceMarkers(userText).markers.map(({ uri }) => uri));
    return filesBlock === '' ? null : { message, filesBlock, uris };
  }
  return null;
}

/**
 * Tells the model that it doesn't have the text of an attached file, and how to get it. The note contains no quotation
 * marks, because the engine may quote messages as JSON when it shortens a conversation.
 */
function describeUnsentFile({ name, uri }: DurableResourceMarker): string {
  const fileId = parseWorkspaceFileRefUri(uri)?.fileId;
  return [
    `（用户在此附上了文件《${formatNameForList(name)}》，它的正文不在当前对话中。`,
    `回答需要时，请先用 workspace_read 读取，fileId 为 ${fileId}；读不到就告诉用户，勿凭记忆作答。）`,
  ].join('');
}

function appendBlock(message: Message, block: string): Message {
  const { content } = message;
  if (Array.isArray(content)) return { ...message, content: [...content, { type: 'text', text: block }] };
  return { ...message, content: content === '' ? block : `${content}\n\n${block}` };
}

export function sanitizeUserMessage(message: Message): Message {
  return mapTexts(message, stripMarkerLines);
}

export const stripMarkerLines = stripDurableResourceMarkerTokens;

// Texts of a message: its content may be a string or a list of parts

interface TextPart {
  readonly type: 'text';
  readonly text: string;
}

function isTextPart(part: unknown): part is TextPart {
  return isRecord(part) && part.type === 'text' && typeof part.text === 'string';
}

function textParts(message: Message): TextPart[] {
  return Array.isArray(message.content) ? message.content.filter(isTextPart) : [];
}

export function extractUserText(message: Message): string | null {
  if (typeof message.content === 'string') return message.content;
  const parts = textParts(message);
  return parts.length > 0 ? parts.map((part) => part.text).join('\n') : null;
}

function mapTexts(message: Message, changeText: (text: string) => string): Message {
  const { content } = message;
  if (typeof content === 'string') return { ...message, content: changeText(content) };
  if (!Array.isArray(content)) return message;
  const changedParts = content.map((part) =>
    isTextPart(part) ? { ...part, text: changeText(part.text) } : part,
  );
  return { ...message, content: changedParts };
}
