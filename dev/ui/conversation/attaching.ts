// The files that go with a question. They may take a while to come: the agent has to start first, a large scan is copied, or
// the drive is slow. Whoever sends his question meanwhile means them, too.
import { signal } from '@preact/signals';
import type { CaseFile } from '../files/caseFiles.ts';
import { idOf, rememberOwnVersion } from '../files/ownVersions.ts';
import { pause } from '../pause.ts';
import type { Conversation } from './conversation.ts';
import { attachToDraft, haveSameBox, isBeingSent } from './draft.ts';
import type { Draft } from './joinedDrafts.ts';
import type { AttachedFile } from './question.ts';
import { focusQuestionBox } from './questionField.ts';

type AttachableFile = AttachedFile & Pick<CaseFile, 'capability'>;

const REFUSAL_READ_MS = 1000;

interface Arrival {
  readonly conversation: Conversation;
  /** Settles once all its files are there. */
  finished: Promise<unknown>;
  /** Sent meanwhile. Where it comes back, the box takes what is still to come. */
  question?: Draft;
}

const arrivals = signal<readonly Arrival[]>([]);

function forgetArrival(arrival: Arrival): void {
  arrivals.value = arrivals.value.filter((other) => other !== arrival);
}

const isSent = ({ question }: Arrival): boolean => question !== undefined && isBeingSent(question);

/** The work gives its files one by one, with their session where they belong to that alone. */
export async function attachWhenReady(
  conversation: Conversation,
  provideFiles: (attach: (file: AttachableFile, sessionId?: string) => Promise<void>) => Promise<unknown>,
): Promise<void> {
  // Until the files are there, he may have turned to something else.
  focusQuestionBox();
  const arrival: Arrival = { conversation, finished: Promise.resolve() };
  arrivals.value = [...arrivals.value, arrival];
  arrival.finished = provideFiles((file, sessionId) => attach(arrival, file, sessionId));
  arrival.finished.catch(waitUntilRefusalRead).finally(() => forgetArrival(arrival));
  await arrival.finished.catch((error) => {
    // Else the question comes back with it.
    if (!isSent(arrival)) throw error;
  });
}

/** Whoever sends his question before that, without having written on, gets it back with the reason. */
const waitUntilRefusalRead = () =>
  Promise.race([
    pause(REFUSAL_READ_MS),
    new Promise((resolve) => addEventListener('input', resolve, { once: true })),
  ]);

async function attach(arrival: Arrival, file: AttachableFile, sessionId?: string): Promise<void> {
  const { conversation, question } = arrival;
  const attached = sendableFile(file);
  rememberOwnVersion(attached);
  if (question && isSent(arrival))
    Object.assign(question, {
      files: withFile(question.files, attached),
      sessionId: sessionId ?? question.sessionId,
    });
  else await attachToDraft(conversation, attached, sessionId);
}

/** On their way to the question that is being written there. */
export const arrivalsFor = (conversation: Conversation): readonly Arrival[] =>
  arrivals.value.filter((arrival) => !isSent(arrival) && isForBoxOf(conversation, arrival.conversation));

/** Settles once they are with the question. */
export async function waitForFiles(question: Draft, conversation: Conversation): Promise<void> {
  const ownArrivals = arrivalsFor(conversation);
  for (const arrival of ownArrivals) arrival.question = question;
  await Promise.all(ownArrivals.map((arrival) => arrival.finished.finally(() => forgetArrival(arrival))));
}

/** Whoever has given a file to an empty conversation finds it in the next new one. */
const isForBoxOf = (conversation: Conversation, attachedTo: Conversation): boolean =>
  attachedTo === conversation || (attachedTo.turns.length === 0 && haveSameBox(attachedTo, conversation));

/** In place of the same one attached before, which may have been another version. */
const withFile = (files: readonly AttachedFile[], file: AttachedFile): readonly AttachedFile[] => [
  ...files.filter((other) => idOf(other) !== file.id),
  file,
];

/** The host refuses pictures with a question. The agent reads them by itself, once it knows of them. */
function sendableFile(file: AttachableFile): AttachedFile {
  if (file.capability.preview_kind === 'image')
    throw new Error('图片不能附在问题上。在问题里写上文件名，助手就会去读');
  return toAttachedFile(file);
}

/** What is kept of a file with its question. */
export function toAttachedFile(file: AttachedFile): AttachedFile {
  const { id, workspace_id, name, area, relative_path, content_hash, truncationLimit } = file;
  return { id, workspace_id, name, area, relative_path, content_hash, truncationLimit };
}
