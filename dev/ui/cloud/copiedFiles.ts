// Keeps copies of shared workspaces' files in the cloud. The host's ledger knows which file has which copy, and what it
// held when it was sent.
import { effect, signal } from '@preact/signals';
import {
  type CloudDeletedRecord,
  copyNameOf,
  type FileMirrorMapping,
} from '../../../src/services/dsh/workspaceCopies.ts';
import { askBackend } from '../account/account.ts';
import { desk, refreshWorkspaces } from '../desk.ts';
import { type CaseFile, type CaseFiles, caseFilesOf } from '../files/caseFiles.ts';
import { askWorkspace, hollarvineDesktop } from '../host.ts';
import { pause } from '../pause.ts';
import { readWorkspace } from '../workspace/workspaces.ts';
import { findShared, registerAgain } from './sharedWorkspaces.ts';

/** Of a copy in one workspace of the cloud. Where the user has deleted that, the next one has none of them. */
type CopyRecord = FileMirrorMapping | CloudDeletedRecord;

const UPLOAD_LIMIT_MS = 10 * 60_000;
/** The cloud gives a workspace its id when this computer registers it, which the host does once it is shared. */
const REGISTERED_WITHIN_MS = 20_000;
const LOOK_AGAIN_MS = 250;
const REGISTER_AGAIN_MS = 5_000;
const RETRY_AFTER_MS = 60_000;
/** A file that the cloud never takes is sent again and again, but less and less often. */
const MAX_RETRY_AFTER_MS = 30 * 60_000;

/** The files, by the ids of their workspaces, whose copies were deleted on the web. */
const withoutCopy = signal<Readonly<Record<string, ReadonlySet<string>>>>({});
/** Workspaces to look through. */
const wanted = new Set<string>();
/** Workspaces of which something couldn't be sent. */
const failed = new Set<string>();
/** What the cloud didn't take, by the file's id: it waits for the timer, unless it has changed. */
const refused = new Map<string, string>();
let isRunning = false;
/** The id of the file whose copy is on its way. */
let sending = '';
let retry = 0;
let retryAfterMs = RETRY_AFTER_MS;

export function isDeletedOnWeb({ id, workspace_id }: CaseFile): boolean {
  return withoutCopy.value[workspace_id]?.has(id) === true;
}

export const isBeingSent = ({ id }: CaseFile): boolean => id === sending;

// Any change of the desk is a welcome occasion to see what was deleted on the web.
effect(() => {
  const { files, workspaces } = desk.value;
  const { active } = workspaces;
  if (active && files?.listed.value.length) queueMicrotask(() => copyFiles(active.id));
});
hollarvineDesktop.onArtifactsWritten(({ localWorkspaceId }) => {
  const { files, workspaces } = desk.value;
  if (workspaces.active?.id !== localWorkspaceId) void copyFiles(localWorkspaceId);
  else files?.rescan().catch(() => {});
});

/** Sends what is new or has changed. Called again meanwhile, it looks once more. */
async function copyFiles(workspaceId: string): Promise<void> {
  wanted.add(workspaceId);
  if (isRunning) return;
  isRunning = true;
  for (const id of wanted) {
    wanted.delete(id);
    await bringUpToDate(id).then(
      () => failed.delete(id),
      () => failed.add(id),
    );
  }
  isRunning = false;
  if (failed.size === 0) retryAfterMs = RETRY_AFTER_MS;
  else if (retry === 0) {
    retry = setTimeout(tryAgain, retryAfterMs);
    retryAfterMs = Math.min(2 * retryAfterMs, MAX_RETRY_AFTER_MS);
  }
}

function tryAgain(): void {
  retry = 0;
  refused.clear();
  for (const id of failed) void copyFiles(id);
}

