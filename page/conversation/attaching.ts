// Attaches files to a question. This may take a while: the agent may have to start, a file may be large, or the drive
// slow. If the user sends the question meanwhile, it waits for the files.
import { signal } from '@preact/signals';
import { pause } from '../common/pause.ts';
import type { CaseFile } from '../files/caseFiles.ts';
import { idOf, rememberUserVersion } from '../files/userVersions.ts';
import type { Conversation } from './conversation.ts';
import { attachToDraft, haveSameBox, isBeingSent } from './draft.ts';
import type { Draft } from './joinedDrafts.ts';
import type { AttachedFile } from './question.ts';
import { focusQuestionBox } from './questionField.ts';

type AttachableFile = AttachedFile & Pick<CaseFile, 'capability'>;

const REFUSAL_READ_MS = 1000;

/** Files that are being attached. */
interface Arrival {
  readonly conversation: Conversation;
  /** Resolves when all the files are attached. Rejects if a file is refused. */
  finished: Promise<unknown>;
  /**
   * Set if the user has already sent the question. The files are then added to this question, unless it has come back
   * to the question box: then they are attached there.
   */
  question?: Draft;
}

const arrivals = signal<readonly Arrival[]>([]);

function forgetArrival(arrival: Arrival): void {
  arrivals.value = arrivals.value.filter((other) => other !== arrival);
}

const isSent = ({ question }: Arrival): boolean => question !== undefined && isBeingSent(question);

/**
 * Attaches the files that `provideFiles` passes to `attach`. If it also passes a `sessionId`, a new conversation uses
 * that session.
 */
export async function attachWhenReady(
  conversation: Conversation,
  provideFiles: (attach: (file: AttachableFile, sessionId?: string) => Promise<void>) => Promise<unknown>,
): Promise<void> {
  // Focus the question box now. When the files are there, the user may already be doing something else.
  focusQuestionBox();
  const arrival: Arrival = { conversation, finished: Promise.resolve() };
  arrivals.value = [...arrivals.value, arrival];
  arrival.finished = provideFiles((file, sessionId) => attach(arrival, file, sessionId));
  arrival.finished.catch(waitUntilRefusalRead).finally(() => forgetArrival(arrival));
  await arrival.finished.catch((error) => {
    // If the question has been sent, it comes back with this error, so the error isn't reported here.
    if (!isSent(arrival)) throw error;
  });
}

/**
 * Waits until the user has had time to read why a file was refused, or until he types. A question that he sends earlier
 * isn't sent without the file: it comes back with the reason.
 */
const waitUntilRefusalRead = () =>
  Promise.race([
    pause(REFUSAL_READ_MS),
    new Promise((resolve) => addEventListener('input', resolve, { once: true })),
  ]);

async function attach(arrival: Arrival, file: AttachableFile, sessionId?: string): Promise<void> {
  const { conversation, question } = arrival;
  const attached = sendableFile(file);
  rememberUserVersion(attached);
  if (question && isSent(arrival))
    Object.assign(question, {
      files: withFile(question.files, attached),
      sessionId: sessionId ?? question.sessionId,
    });
  else await attachToDraft(conversation, attached, sessionId);
}

/** Returns the files that are still being attached to the unsent question of this conversation. */
export const arrivalsFor = (conversation: Conversation): readonly Arrival[] =>
  arrivals.value.filter(
    (arrival) => !isSent(arrival) && receivesFilesFor(conversation, arrival.conversation),
  );

/** Waits for the files that are still being attached, and adds them to the question. Rejects if a file is refused. */
export async function waitForFiles(question: Draft, conversation: Conversation): Promise<void> {
  const ownArrivals = arrivalsFor(conversation);
  for (const arrival of ownArrivals) arrival.question = question;
  await Promise.all(ownArrivals.map((arrival) => arrival.finished.finally(() => forgetArrival(arrival))));
}

/**
 * True if files for `attachedTo` belong in the question box of `conversation`. In a workspace, all conversations
 * without questions share one box.
 */
const receivesFilesFor = (conversation: Conversation, attachedTo: Conversation): boolean =>
  attachedTo === conversation || (attachedTo.turns.length === 0 && haveSameBox(attachedTo, conversation));

/** Adds a file. Replaces the same file if it was attached before, because it may have changed since. */
const withFile = (files: readonly AttachedFile[], file: AttachedFile): readonly AttachedFile[] => [
  ...files.filter((other) => idOf(other) !== file.id),
  file,
];

/** Throws for pictures: the host refuses them. The agent can read a picture itself if the question names it. */
function sendableFile(file: AttachableFile): AttachedFile {
  if (file.capability.preview_kind === 'image')
    throw new Error('图片不能附在问题上。在问题里写上文件名，助手就会去读');
  return pickStoredFields(file);
}

/** Returns only the fields that are stored with a question. */
export function pickStoredFields(file: AttachedFile): AttachedFile {
  const { id, workspace_id, name, area, relative_path, content_hash, truncationLimit } = file;
  return { id, workspace_id, name, area, relative_path, content_hash, truncationLimit };
}
