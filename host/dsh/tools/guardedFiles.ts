// Makes tools ask the user about certain files even if he has allowed the tool: files that he has refused before, and
// files that he attached only for masking, if the model would read them.
import { isFilled } from '#shared/simpleValues.ts';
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

/**
 * The refused files by session and file id. The value is true if the user refused to send the file's text to the model.
 */
const refusedFilesBySession = new Map<string, Map<string, boolean>>();
/** Until `loadAndPersistRefusedFiles` is called, refusals are stored only in memory. */
let saveRefusedFiles = () => {};
const filesToMask = createTurnNotes<string>(Date.now);

/**
 * Like `authorizeToolCall`, for calls that use files of the user. Also asks him if he has refused one of the files
 * before, or has attached it only for masking.
 */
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
    /**
     * False if the call only creates masked copies. True if the model might read the text of the files, for example in
     * an unmasked copy.
     */
    readonly isForModel?: boolean;
    readonly mustAsk?: boolean;
  },
): Promise<ToolAuthorization> {
  const askingSessionId = askingSessionOf(call.sessionId);
  // If the call only masks files, don't ask about files that the user attached to this question for masking.
  const fileIdsToCheck = fileIds.filter(
    (fileId) => isForModel || !includesFileToMask(askingSessionId, [fileId]),
  );
  const isGuarded = () =>
    includesFileToMask(askingSessionId, fileIdsToCheck) ||
    fileIdsToCheck.some((fileId) => refusedFilesBySession.get(askingSessionId)?.has(fileId));
  async function askLocal(ask: LocalApprovalAsk) {
    const isReading = ask.dataEgress?.contentClass === 'full-content';
    const noteRefused = () => refuseFiles(askingSessionId, fileIds, isReading);
    const answer = await channel.askLocal({ ...ask, onRefused: noteRefused });
    // Remove the refusal only if the user has let the model read the text. Permission for a copy on this computer isn't
    // enough.
    if (answer === 'allowed-once' && isReading) allowFiles(askingSessionId, fileIds);
    return answer;
  }
  return authorizeToolCall({ broker, channel: { askLocal } }, call, card, {
    mustAsk: () => mustAsk || isGuarded(),
  });
}

type RefusedFile = readonly [sessionId: string, fileId: string, isReading: boolean];
const MAX_STORED_FILES = 5000;

/** Loads the refused files from `filePath` and saves all changes there. So a refusal still applies after a restart. */
export function loadAndPersistRefusedFiles(filePath: string): void {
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

/**
 * True if the user refused to send the text of the file to the model. False if he refused only other uses of the file.
 */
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

/**
 * Removes the refusal of these files. Call this also when the user attaches the files to a question, because the model
 * then gets their text.
 */
export function allowFiles(sessionId: string, fileIds: readonly string[]): void {
  const refused = refusedFilesBySession.get(sessionId);
  if (refused && fileIds.filter((fileId) => refused.delete(fileId)).length > 0) saveRefusedFiles();
}

export function forgetRefusedFiles(sessionId: string): void {
  if (refusedFilesBySession.delete(sessionId)) saveRefusedFiles();
}

/** True if the user attached at least one of these files only for masking, and that turn hasn't ended. */
export function includesFileToMask(sessionId: string, fileIds: readonly string[]): boolean {
  return filesToMask.of(askingSessionOf(sessionId)).some((fileId) => fileIds.includes(fileId));
}

/**
 * The files also count as refused: in later questions, too, the model may read them only if the user allows it or
 * attaches them again.
 */
export function markFilesToMask(sessionId: string, fileIds: readonly string[]): void {
  for (const fileId of fileIds) filesToMask.add(sessionId, fileId);
  refuseFiles(sessionId, fileIds, true);
}

export function forgetFilesToMask(sessionId: string, endedAt?: number): void {
  filesToMask.clear(sessionId, endedAt);
}
