// The encrypted store of the user's workspaces: plain files in folders that the user chooses, with a sealed
// index, backups and caches beside them. This class joins the operations; each is a function of its own in
// `store/`, where one module holds one subject.
import { errorText } from '../common/errorText.ts';
import {
  getWorkspaceApprovalGrantRow,
  hasWorkspaceApprovalGrant,
  listWorkspaceApprovalGrants,
  revokeWorkspaceApprovalGrant,
  upsertWorkspaceApprovalGrant,
} from './store/approval-grants.ts';
import {
  commitArtifactCandidate,
  getArtifactOverwriteTarget,
  suggestArtifactFileName,
} from './store/artifact-commit.ts';
import {
  expirePendingArtifactCandidates,
  findArtifactCandidatesForEvent,
  getArtifactCandidateRecord,
  listArtifactCandidateRecords,
  markArtifactCandidateTerminal,
  registerArtifactCandidate,
} from './store/artifact-ledger.ts';
import {
  cleanupArtifactSandboxOriginals,
  reconcileArtifactCommitStaging,
} from './store/artifact-recovery.ts';
import { enforceSessionAttachmentBudget } from './store/attachment-budget.ts';
import { listAuditEvents, noteUserCancelled } from './store/audit-log.ts';
import { restoreDocumentBackup } from './store/backup-restore.ts';
import {
  cleanupDocumentBackups,
  deleteDocumentBackup,
  listDocumentBackups,
  removeStrayBackupFiles,
} from './store/backups.ts';
import { StoreContext, type StoreOptions } from './store/context.ts';
import {
  deleteConversationCache,
  readConversationCache,
  writeConversationCache,
} from './store/conversation-cache.ts';
import {
  deleteDocument,
  exportDocumentToPath,
  renameDocument,
  resolveDocumentPathForSystemOpen,
  resolveWorkspacePathForSystemOpen,
  resolveWorkspaceRootForSystemOpen,
} from './store/document-moves.ts';
import {
  hasContent,
  readBinaryDocument,
  readBinaryDocumentById,
  readDocument,
  readDocumentById,
  readFileBytesById,
} from './store/document-reads.ts';
import {
  createBinaryDocument,
  createDocument,
  overwriteDocumentBytesById,
  updateDocument,
  updateDocumentById,
} from './store/document-writes.ts';
import { importFileFromBytes, importFileFromPath } from './store/imports.ts';
import { findFileRowById, listEntries, listFiles, listWorkspaceTreeLevel } from './store/listings.ts';
import { findFiles, findFilesByName, summarizeDocument } from './store/search.ts';
import {
  cleanupSessionAttachments,
  importSessionAttachment,
  listSessionAttachments,
  moveSessionAttachmentToMyFile,
  removeSessionAttachment,
} from './store/session-attachments.ts';
import {
  createLocalWorkspace,
  createOrRestoreWorkspace,
  createWorkspace,
  reinitializeWorkspaceDirectory,
  restoreManagedWorkspaceRoot,
} from './store/workspace-creation.ts';
import { deleteWorkspace } from './store/workspace-deletion.ts';
import {
  countWorkspaceFiles,
  findDefaultWorkspace,
  findWorkspaceById,
  getLastActiveWorkspaceId,
  isWorkspaceRootAvailable,
  listWorkspaces,
  markWorkspaceAvailable,
  markWorkspaceDegraded,
  renameWorkspace,
  resolveWorkspaceRecordedRoot,
  setConversationWorkspaceId,
  setLastActiveWorkspaceId,
  setWorkspaceShared,
  unlinkWorkspaceCloudBinding,
} from './store/workspace-registry.ts';
import { scanWorkspace, scanWorkspaceInSlices } from './store/workspace-scan.ts';

export { versionForStat } from './store/disk-identity.ts';
export { mimeForExtension, SUPPORTED_EXTENSIONS } from './store/file-kinds.ts';
export { safeRelativePath } from './store/paths.ts';

export class LinkedWorkspaceStore {
  readonly #context: StoreContext;

  /** Touches no file; `initialize` does. */
  constructor(options: StoreOptions) {
    this.#context = new StoreContext(options);
  }