/** Null where the workspace isn't shared any more. Fails while the cloud doesn't know it. */
async function registeredId(workspaceId: string): Promise<string | null> {
  for (let waited = 0; waited < REGISTERED_WITHIN_MS; waited += LOOK_AGAIN_MS) {
    const workspace = await readWorkspace(workspaceId);
    const known = desk.value.workspaces.all.find(({ id }) => id === workspaceId);
    // The host hears from the cloud of its id, and of its deletion there, and tells nobody.
    const isNews =
      workspace?.shared !== known?.shared ||
      workspace?.conversation_workspace_id !== known?.conversation_workspace_id;
    if (isNews) await refreshWorkspaces();
    if (!workspace?.shared) return null;
    if (workspace.conversation_workspace_id) return workspace.conversation_workspace_id;
    if (waited > 0 && waited % REGISTER_AGAIN_MS === 0) await registerAgain(workspaceId);
    await pause(LOOK_AGAIN_MS);
  }
  throw new Error('the cloud has not registered the workspace');
}

interface Copying {
  readonly workspaceId: string;
  /** In the cloud. */
  readonly conversationWorkspaceId: string;
  readonly files: CaseFiles;
  /** By the ids of their files, as is the next. */
  readonly copies: ReadonlyMap<string, FileMirrorMapping>;
  /** What each file held whose copy was deleted on the web. */
  readonly deleted: Map<string, string>;
  /** Copies of files that are gone. A new file with the content of one is the same, moved by another program. */
  readonly orphans: Set<FileMirrorMapping>;
  /** What the ledger has of files that are gone. */
  readonly outdated: readonly CopyRecord[];
  readonly onWeb: ReadonlySet<string>;
}

/** Fails in the end where a file couldn't be sent. */
async function bringUpToDate(workspaceId: string): Promise<void> {
  const conversationWorkspaceId = await registeredId(workspaceId);
  if (!conversationWorkspaceId) return;
  const ledger = await readLedger(workspaceId);
  if (!ledger.available) return;
  const isHere = (copy: CopyRecord) => copy.conversationWorkspaceId === conversationWorkspaceId;
  const mappings = ledger.mappings.filter(isHere);
  const cloudDeleted = ledger.cloudDeleted.filter(isHere);
  const deleted = new Map(cloudDeleted.map((copy) => [copy.localFileId, copy.lastSyncedDigest]));
  noteDeleted(workspaceId, deleted);
  const { files: onWeb } = await listCopies(conversationWorkspaceId);
  const files = await filesOf(workspaceId);
  const listed = files.listed.value;
  // A list that isn't whole, or is empty as that of a folder out of reach, doesn't tell which files are gone.
  const tellsAll = listed.length > 0 && files.listedSince.value === '';
  const present = new Set(listed.map(({ id }) => id));
  const isOutdated = ({ localFileId }: CopyRecord) => !present.has(localFileId);
  const copies = new Map(mappings.map((copy) => [copy.localFileId, copy]));
  const orphans = new Set(tellsAll ? mappings.filter(isOutdated) : []);

  const copying: Copying = {
    workspaceId,
    conversationWorkspaceId,
    files,
    copies,
    deleted,
    orphans,
    outdated: [...mappings, ...cloudDeleted].filter(isOutdated),
    onWeb: new Set(onWeb.map(({ id }) => id)),
  };
  let failure: unknown = null;
  // What is new may have the name that another file had: the cloud would put it in the place of that one's copy.
  for (const file of listed.toSorted((a, b) => Number(copies.has(b.id)) - Number(copies.has(a.id)))) {
    // All of them may take a while, in which the user thinks better of it.
    if (!findShared(workspaceId)) return;
    const state = `${file.content_hash} ${file.relative_path}`;
    if (refused.get(file.id) === state) failure ??= new Error('still waiting');
    else
      await copyFile(copying, file).catch((error) => {
        failure = error;
        refused.set(file.id, state);
      });
    sending = '';
  }
  noteDeleted(workspaceId, deleted);
  if (failure) throw failure;
  await forget(workspaceId, [...orphans]);
}

