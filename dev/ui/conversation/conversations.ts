// The conversations of a workspace. The engine has their records; the page keeps their titles, and what was asked and
// answered last, in the host's sealed cache.
import { signal } from '@preact/signals';
import { cutCodePoints, toOneLine } from '../../../src/services/dsh/text.ts';
import { isTooLongToKeep } from '../failures.ts';
import type { UnsavedText } from '../files/openText.ts';
import { askCache } from '../host.ts';
import type { Workspace } from '../workspace/workspaces.ts';
import type { Draft } from './joinedDrafts.ts';
import { cacheKeyOf, cachePlaceOf } from './keptPlace.ts';
import { turnsToKeep } from './keptTurns.ts';
import type { ShownTurn } from './question.ts';

export interface ConversationEntry {
  readonly id: string;
  readonly title: string;
  /** Its copy in the user's cloud account. */
  readonly cloudId?: string;
  /** There it tells the first question that was copied, and none from before. */
  readonly cloudTitle?: string;
  /** Begun with an instruction that was written there. */
  readonly isFromWeb?: boolean;
  /** So many of its first turns were there when the workspace was shared, and aren't copied afterwards. */
  readonly keptTurns?: number;
}

const TITLE_LENGTH = 24;

export const titleOf = (question: string): string => cutCodePoints(toOneLine(question), TITLE_LENGTH);

export type Conversations = ReturnType<typeof conversationsOf>;

const conversationsByWorkspace = new Map<string, Promise<Conversations>>();

/** For a page that goes: it never learns that a slow disk has written what all else waits behind. */
export function flushAllSaves(): void {
  for (const conversations of conversationsByWorkspace.values())
    conversations.then(({ flushSaves }) => flushSaves()).catch(() => {});
}

/** The same for everybody who asks. Without a workspace they last as long as the page. */
export async function openConversations(workspace: Workspace | null): Promise<Conversations> {
  if (!workspace) return conversationsOf();
  const { id } = workspace;
  const known = conversationsByWorkspace.get(id) ?? loadConversations(id);
  conversationsByWorkspace.set(id, known);
  known.catch(() => conversationsByWorkspace.delete(id));
  return known;
}

async function loadConversations(workspaceId: string): Promise<Conversations> {
  const conversations = conversationsOf(workspaceId);
  await conversations.load();
  return conversations;
}

/** For a workspace that is taken off the list. */
export async function forgetConversations(workspace: Workspace): Promise<void> {
  const conversations = await openConversations(workspace);
  conversationsByWorkspace.delete(workspace.id);
  await conversations.deleteAll();
}

