// The conversations of a workspace, with their titles, turns and unsent questions. The page stores them in the host's
// encrypted cache. The engine has its own record of each conversation.
import { signal } from '@preact/signals';
import { cutCodePoints, toOneLine } from '#shared/simpleValues.ts';
import { isTooLongToSaveError } from '../common/errorTexts.ts';
import type { UnsavedText } from '../files/openText.ts';
import { askCache } from '../host.ts';
import type { Workspace } from '../workspace/workspaces.ts';
import { cacheKeyOf, cachePlaceOf } from './cacheKeys.ts';
import type { Draft } from './joinedDrafts.ts';
import type { ShownTurn } from './question.ts';
import { turnsToKeep } from './turnsToKeep.ts';

export interface ConversationEntry {
  readonly id: string;
  readonly title: string;
  /** The id of the conversation's copy in the user's cloud account. */
  readonly cloudId?: string;
  /**
   * The title of the copy in the cloud, made from the first question that was copied. Earlier questions aren't in the
   * cloud.
   */
  readonly cloudTitle?: string;
  /** True if the conversation began with an instruction that the user wrote on the web. */
  readonly isFromWeb?: boolean;
  /** How many turns there were when the workspace was shared. These turns aren't copied to the cloud. */
  readonly keptTurns?: number;
}

const TITLE_LENGTH = 24;

export const titleOf = (question: string): string => cutCodePoints(toOneLine(question), TITLE_LENGTH);

export type Conversations = ReturnType<typeof createConversations>;

const conversationsByWorkspace = new Map<string, Promise<Conversations>>();

/** Starts all waiting saves at once, because a closing page can't wait until a slow disk has finished. */
export function flushAllSaves(): void {
  for (const conversations of conversationsByWorkspace.values())
    conversations.then(({ flushSaves }) => flushSaves()).catch(() => {});
}

/**
 * Returns the same object each time for a workspace. Without a workspace, the conversations aren't stored and are lost
 * when the page closes.
 */
export async function openConversations(workspace: Workspace | null): Promise<Conversations> {
  if (!workspace) return createConversations();
  const { id } = workspace;
  const opening = conversationsByWorkspace.get(id) ?? loadConversations(id);
  conversationsByWorkspace.set(id, opening);
  opening.catch(() => conversationsByWorkspace.delete(id));
  return opening;
}

async function loadConversations(workspaceId: string): Promise<Conversations> {
  const conversations = createConversations(workspaceId);
  await conversations.load();
  return conversations;
}

/** Deletes everything that is stored for the conversations of a workspace that leaves the list. */
export async function deleteAllConversations(workspace: Workspace): Promise<void> {
  const conversations = await openConversations(workspace);
  conversationsByWorkspace.delete(workspace.id);
  await conversations.deleteAll();
}