function noteDeleted(workspaceId: string, deleted: ReadonlyMap<string, string>): void {
  withoutCopy.value = { ...withoutCopy.value, [workspaceId]: new Set(deleted.keys()) };
}

async function copyFile(copying: Copying, file: CaseFile): Promise<void> {
  const { workspaceId: localWorkspaceId, conversationWorkspaceId, copies, deleted, orphans, onWeb } = copying;
  const localFileId = file.id;
  const fileName = copyNameOf(file.relative_path);
  const record = { localWorkspaceId, conversationWorkspaceId, localFileId, area: file.area, fileName };
  const copy = copies.get(localFileId);
  if (copy && !deleted.has(localFileId) && !onWeb.has(copy.workspaceFileId)) {
    const { workspaceFileId: cloudWorkspaceFileId, syncedDigest: lastSyncedDigest } = copy;
    const lost = { ...record, cloudWorkspaceFileId, lastSyncedDigest };
    await askWorkspace('workspaceFileMirrorRecordCloudDeleted', lost);
    deleted.set(localFileId, lastSyncedDigest);
  }
  const isRenamed = copy?.fileName !== fileName && !deleted.has(localFileId);
  if ((deleted.get(localFileId) ?? copy?.syncedDigest) === file.content_hash && !isRenamed) return;
  const former = copy ?? [...orphans].find(({ syncedDigest }) => syncedDigest === file.content_hash);
  // A file that is gone may have had this name.
  const namesakes = copying.outdated.filter((one) => one.fileName === fileName);
  if (!copy) await forget(localWorkspaceId, namesakes);
  sending = localFileId;
  const { bytes } = await copying.files.read(localFileId);
  const form = new FormData();
  form.append('file', new File([bytes], fileName));
  if (former) form.append('replaces', former.workspaceFileId);
  const path = pathOf(conversationWorkspaceId);
  const { id } = await askBackend<{ readonly id: string }>(path, form, UPLOAD_LIMIT_MS);
  const synced = { ...record, workspaceFileId: id, syncedDigest: file.content_hash };
  await askWorkspace('workspaceFileMirrorUpsert', synced);
  if (former && orphans.delete(former)) await forget(localWorkspaceId, [former]);
  if (deleted.delete(localFileId))
    await askWorkspace('workspaceFileMirrorClearCloudDeleted', {
      localWorkspaceId,
      localFileIds: [localFileId],
    });
}

/** Fails, too, where the user has deleted the workspace on the web. */
export const listCopies = (conversationWorkspaceId: string) =>
  askBackend<{ files: readonly { readonly id: string }[] }>(pathOf(conversationWorkspaceId));

/** For a workspace that is taken off the list, or that the cloud doesn't know any more. */
export async function forgetFileCopies(workspaceId: string): Promise<void> {
  const { mappings, cloudDeleted } = await readLedger(workspaceId);
  await forget(workspaceId, [...mappings, ...cloudDeleted]);
}

async function forget(localWorkspaceId: string, copies: readonly CopyRecord[]): Promise<void> {
  const localFileIds = copies.map(({ localFileId }) => localFileId);
  if (localFileIds.length > 0)
    await askWorkspace('workspaceFileMirrorRemoveFiles', { localWorkspaceId, localFileIds });
}

const readLedger = (localWorkspaceId: string) =>
  askWorkspace('workspaceFileMirrorList', { localWorkspaceId });

const pathOf = (conversationWorkspaceId: string) =>
  `bank/agents/conversation-workspaces/${conversationWorkspaceId}/files`;

/** Of the open workspace, its list is at hand. */
async function filesOf(workspaceId: string): Promise<CaseFiles> {
  const { files } = desk.value;
  if (files?.workspaceId === workspaceId) {
    await files.scanned();
    // Whoever has left the case meanwhile has ended its scan, too.
    if (desk.value.files === files) return files;
  }
  const others = caseFilesOf(workspaceId);
  await others.rescan();
  return others;
}