  initialize(): void {
    this.#context.open();
    removeStrayBackupFiles(this.#context);
    try {
      this.enforceSessionAttachmentBudget();
    } catch (error) {
      console.warn(`[local-workspace] session attachment budget sweep failed: ${errorText(error)}`);
    }
  }

  close(): void {
    this.#context.close();
  }

  /** The operation as a method: the store's context is given, the rest is the caller's. */
  #method<Args extends unknown[], Result>(
    operation: (context: StoreContext, ...args: Args) => Result,
  ): (...args: Args) => Result {
    return (...args) => operation(this.#context, ...args);
  }

  readonly listAuditEvents = this.#method(listAuditEvents);
  readonly noteUserCancelled = this.#method(noteUserCancelled);

  readonly createLocalWorkspace = this.#method(createLocalWorkspace);
  readonly createOrRestoreWorkspace = this.#method(createOrRestoreWorkspace);
  readonly createWorkspace = this.#method(createWorkspace);
  readonly restoreManagedWorkspaceRoot = this.#method(restoreManagedWorkspaceRoot);
  readonly reinitializeWorkspaceDirectory = this.#method(reinitializeWorkspaceDirectory);
  readonly deleteWorkspace = this.#method(deleteWorkspace);

  readonly findWorkspaceById = this.#method(findWorkspaceById);
  readonly findDefaultWorkspace = this.#method(findDefaultWorkspace);
  readonly listWorkspaces = this.#method(listWorkspaces);
  readonly isWorkspaceRootAvailable = this.#method(isWorkspaceRootAvailable);
  readonly resolveWorkspaceRecordedRoot = this.#method(resolveWorkspaceRecordedRoot);
  readonly countWorkspaceFiles = this.#method(countWorkspaceFiles);
  readonly getLastActiveWorkspaceId = this.#method(getLastActiveWorkspaceId);
  readonly setLastActiveWorkspaceId = this.#method(setLastActiveWorkspaceId);
  readonly markWorkspaceDegraded = this.#method(markWorkspaceDegraded);
  readonly markWorkspaceAvailable = this.#method(markWorkspaceAvailable);
  readonly renameWorkspace = this.#method(renameWorkspace);
  readonly setWorkspaceShared = this.#method(setWorkspaceShared);
  readonly setConversationWorkspaceId = this.#method(setConversationWorkspaceId);
  readonly unlinkWorkspaceCloudBinding = this.#method(unlinkWorkspaceCloudBinding);

  readonly scanWorkspace = this.#method(scanWorkspace);
  readonly scanWorkspaceInSlices = this.#method(scanWorkspaceInSlices);
  readonly listEntries = this.#method(listEntries);
  readonly listFiles = this.#method(listFiles);
  readonly listWorkspaceTreeLevel = this.#method(listWorkspaceTreeLevel);
  readonly findFileRowById = this.#method(findFileRowById);
  readonly findFiles = this.#method(findFiles);
  readonly findFilesByName = this.#method(findFilesByName);
  readonly summarizeDocument = this.#method(summarizeDocument);

  readonly readDocument = this.#method(readDocument);
  readonly readDocumentById = this.#method(readDocumentById);
  readonly readBinaryDocument = this.#method(readBinaryDocument);
  readonly readBinaryDocumentById = this.#method(readBinaryDocumentById);
  readonly readFileBytesById = this.#method(readFileBytesById);
  readonly hasContent = this.#method(hasContent);

  readonly createDocument = this.#method(createDocument);
  readonly createBinaryDocument = this.#method(createBinaryDocument);
  readonly updateDocument = this.#method(updateDocument);
  readonly updateDocumentById = this.#method(updateDocumentById);
  readonly overwriteDocumentBytesById = this.#method(overwriteDocumentBytesById);
  readonly importFileFromPath = this.#method(importFileFromPath);
  readonly importFileFromBytes = this.#method(importFileFromBytes);
  readonly renameDocument = this.#method(renameDocument);
  readonly deleteDocument = this.#method(deleteDocument);
  readonly exportDocumentToPath = this.#method(exportDocumentToPath);
  readonly resolveDocumentPathForSystemOpen = this.#method(resolveDocumentPathForSystemOpen);
  readonly resolveWorkspacePathForSystemOpen = this.#method(resolveWorkspacePathForSystemOpen);
  readonly resolveWorkspaceRootForSystemOpen = this.#method(resolveWorkspaceRootForSystemOpen);

  readonly listDocumentBackups = this.#method(listDocumentBackups);
  readonly restoreDocumentBackup = this.#method(restoreDocumentBackup);
  readonly deleteDocumentBackup = this.#method(deleteDocumentBackup);
  readonly cleanupDocumentBackups = this.#method(cleanupDocumentBackups);

  readonly importSessionAttachment = this.#method(importSessionAttachment);
  readonly listSessionAttachments = this.#method(listSessionAttachments);
  readonly removeSessionAttachment = this.#method(removeSessionAttachment);
  readonly moveSessionAttachmentToMyFile = this.#method(moveSessionAttachmentToMyFile);
  readonly cleanupSessionAttachments = this.#method(cleanupSessionAttachments);
  readonly enforceSessionAttachmentBudget = this.#method(enforceSessionAttachmentBudget);

  readonly registerArtifactCandidate = this.#method(registerArtifactCandidate);
  readonly findArtifactCandidatesForEvent = this.#method(findArtifactCandidatesForEvent);
  readonly getArtifactCandidateRecord = this.#method(getArtifactCandidateRecord);
  readonly listArtifactCandidateRecords = this.#method(listArtifactCandidateRecords);
  readonly markArtifactCandidateTerminal = this.#method(markArtifactCandidateTerminal);
  readonly expirePendingArtifactCandidates = this.#method(expirePendingArtifactCandidates);
  readonly getArtifactOverwriteTarget = this.#method(getArtifactOverwriteTarget);
  readonly suggestArtifactFileName = this.#method(suggestArtifactFileName);
  readonly commitArtifactCandidate = this.#method(commitArtifactCandidate);
  readonly reconcileArtifactCommitStaging = this.#method(reconcileArtifactCommitStaging);
  readonly cleanupArtifactSandboxOriginals = this.#method(cleanupArtifactSandboxOriginals);

  readonly readConversationCache = this.#method(readConversationCache);
  readonly writeConversationCache = this.#method(writeConversationCache);
  readonly deleteConversationCache = this.#method(deleteConversationCache);

  readonly upsertWorkspaceApprovalGrant = this.#method(upsertWorkspaceApprovalGrant);
  readonly hasWorkspaceApprovalGrant = this.#method(hasWorkspaceApprovalGrant);
  readonly getWorkspaceApprovalGrantRow = this.#method(getWorkspaceApprovalGrantRow);
  readonly listWorkspaceApprovalGrants = this.#method(listWorkspaceApprovalGrants);
  readonly revokeWorkspaceApprovalGrant = this.#method(revokeWorkspaceApprovalGrant);
}
