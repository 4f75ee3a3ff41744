// About which files the user is asked, whichever tool takes them up: those that he has refused, until he lets the model
// read them, and, until the turn ends, those that he gave to be masked only, where a tool would read them for the model.
import type { LocalApprovalAsk } from '../permissionBroker/approvalChannel.ts';
import {
  type ApprovalCardText,
  authorizeToolCall,
  type CallToAuthorize,
  type ToolAuthority,
  type ToolAuthorization,
} from './authorizeToolCall.ts';
import { askingSessionOf } from './toolServices.ts';
import { createTurnNotes } from './turnNotes.ts';

/** By conversation and file, whether it was to be read for the model. */
const refusedFiles = new Map<string, Map<string, boolean>>();
const filesToMask = createTurnNotes<string>(Date.now);

/** As `authorizeToolCall`, for a call that takes up files of the user. */
export async function authorizeFileCall(
  { broker, channel }: ToolAuthority,
  call: CallToAuthorize,
  card: ApprovalCardText,
  {
    fileIds,
    isForModel = true,
    mustAsk = false,
  }: {
    readonly fileIds: readonly string[];
    /** Whether the model may get to read them by it, if only in a copy that isn't masked. */
    readonly isForModel?: boolean;
    readonly mustAsk?: boolean;
  },
): Promise<ToolAuthorization> {
  const asking = askingSessionOf(call.sessionId);
  // He gave the others for just this.
  const inQuestion = fileIds.filter((fileId) => isForModel || !isOnlyToBeMasked(asking, [fileId]));
  const isGuarded = () =>
    isOnlyToBeMasked(asking, inQuestion) ||
    inQuestion.some((fileId) => refusedFiles.get(asking)?.has(fileId));
  async function askLocal(ask: LocalApprovalAsk) {
    let isTurnOver = false;
    const noteTurnOver = () => {
      isTurnOver = true;
    };
    const answer = await channel.askLocal({ ...ask, noteTurnOver });
    const isReading = ask.dataEgress?.contentClass === 'full-content';
    if (answer === 'rejected' && !isTurnOver) refuseFiles(asking, fileIds, isReading);
    // Leave to make a copy here is none to send the text.
    if (answer === 'allowed-once' && isReading) allowFiles(asking, fileIds);
    return answer;
  }
  return authorizeToolCall({ broker, channel: { askLocal } }, call, card, {
    mustAsk: () => mustAsk || isGuarded(),
  });
}

/** Whether the user doesn't want the model to read it. */
export const isReadingRefused = (sessionId: string, fileId: string): boolean =>
  refusedFiles.get(askingSessionOf(sessionId))?.get(fileId) === true;

function refuseFiles(sessionId: string, fileIds: readonly string[], isReading: boolean): void {
  const refused = refusedFiles.get(sessionId) ?? new Map<string, boolean>();
  refusedFiles.set(sessionId, refused);
  for (const fileId of fileIds) refused.set(fileId, isReading || refused.get(fileId) === true);
}

/** Also for what the user attaches to a question, with which the model gets the text. */
export function allowFiles(sessionId: string, fileIds: readonly string[]): void {
  for (const fileId of fileIds) refusedFiles.get(sessionId)?.delete(fileId);
}

export function forgetRefusedFiles(sessionId: string): void {
  refusedFiles.delete(sessionId);
}

export function isOnlyToBeMasked(sessionId: string, fileIds: readonly string[]): boolean {
  return filesToMask.of(askingSessionOf(sessionId)).some((fileId) => fileIds.includes(fileId));
}

export function noteFilesToMask(sessionId: string, fileIds: readonly string[]): void {
  for (const fileId of fileIds) filesToMask.add(sessionId, fileId);
}

export function forgetFilesToMask(sessionId: string, endedAt?: number): void {
  filesToMask.clear(sessionId, endedAt);
}
