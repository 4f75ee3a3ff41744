// About which files the user is asked, whichever tool takes them up: those that he has refused, until he lets the model
// read them, and, until the turn ends, those that he gave to be masked only, where a tool would read them for the model.
import { isFilled } from '../../../src/services/dsh/text.ts';
import { createListDocument } from '../../common/listDocument.ts';
import { documentFiles } from '../../common/smallDocument.ts';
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
const refusedFilesBySession = new Map<string, Map<string, boolean>>();
/** Without a file they last as long as the process. */
let saveRefusedFiles = () => {};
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
  const askingSessionId = askingSessionOf(call.sessionId);
  // He gave the others for just this.
  const fileIdsToCheck = fileIds.filter(
    (fileId) => isForModel || !isOnlyToBeMasked(askingSessionId, [fileId]),
  );
  const isGuarded = () =>
    isOnlyToBeMasked(askingSessionId, fileIdsToCheck) ||
    fileIdsToCheck.some((fileId) => refusedFilesBySession.get(askingSessionId)?.has(fileId));
  async function askLocal(ask: LocalApprovalAsk) {
    const isReading = ask.dataEgress?.contentClass === 'full-content';
    const noteRefused = () => refuseFiles(askingSessionId, fileIds, isReading);
    const answer = await channel.askLocal({ ...ask, onRefused: noteRefused });
    // Leave to make a copy here is none to send the text.
    if (answer === 'allowed-once' && isReading) allowFiles(askingSessionId, fileIds);
    return answer;
  }
  return authorizeToolCall({ broker, channel: { askLocal } }, call, card, {
    mustAsk: () => mustAsk || isGuarded(),
  });
}

type RefusedFile = readonly [sessionId: string, fileId: string, isReading: boolean];
const MAX_STORED_FILES = 5000;

/** Whoever quits and opens the conversation again has still refused them. */
export function persistRefusedFiles(filePath: string): void {
  const { list, change } = createListDocument({
    ...documentFiles,
    filePath,
    listKey: 'refused_files',
    isItem: (file): file is RefusedFile => Array.isArray(file) && file.slice(0, 2).every(isFilled),
    maxItems: MAX_STORED_FILES,
  });
  for (const [sessionId, fileId, isReading] of list()) markRefused(sessionId, fileId, isReading);
  saveRefusedFiles = () =>
    void change(() =>
      Array.from(refusedFilesBySession, ([sessionId, files]) =>
        Array.from(files, ([fileId, isReading]) => [sessionId, fileId, isReading] as const),
      ).flat(),
    );
}

/** Whether the user doesn't want the model to read it. */
export const isReadingRefused = (sessionId: string, fileId: string): boolean =>
  refusedFilesBySession.get(askingSessionOf(sessionId))?.get(fileId) === true;

function refuseFiles(sessionId: string, fileIds: readonly string[], isReading: boolean): void {
  for (const fileId of fileIds) markRefused(sessionId, fileId, isReading);
  saveRefusedFiles();
}

function markRefused(sessionId: string, fileId: string, isReading: boolean): void {
  const refused = refusedFilesBySession.get(sessionId) ?? new Map<string, boolean>();
  refusedFilesBySession.set(sessionId, refused);
  refused.set(fileId, isReading || refused.get(fileId) === true);
}

/** Also for what the user attaches to a question, with which the model gets the text. */
export function allowFiles(sessionId: string, fileIds: readonly string[]): void {
  const refused = refusedFilesBySession.get(sessionId);
  if (refused && fileIds.filter((fileId) => refused.delete(fileId)).length > 0) saveRefusedFiles();
}

export function forgetRefusedFiles(sessionId: string): void {
  if (refusedFilesBySession.delete(sessionId)) saveRefusedFiles();
}

export function isOnlyToBeMasked(sessionId: string, fileIds: readonly string[]): boolean {
  return filesToMask.of(askingSessionOf(sessionId)).some((fileId) => fileIds.includes(fileId));
}

export function markFilesToMask(sessionId: string, fileIds: readonly string[]): void {
  for (const fileId of fileIds) filesToMask.add(sessionId, fileId);
}

export function forgetFilesToMask(sessionId: string, endedAt?: number): void {
  filesToMask.clear(sessionId, endedAt);
}
