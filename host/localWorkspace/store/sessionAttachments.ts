// Files that the user has attached to a chat session. They lie in a separate folder of the workspace and are listed
// only in their session. They are deleted with the session, unless the user moves them to his own files.
import { existsSync, mkdirSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { toText } from '#shared/simpleValues.ts';
import { type PublicFile, SESSION_ATTACHMENT_AREA, type WrittenFile } from '#shared/workspaceRecords.ts';
import { fsyncDirectory, type PreparedFile } from '../atomicWrite.ts';
import { hashIdentity } from '../local-agent-crypto.ts';
import {
  assertRoomForAttachment,
  enforceSessionAttachmentBudget,
  removeAttachmentsOf,
} from './attachmentBudget.ts';
import { pruneEmptyAttachmentDirs, SESSION_ATTACHMENT_DIR_NAME } from './attachmentFiles.ts';
import { audited } from './auditLog.ts';
import type { StoreContext } from './context.ts';
import { storeError } from './errors.ts';
import { extensionOf, SUPPORTED_EXTENSIONS } from './fileKinds.ts';
import { type FileLocation, type FileRequest, locatePath } from './fileLocation.ts';
import { moveFile, writeNewFile } from './fileWrites.ts';
import {
  type BytesSource,
  cleanImportName,
  findFreeName,
  findSourceFile,
  type IncomingFile,
  readSource,
  toIncomingFile,
} from './imports.ts';
import { ATTACHMENT_SESSION_ID_PATTERN, assertId, isMatch, WORKSPACE_ID_PATTERN } from './inputChecks.ts';
import { resolve } from './paths.ts';
import {
  type FileRow,
  type OwnerRequest,
  publicFile,
  publicFileFromIndexed,
  removeIndexedFile,
  requireFile,
  requireWorkspace,
  requireWorkspaceRow,
  type WorkspaceRequest,
} from './records.ts';
import { writeUnderLock } from './runningWrite.ts';

const MAX_LISTED = 500;

interface SessionRequest extends WorkspaceRequest {
  readonly sessionId: string;
}

type AttachmentRequest = SessionRequest & FileRequest;

/** The attachment's content: `bytes` or, without them, a file on the disk. */
interface AttachmentSource extends Omit<BytesSource, 'bytes'> {
  readonly bytes?: Uint8Array | null;
  readonly sourcePath?: string;
}

/** Attaches a file to a session. If the name is taken, adds a number to it. */
export function importSessionAttachment(
  context: StoreContext,
  { ownerScope, workspaceId, sessionId, ...givenSource }: SessionRequest & AttachmentSource,
): Promise<WrittenFile> {
  const request = { ownerScope, workspaceId };
  return audited(
    context,
    'document_import',
    (file) => ({ ...request, fileId: file?.id }),
    async () => {
      requireWorkspace(context, request);
      const checkedSessionId = assertAttachmentSessionId(sessionId);
      const { name, size, source } = findAttachmentSource(context, givenSource);
      const locate = () => {
        const folder = locatePath(context, { ...request, relativePath: SESSION_ATTACHMENT_DIR_NAME });
        return { ...folder, target: path.join(folder.target, checkedSessionId, name) };
      };
      const writeAttachment = ({ workspace, target, relative }: FileLocation, content?: PreparedFile) => {
        assertRoomForAttachment(context, checkedSessionId, size);
        const sessionDir = path.dirname(target);
        mkdirSync(sessionDir, { recursive: true, mode: 0o700 });
        try {
          const relativePath = findFreeName(workspace, path.posix.join(relative, checkedSessionId, name));
          const location = { workspace, ...resolve(workspace, relativePath) };
          // This may delete attachments of other sessions. So it must come after `resolve`, which refuses invalid
          // names.
          enforceSessionAttachmentBudget(context, {
            excludeSession: checkedSessionId,
            pendingBytes: size,
          });
          const options = { area: SESSION_ATTACHMENT_AREA, sessionId: checkedSessionId } as const;
          return writeNewFile(context, location, content ?? readSource(context, source), options);
        } finally {
          // Removes the session's folder if the import has failed and left it empty.
          pruneEmptyAttachmentDirs(sessionDir);
        }
      };
      const file = await writeUnderLock(context, locate, writeAttachment, {
        sessionId: checkedSessionId,
        prepare: ({ workspace }, running) => running.copyContent(source, workspace.root),
      });
      return publicFileFromIndexed(file);
    },
  );
}

function findAttachmentSource(context: StoreContext, { bytes, ...source }: AttachmentSource): IncomingFile {
  if (bytes !== undefined && bytes !== null) return toIncomingFile(context, { ...source, bytes });
  const name = cleanImportName(source.fileName);
  if (!SUPPORTED_EXTENSIONS.has(extensionOf(name))) throw storeError('FORMAT_UNSUPPORTED');
  const file = findSourceFile(context, source.sourcePath);
  const extension = extensionOf(file.name);
  return { ...file, name: extension === extensionOf(name) ? name : name + extension };
}

function assertAttachmentSessionId(value: unknown): string {
  const sessionId = toText(value).trim();
  if (!isMatch(sessionId, ATTACHMENT_SESSION_ID_PATTERN)) throw storeError('ATTACHMENT_SESSION_ID_INVALID');
  return sessionId;
}

/** Returns the session's attachments, last changed first. Works even if the workspace's folder is missing. */
export function listSessionAttachments(context: StoreContext, request: SessionRequest): PublicFile[] {
  assertId(request.workspaceId, WORKSPACE_ID_PATTERN, 'workspace id');
  const sessionId = assertAttachmentSessionId(request.sessionId);
  return context.database
    .all<FileRow>(
      `SELECT * FROM linked_files WHERE workspace_id = ? AND session_id = ? AND area = 'session_attachment'
       ORDER BY updated_at DESC, rowid DESC LIMIT ?`,
      requireWorkspaceRow(context, request).id,
      sessionId,
      MAX_LISTED,
    )
    .map((row) => publicFile(context, row));
}

/** Deletes an attachment without making a backup. */
export function removeSessionAttachment(context: StoreContext, request: AttachmentRequest): Promise<true> {
  return audited(
    context,
    'document_delete',
    () => request,
    () =>
      writeUnderLock(
        context,
        () => findAttachment(context, request),
        ({ workspace, row, relativePath, target }) => {
          if (existsSync(target)) {
            unlinkSync(resolve(workspace, relativePath).target);
            fsyncDirectory(path.dirname(target));
          }
          removeIndexedFile(context, row.id);
          pruneEmptyAttachmentDirs(path.dirname(target));
          return true;
        },
      ),
  );
}

/** Moves an attachment to the user's own files in the workspace's folder. The file keeps its id. */
export function moveSessionAttachmentToMyFile(
  context: StoreContext,
  request: AttachmentRequest,
): Promise<WrittenFile> {
  return audited(
    context,
    'document_import',
    (file) => ({ ...request, fileId: file?.id }),
    () =>
      writeUnderLock(
        context,
        () => findAttachment(context, request),
        ({ workspace, row, relativePath }) => {
          const { target } = resolve(workspace, relativePath, { mustExist: true });
          const newTarget = resolve(workspace, findFreeName(workspace, path.basename(target))).target;
          const options = { area: 'my_file', preferredFileId: row.id, sessionId: null } as const;
          const file = moveFile(context, workspace, [target, newTarget], options);
          pruneEmptyAttachmentDirs(path.dirname(target));
          return publicFileFromIndexed(file);
        },
      ),
  );
}

/** Finds an attachment of the session. Throws if the file is attached to another session or isn't an attachment. */
function findAttachment(context: StoreContext, request: AttachmentRequest) {
  const workspace = requireWorkspace(context, request);
  const sessionId = assertAttachmentSessionId(request.sessionId);
  const row = requireFile(context, workspace.id, request.fileId);
  if (row.area !== SESSION_ATTACHMENT_AREA || row.session_id !== sessionId)
    throw storeError('FILE_NOT_FOUND');
  const relativePath = context.database.unseal(row.relative_path_enc);
  return { workspace, row, relativePath, target: path.join(workspace.root, relativePath) };
}

/** Removes the attachments of a deleted session from all workspaces of the owner. */
export function cleanupSessionAttachments(
  context: StoreContext,
  { ownerScope, sessionId }: OwnerRequest & { readonly sessionId: string },
): { readonly removed: number } {
  const checkedSessionId = assertAttachmentSessionId(sessionId);
  for (const running of context.runningWrites) {
    if (running.subject.sessionId === checkedSessionId) running.stop();
  }
  return { removed: removeAttachmentsOf(context, checkedSessionId, hashIdentity(ownerScope)) };
}