export function createConversations(workspaceId = '') {
  /** The conversation that was used last comes first. */
  const entries = signal<readonly ConversationEntry[]>([]);
  /** Where the conversations are stored in the cache. If null, nothing is stored. */
  let cachePlace = workspaceId ? cachePlaceOf(workspaceId) : null;
  const readCached = async <Value>(kind: string, key: string): Promise<readonly Value[]> =>
    ((cachePlace && (await askCache('read', { ...cachePlace, cacheKey: cacheKeyOf(kind, key) }))) as
      | Value[]
      | null) ?? [];
  /**
   * `payloadOf` returns the value to store, or null to delete the entry. It is called only when the writing begins: a
   * value that a newer one has replaced by then needn't be prepared.
   */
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
  /** Takes a conversation off the list, but leaves its turns and its draft in the cache. */
  const removeEntry = (id: string) => keepEntries(entries.value.filter((entry) => entry.id !== id));

  return {
    /** Empty if there is no workspace. */
    workspaceId,
    entries,
    find,
    /** Drafts of conversations that aren't open, by the conversation's id. The key null is for new conversations. */
    inactiveDrafts: new Map<string | null, Draft>(),
    async load(): Promise<void> {
      entries.value = await readCached('history', 'conversations');
    },
    /** Moves a conversation to the top of the list. If it is new, its first question becomes its title. */
    addOrMoveToTop(id: string, firstQuestion: string): Promise<void> {
      const title = titleOf(firstQuestion);
      const knownEntry = find(id);
      return keepEntries([
        knownEntry ?? { id, title },
        ...entries.value.filter((entry) => entry !== knownEntry),
      ]);
    },
    /** Does nothing if the conversation isn't in the list. */
    async changeEntry(id: string, changes: Partial<ConversationEntry>): Promise<void> {
      if (find(id))
        await keepEntries(entries.value.map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)));
    },
    removeEntry,
    async remove(id: string): Promise<void> {
      await keep('messages', id, () => null);
      this.inactiveDrafts.delete(id);
      await keep('files', draftKey(id), () => null);
      await removeEntry(id);
    },
    /** Deletes everything that is stored for these conversations. From now on, nothing is stored. */
    async deleteAll(): Promise<void> {
      const kept = cachePlace;
      cachePlace = null;
      if (kept) await askCache('delete', kept);
    },
    /** Starts all waiting saves at once, in their order, even if earlier ones are still running. */
    flushSaves,
    /** Returns the latest turns, even if they couldn't be written to the disk yet. */
    readTurns: async (id: string) =>
      (unwritten('messages', id)?.() as ShownTurn[] | null | undefined) ??
      readCached<ShownTurn>('messages', id),
    keepTurns: (id: string, turns: readonly ShownTurn[]) => keep('messages', id, () => turnsToKeep(turns)),
    async readDraft(id: string | null): Promise<Draft | undefined> {
      const [draft] = await readCached<Draft>('files', draftKey(id));
      return draft;
    },
    /** If `draft` is null, deletes the stored draft. */
    keepDraft: (id: string | null, draft: Draft | null) =>
      keep('files', draftKey(id), () => draft && [draft]),
    async readUnsaved(): Promise<UnsavedText | undefined> {
      const last = unwritten('files', UNSAVED_TEXT_KEY);
      const [unsaved] = (last ? last() : await readCached('files', UNSAVED_TEXT_KEY)) ?? [];
      return unsaved as UnsavedText | undefined;
    },
    keepUnsaved: (unsaved: UnsavedText) => keep('files', UNSAVED_TEXT_KEY, () => [unsaved]),
    /** Errors are ignored here, because the write queue tries again by itself. */
    forgetUnsaved: () => void keep('files', UNSAVED_TEXT_KEY, () => null).catch(() => {}),
  };
}

const UNSAVED_TEXT_KEY = 'document';
const draftKey = (id: string | null) => `draft:${id ?? 'new'}`;

const RETRY_DELAY_MS = 2000;

/**
 * Writes values in the background. While a value is being written, the next value for the same key waits, and is
 * replaced if a newer one comes. `keep` resolves when its value, or a newer one, is written, and rejects if that fails.
 * After an error, the value is written again later, because the user may make room on a full disk. Values that are too
 * long aren't tried again.
 */
function createWriteQueue<Payload>(write: (kind: string, key: string, payload: Payload) => Promise<void>) {
  interface Job {
    payload: Payload;
    readonly written: Promise<void>;
    begin(): void;
  }
  const waitingJobs = new Map<string, Job>();
  /** The newest job for each key, until its value is written. */
  const lastJobs = new Map<string, Job>();
  function keep(kind: string, key: string, payload: Payload): Promise<void> {
    const place = `${kind}/${key}`;
    const next = waitingJobs.get(place);
    if (next) {
      next.payload = payload;
      // `flushSaves` starts the jobs in the order of this map, so move the changed job to the end.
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
    const forgetJob = () => isLast() && lastJobs.delete(place);
    const tryAgain = () => isLast() && keep(kind, key, job.payload).catch(() => {});
    written.then(forgetJob, (error) =>
      isTooLongToSaveError(error) ? forgetJob() : setTimeout(tryAgain, RETRY_DELAY_MS),
    );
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