export function conversationsOf(workspaceId = '') {
  /** The last used first. */
  const entries = signal<readonly ConversationEntry[]>([]);
  /** Without one, nothing is kept. */
  let cachePlace = workspaceId ? cachePlaceOf(workspaceId) : null;
  const readCached = async <Value>(kind: string, key: string): Promise<readonly Value[]> =>
    ((cachePlace && (await askCache('read', { ...cachePlace, cacheKey: cacheKeyOf(kind, key) }))) as
      | Value[]
      | null) ?? [];
  /** Null removes what is kept. What is never written, as something newer has come, isn't put together either. */
  const { keep, unwritten, flushSaves } = createWriteQueue(
    async (kind, key, payloadOf: () => readonly unknown[] | null) => {
      if (cachePlace === null) return;
      const entry = { ...cachePlace, cacheKey: cacheKeyOf(kind, key) };
      const payload = payloadOf();
      await (payload ? askCache('write', { ...entry, payload }) : askCache('delete', entry));
    },
  );
  const keepEntries = (next: readonly ConversationEntry[]) => {
    entries.value = next;
    return keep('history', 'conversations', () => next);
  };

  const find = (id: string | null) => entries.value.find((entry) => entry.id === id);
  /** All else that belongs to it stays. */
  const removeEntry = (id: string) => keepEntries(entries.value.filter((entry) => entry.id !== id));

  return {
    /** Empty where there is none. */
    workspaceId,
    entries,
    find,
    /** What stands in the question boxes that the user has left. */
    leftDrafts: new Map<string | null, Draft>(),
    async load(): Promise<void> {
      entries.value = await readCached('history', 'conversations');
    },
    /** Puts a conversation first, with its first question as its title. */
    addOrMoveToTop(id: string, firstQuestion: string): Promise<void> {
      const title = titleOf(firstQuestion);
      const known = find(id);
      return keepEntries([known ?? { id, title }, ...entries.value.filter((entry) => entry !== known)]);
    },
    /** What isn't in the list stays out of it. */
    async changeEntry(id: string, changes: Partial<ConversationEntry>): Promise<void> {
      if (find(id))
        await keepEntries(entries.value.map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)));
    },
    removeEntry,
    async remove(id: string): Promise<void> {
      await keep('messages', id, () => null);
      this.leftDrafts.delete(id);
      await keep('files', draftKey(id), () => null);
      await removeEntry(id);
    },
    /** Nothing that still arrives is kept. */
    async deleteAll(): Promise<void> {
      const kept = cachePlace;
      cachePlace = null;
      if (kept) await askCache('delete', kept);
    },
    /** At once, also behind what a slow disk still writes, and in the order in which it was kept. */
    flushSaves,
    /** As they were last seen, also where a full disk hasn't taken them yet. */
    readTurns: async (id: string) =>
      (unwritten('messages', id)?.() as ShownTurn[] | null | undefined) ??
      readCached<ShownTurn>('messages', id),
    keepTurns: (id: string, turns: readonly ShownTurn[]) => keep('messages', id, () => turnsToKeep(turns)),
    async readDraft(id: string | null): Promise<Draft | undefined> {
      const [draft] = await readCached<Draft>('files', draftKey(id));
      return draft;
    },
    /** Null for one that was sent. */
    keepDraft: (id: string | null, draft: Draft | null) =>
      keep('files', draftKey(id), () => draft && [draft]),
    async readUnsaved(): Promise<UnsavedText | undefined> {
      const last = unwritten('files', UNSAVED_TEXT_KEY);
      const [unsaved] = (last ? last() : await readCached('files', UNSAVED_TEXT_KEY)) ?? [];
      return unsaved as UnsavedText | undefined;
    },
    keepUnsaved: (unsaved: UnsavedText) => keep('files', UNSAVED_TEXT_KEY, () => [unsaved]),
    /** Where that fails, it is tried again without anybody's doing. */
    forgetUnsaved: () => void keep('files', UNSAVED_TEXT_KEY, () => null).catch(() => {}),
  };
}

const UNSAVED_TEXT_KEY = 'document';
/** A new conversation has no id yet. */
const draftKey = (id: string | null) => `draft:${id ?? 'new'}`;

const RETRY_DELAY_MS = 2000;

/**
 * While a document is being written, the next one for its place waits; of several only the last is written. Everybody
 * learns when his own, or a later one, is there. What fails is tried again: the user may make room on a full disk. What
 * is too long stays so.
 */
function createWriteQueue<Payload>(write: (kind: string, key: string, payload: Payload) => Promise<void>) {
  interface Job {
    payload: Payload;
    readonly written: Promise<void>;
    begin(): void;
  }
  const waitingJobs = new Map<string, Job>();
  /** Until it is written. */
  const lastJobs = new Map<string, Job>();
  function keep(kind: string, key: string, payload: Payload): Promise<void> {
    const place = `${kind}/${key}`;
    const next = waitingJobs.get(place);
    if (next) {
      next.payload = payload;
      // Behind what was kept since.
      waitingJobs.delete(place);
      waitingJobs.set(place, next);
      return next.written;
    }
    const { promise: written, resolve } = Promise.withResolvers<void>();
    const begin = () => {
      if (waitingJobs.get(place) !== job) return;
      waitingJobs.delete(place);
      resolve(write(kind, key, job.payload));
    };
    const job: Job = { payload, written, begin };
    const earlier = lastJobs.get(place)?.written ?? Promise.resolve();
    earlier.then(begin, begin);
    waitingJobs.set(place, job);
    lastJobs.set(place, job);
    const isLast = () => lastJobs.get(place) === job;
    const end = () => isLast() && lastJobs.delete(place);
    const tryAgain = () => isLast() && keep(kind, key, job.payload).catch(() => {});
    written.then(end, (error) => (isTooLongToKeep(error) ? end() : setTimeout(tryAgain, RETRY_DELAY_MS)));
    return written;
  }
  function flushSaves(): void {
    for (const job of waitingJobs.values()) job.begin();
  }
  return {
    keep,
    flushSaves,
    unwritten: (kind: string, key: string) => lastJobs.get(`${kind}/${key}`)?.payload,
  };
}
