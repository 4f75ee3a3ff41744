// About which files the user is asked until the turn ends, whichever tool takes them up: those that he has refused once,
// and those that he gave to be masked only, where a tool would read them for the model.
import {
  type ApprovalCardText,
  authorizeToolCall,
  type CallToAuthorize,
  type ToolAuthority,
  type ToolAuthorization,
} from './authorizeToolCall.ts';
import { askingSessionOf } from './toolServices.ts';
import { createTurnNotes } from './turnNotes.ts';

interface FileInCall {
  readonly fileId: string;
  isRefused: boolean;
}

/** Noted before the user is asked: a card that the turn's end takes away is no refusal for the next turn. */
const filesInCalls = createTurnNotes<FileInCall>(Date.now);
const filesToMask = createTurnNotes<string>(Date.now);

/** As `authorizeToolCall`, for a call that takes up files of the user. */
export async function authorizeFileCall(
  authority: ToolAuthority,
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
  const isGuarded = () =>
    filesInCalls.of(asking).some((file) => file.isRefused && fileIds.includes(file.fileId)) ||
    (isForModel && isOnlyToBeMasked(asking, fileIds));
  const files = fileIds.map((fileId) => ({ fileId, isRefused: false }));
  for (const file of files) filesInCalls.add(asking, file);
  const leave = await authorizeToolCall(authority, call, card, { mustAsk: () => mustAsk || isGuarded() });
  if (!leave.ok && leave.refusal === 'rejected') for (const file of files) file.isRefused = true;
  return leave;
}

export function isOnlyToBeMasked(sessionId: string, fileIds: readonly string[]): boolean {
  return filesToMask.of(askingSessionOf(sessionId)).some((fileId) => fileIds.includes(fileId));
}

export function noteFilesToMask(sessionId: string, fileIds: readonly string[]): void {
  for (const fileId of fileIds) filesToMask.add(sessionId, fileId);
}

export function forgetGuardedFiles(sessionId: string, endedAt?: number): void {
  filesInCalls.clear(sessionId, endedAt);
  filesToMask.clear(sessionId, endedAt);
}
