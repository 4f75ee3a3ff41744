// Lists the files that were dropped into the open conversation. They belong only to this conversation.
import { useEffect, useState } from 'preact/hooks';
import { desk } from '../activeWorkspace.ts';
import { Action } from '../common/action.tsx';
import { askToConfirm, notify, notifyFailure } from '../common/notices.ts';
import { attachWhenReady } from '../conversation/attaching.ts';
import { detachFile, draft } from '../conversation/draft.ts';
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import { openFile } from './openDocument.ts';

/**
 * Keeps a local copy of the host's list and never edits it by hand: the effect, each move and each
 * deletion read the whole list again.
 */
export function Attachments({ files }: { readonly files: CaseFiles }) {
  const [attachments, setAttachments] = useState<readonly CaseFile[]>([]);
  const { conversation } = desk.value;
  const { id } = conversation;
  const attached = draft.value.files;
  // Without a conversation id, the host isn't asked and the list is emptied, which also removes
  // the rows of a conversation shown before.
  const readAttachments = async () => setAttachments(id ? await files.listAttachments(id) : []);
  // When a file is dropped, it is also attached to the draft. So read the list again when `attached` changes.
  useEffect(() => void readAttachments().catch(notifyFailure), [files, id, attached]);

  const saveToWorkspace = async ({ id: fileId, name }: CaseFile) => {
    // `finally` reads the list again even if the move fails, and passes the error on. The notice
    // below therefore appears only after a successful move.
    await files.moveAttachmentToWorkspace(id!, fileId).finally(readAttachments);
    notify(`《${name}》已存入工作空间`);
  };
  const deleteAttachment = async ({ id: fileId }: CaseFile) => {
    await files.deleteAttachment(id!, fileId).finally(readAttachments);
    // Reached only after the deletion has succeeded, so a file that couldn't be deleted stays
    // attached to the question.
    detachFile(fileId);
  };
  // Hands the deletion over as a callback instead of starting it here, because the copy can't be
  // restored afterwards.
  const confirmRemoval = async (file: CaseFile) =>
    askToConfirm(`移除附件《${file.name}》？这份副本不能再恢复。`, '移除', () => deleteAttachment(file));

  return (
    <ul class="kept">
      {attachments.length === 0 && <li class="hint">拖进对话的文件只属于那个对话，列在这里</li>}
      {attachments.map((file) => (
        <li key={file.id}>
          <Action class="name" title={file.name} run={() => openFile(file)}>
            {file.name}
          </Action>
          <span>
            <Action run={() => attachWhenReady(conversation, (attach) => attach(file))}>附到问题</Action>
            <Action run={() => saveToWorkspace(file)}>存入工作空间</Action>
            <Action run={() => confirmRemoval(file)}>移除</Action>
          </span>
        </li>
      ))}
    </ul>
  );
}
