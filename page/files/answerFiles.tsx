/*
 * Draws the files below one answer and connects their buttons to the functions of agentFiles.ts.
 * Files already assigned to the turn can be opened or fetched from the cloud, while waiting files
 * can be saved or refused. A waiting row remembers only its last name conflict, which decides the
 * buttons it offers next. The row itself disappears when the conversation's list of waiting files
 * is read again after a decision.
 */
import { useState } from 'preact/hooks';
import { artifactKeyOf } from '#shared/protocol/index.ts';
import { Action } from '../common/action.tsx';
import type { TurnProps } from '../conversation/turn.tsx';
import {
  fetchFromCloud,
  isInCloud,
  type NameConflict,
  openSavedFile,
  refuseFile,
  saveFile,
  type WaitingFile,
  waitingFilesOf,
} from './agentFiles.ts';

/** Lists the files that the agent has made for an answer, with buttons to save or refuse those that wait. */
export function AnswerFiles({ turn, conversation }: TurnProps) {
  const { agentFiles = [] } = turn;
  const waiting = waitingFilesOf({ turn, conversation });
  // While the answer is streaming, `waitingFilesOf` returns no files, so an unfinished answer
  // without assigned files gets no list element.
  if (agentFiles.length + waiting.length === 0) return null;
  return (
    <ul class="answer-files" aria-label="助手生成的文件">
      {agentFiles.map((file) => (
        <li key={artifactKeyOf(file)}>
          {isInCloud(file) ? (
            <>
              <b>{file.displayName}</b>
              <span>在云端</span>
              <Action run={() => fetchFromCloud(conversation, turn, file)}>保存到工作空间</Action>
            </>
          ) : (
            <Action run={() => openSavedFile(file)}>{file.displayName}</Action>
          )}
        </li>
      ))}
      {waiting.map((file) => (
        <WaitingRow key={file.candidateId} file={file} />
      ))}
    </ul>
  );
}

function WaitingRow({ file }: { readonly file: WaitingFile }) {
  const [nameConflict, setNameConflict] = useState<NameConflict | null>(null);
  // A result of null clears the conflict, and a conflict object switches the row to its other
  // buttons. The suggested name may conflict too, and then the newer suggestion replaces it.
  const save = (choice?: Parameters<typeof saveFile>[1]) =>
    saveFile(file, choice).then(setNameConflict, (error) => {
      // The file that should be replaced may have changed, so let the user start again.
      setNameConflict(null);
      // Rethrown so that the promise returned to `Action` still rejects. Otherwise, a failed save
      // would look like a finished one.
      throw error;
    });
  return (
    <li>
      <b>{file.displayName}</b>
      {nameConflict === null ? (
        <>
          <span>还没有保存</span>
          <Action run={() => save()}>保存</Action>
        </>
      ) : (
        <>
          <span>已有同名文件</span>
          <Action run={() => save({ decision: 'create', displayName: nameConflict.suggestedName })}>
            存为《{nameConflict.suggestedName}》
          </Action>
          {nameConflict.replaceDecision && (
            <Action run={() => save(nameConflict.replaceDecision!)}>替换原文件</Action>
          )}
        </>
      )}
      <Action run={() => refuseFile(file)}>不要</Action>
    </li>
  );
}
