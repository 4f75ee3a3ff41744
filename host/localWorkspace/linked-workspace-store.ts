// Stores the user's workspaces. The case files are ordinary files in ordinary folders. Their index, backups and caches
// are encrypted and stored elsewhere. Most methods are functions from the modules in `store/`.
import { errorText } from '../common/errorText.ts';
import {
  getWorkspaceApprovalGrantRow,
  hasWorkspaceApprovalGrant,
  listWorkspaceApprovalGrants,
  revokeWorkspaceApprovalGrant,
  upsertWorkspaceApprovalGrant,
} from './store/approvalGrants.ts';
import {
  commitArtifactCandidate,
  getArtifactOverwriteTarget,
  suggestArtifactFileName,
} from './store/artifactCommit.ts';
import {
  anonymizeArtifactRecords,
  expirePendingArtifactCandidates,
  findArtifactCandidatesForEvent,
  getArtifactCandidateRecord,
  listArtifactCandidateRecords,
  listNamesByAgent,
  markArtifactCandidateTerminal,
  recordFileByAgent,
  registerArtifactCandidate,
} from './store/artifactLedger.ts';
import { cleanupArtifactSandboxOriginals, reconcileArtifactCommitStaging } from './store/artifactRecovery.ts';
import { enforceSessionAttachmentBudget } from './store/attachmentBudget.ts';
import { listAuditEvents, noteUserCancelled } from './store/auditLog.ts';
import { restoreDocumentBackup } from './store/backupRestore.ts';
import {
  cleanupDocumentBackups,
  deleteDocumentBackup,
  listBackupsWithPaths,
  listDocumentBackups,
  removeStrayBackupFiles,
} from './store/backups.ts';
import { StoreContext, type StoreOptions } from './store/context.ts';
import {
  deleteConversationCache,
  readConversationCache,
  writeConversationCache,
} from './store/conversationCache.ts';
import {
  deleteDocument,
  exportDocumentToPath,
  renameDocument,
  resolveDocumentPathForSystemOpen,
  resolveWorkspacePathForSystemOpen,
  resolveWorkspaceRootForSystemOpen,
} from './store/documentMoves.ts';
import {
  matchesContentHash,
  readBinaryDocument,
  readBinaryDocumentById,
  readDocument,
  readDocumentById,
  readFileBytesById,
} from './store/documentReads.ts';
import {
  createBinaryDocument,
  createDocument,
  overwriteDocumentBytesById,
  updateDocument,
  updateDocumentById,
} from './store/documentWrites.ts';
import { importFileFromBytes, importFileFromPath } from './store/imports.ts';
import {
  findFileRowById,
  listChangeTimes,
  listEntries,
  listFiles,
  listWorkspaceTreeLevel,
} from './store/listings.ts';
import { finishWrites, stopWrites } from './store/runningWrite.ts';
import { findFiles, findFilesByName, summarizeDocument } from './store/search.ts';
import {
  cleanupSessionAttachments,
  importSessionAttachment,
  listSessionAttachments,
  moveSessionAttachmentToMyFile,
  removeSessionAttachment,
} from './store/sessionAttachments.ts';
import {
  createLocalWorkspace,
  createOrRestoreWorkspace,
  createWorkspace,
  reinitializeWorkspaceDirectory,
  restoreManagedWorkspaceRoot,
} from './store/workspaceCreation.ts';
import { deleteWorkspace } from './store/workspaceDeletion.ts';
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
} from './store/workspaceRegistry.ts';
import { scanWorkspace, scanWorkspaceInSlices } from './store/workspaceScan.ts';

export { versionForStat } from './store/diskIdentity.ts';
export { mimeForExtension, SUPPORTED_EXTENSIONS } from './store/fileKinds.ts';
export { safeRelativePath } from './store/paths.ts';

/**
 * Puts the functions of the store modules behind one object and hands them the same StoreContext.
 * The user of the object calls initialize, then the methods, and close at the end; after that the
 * same object can be initialized again. The methods are fields that hold arrow functions, so they
 * belong to each object and not to the prototype. One can be passed on as a callback without
 * losing its store, but a subclass can't reach it through super.
 */
export class LinkedWorkspaceStore {
  /**
   * Set once and kept for the object's life, also across close and a new initialize.
   */
  readonly #context: StoreContext;

  /** Doesn't open or create any files yet: `initialize` does that. */
  constructor(options: StoreOptions) {
    // The field initializers below have already run when this line does. They manage without the
    // context because they don't read it until a method is called.
    this.#context = new StoreContext(options);
  }

  /**
   * Can be called on an open store, which sets loosened file modes right again, and after close,
   * which reopens it. Opening also adds columns that an older database lacks. If the database file
   * isn't a database, the error reaches the caller, the file keeps its content, and later calls
   * such as listWorkspaces throw.
   */
  initialize(): void {
    this.#context.open();
    // Needs the opened context. It stands outside the try, so an error here makes initialize fail,
    // unlike an error from the attachment budget.
    removeStrayBackupFiles(this.#context);
    try {
      // If this fails, the store is still open and usable, so a warning is enough and initialize
      // returns normally.
      this.enforceSessionAttachmentBudget();
    } catch (error) {
      console.warn(`[local-workspace] session attachment budget sweep failed: ${errorText(error)}`);
    }
  }

  /**
   * What a method does afterwards depends on its function: listWorkspaces throws "local workspace
   * store unavailable", listAuditEvents returns an empty list, and noteUserCancelled returns
   * without an error.
   */
  close(): void {
    this.#context.close();
  }

  /**
   * Turns a function from `store/` into a method of this class. Callers of the method pass all parameters except the
   * context.
   */
  #createMethod<Args extends unknown[], Result>(
    operation: (context: StoreContext, ...args: Args) => Result,
  ): (...args: Args) => Result {
    // The context has to be read inside this arrow function. The fields below are initialized
    // before the constructor's body, when the context is still undefined, so reading it any
    // earlier would bind undefined for good. Results pass through untouched: errors are thrown on,
    // and a promise is returned without waiting for it. Optional parameters stay optional, as in
    // noteUserCancelled('x'). Of an overloaded function, TypeScript would infer just the last
    // signature.
    return (...args) => operation(this.#context, ...args);
  }

  /**
   * The name in brackets is the imported function, not the field being defined, which could only
   * be reached through this. Another store function needs an import and a line like this one, and
   * its first parameter has to accept the context.
   */
  readonly stopWrites = this.#createMethod(stopWrites);
  readonly finishWrites = this.#createMethod(finishWrites);

  /**
   * Returns one owner's events, newest first. Odd limits are made usable: 0 and NaN become 100, -3
   * becomes 1, and 2.5 becomes 2.
   */
  readonly listAuditEvents = this.#createMethod(listAuditEvents);
  /**
   * Writes an event with the result "cancelled", in which a file id appears only as its SHA-256
   * hash. Every 100th audit event also starts a cleanup, so this call can delete events: with a
   * limit of 150, an event that would make 201 leaves 150.
   */
  readonly noteUserCancelled = this.#createMethod(noteUserCancelled);

  readonly createLocalWorkspace = this.#createMethod(createLocalWorkspace);
  readonly createOrRestoreWorkspace = this.#createMethod(createOrRestoreWorkspace);
  /**
   * Asking again with the same owner, name and folder gives the existing id, and the audit log
   * gets workspace_restore instead of workspace_create. A folder that doesn't exist throws ENOENT,
   * and the failed attempt is logged too.
   */
  readonly createWorkspace = this.#createMethod(createWorkspace);
  readonly restoreManagedWorkspaceRoot = this.#createMethod(restoreManagedWorkspaceRoot);
  readonly reinitializeWorkspaceDirectory = this.#createMethod(reinitializeWorkspaceDirectory);
  readonly deleteWorkspace = this.#createMethod(deleteWorkspace);

  readonly findWorkspaceById = this.#createMethod(findWorkspaceById);
  /**
   * A unique index in the database refuses a second default among an owner's workspaces. If an
   * older database has three marked as default, opening it leaves one.
   */
  readonly findDefaultWorkspace = this.#createMethod(findDefaultWorkspace);
  readonly listWorkspaces = this.#createMethod(listWorkspaces);
  readonly isWorkspaceRootAvailable = this.#createMethod(isWorkspaceRootAvailable);
  readonly resolveWorkspaceRecordedRoot = this.#createMethod(resolveWorkspaceRecordedRoot);
  readonly countWorkspaceFiles = this.#createMethod(countWorkspaceFiles);
  readonly getLastActiveWorkspaceId = this.#createMethod(getLastActiveWorkspaceId);
  readonly setLastActiveWorkspaceId = this.#createMethod(setLastActiveWorkspaceId);
  readonly markWorkspaceDegraded = this.#createMethod(markWorkspaceDegraded);
  readonly markWorkspaceAvailable = this.#createMethod(markWorkspaceAvailable);
  readonly renameWorkspace = this.#createMethod(renameWorkspace);
  readonly setWorkspaceShared = this.#createMethod(setWorkspaceShared);
  readonly setConversationWorkspaceId = this.#createMethod(setConversationWorkspaceId);
  readonly unlinkWorkspaceCloudBinding = this.#createMethod(unlinkWorkspaceCloudBinding);

  readonly scanWorkspace = this.#createMethod(scanWorkspace);
  readonly scanWorkspaceInSlices = this.#createMethod(scanWorkspaceInSlices);
  readonly listEntries = this.#createMethod(listEntries);
  readonly listFiles = this.#createMethod(listFiles);
  readonly listChangeTimes = this.#createMethod(listChangeTimes);
  readonly listWorkspaceTreeLevel = this.#createMethod(listWorkspaceTreeLevel);
  readonly findFileRowById = this.#createMethod(findFileRowById);
  readonly findFiles = this.#createMethod(findFiles);
  readonly findFilesByName = this.#createMethod(findFilesByName);
  readonly summarizeDocument = this.#createMethod(summarizeDocument);

  readonly readDocument = this.#createMethod(readDocument);
  readonly readDocumentById = this.#createMethod(readDocumentById);
  readonly readBinaryDocument = this.#createMethod(readBinaryDocument);
  readonly readBinaryDocumentById = this.#createMethod(readBinaryDocumentById);
  readonly readFileBytesById = this.#createMethod(readFileBytesById);
  readonly matchesContentHash = this.#createMethod(matchesContentHash);

  readonly createDocument = this.#createMethod(createDocument);
  readonly createBinaryDocument = this.#createMethod(createBinaryDocument);
  readonly updateDocument = this.#createMethod(updateDocument);
  readonly updateDocumentById = this.#createMethod(updateDocumentById);
  readonly overwriteDocumentBytesById = this.#createMethod(overwriteDocumentBytesById);
  readonly importFileFromPath = this.#createMethod(importFileFromPath);
  readonly importFileFromBytes = this.#createMethod(importFileFromBytes);
  readonly renameDocument = this.#createMethod(renameDocument);
  readonly deleteDocument = this.#createMethod(deleteDocument);
  readonly exportDocumentToPath = this.#createMethod(exportDocumentToPath);
  readonly resolveDocumentPathForSystemOpen = this.#createMethod(resolveDocumentPathForSystemOpen);
  readonly resolveWorkspacePathForSystemOpen = this.#createMethod(resolveWorkspacePathForSystemOpen);
  readonly resolveWorkspaceRootForSystemOpen = this.#createMethod(resolveWorkspaceRootForSystemOpen);

  readonly listDocumentBackups = this.#createMethod(listDocumentBackups);
  readonly listBackupsWithPaths = this.#createMethod(listBackupsWithPaths);
  readonly restoreDocumentBackup = this.#createMethod(restoreDocumentBackup);
  readonly deleteDocumentBackup = this.#createMethod(deleteDocumentBackup);
  readonly cleanupDocumentBackups = this.#createMethod(cleanupDocumentBackups);

  readonly importSessionAttachment = this.#createMethod(importSessionAttachment);
  readonly listSessionAttachments = this.#createMethod(listSessionAttachments);
  readonly removeSessionAttachment = this.#createMethod(removeSessionAttachment);
  readonly moveSessionAttachmentToMyFile = this.#createMethod(moveSessionAttachmentToMyFile);
  readonly cleanupSessionAttachments = this.#createMethod(cleanupSessionAttachments);
  /**
   * The call in initialize passes no arguments, so the function must not gain a required
   * parameter. That call can stand above this definition because the fields are set before anyone
   * can call initialize.
   */
  readonly enforceSessionAttachmentBudget = this.#createMethod(enforceSessionAttachmentBudget);

  readonly registerArtifactCandidate = this.#createMethod(registerArtifactCandidate);
  readonly findArtifactCandidatesForEvent = this.#createMethod(findArtifactCandidatesForEvent);
  readonly getArtifactCandidateRecord = this.#createMethod(getArtifactCandidateRecord);
  readonly listArtifactCandidateRecords = this.#createMethod(listArtifactCandidateRecords);
  readonly recordFileByAgent = this.#createMethod(recordFileByAgent);
  readonly listNamesByAgent = this.#createMethod(listNamesByAgent);
  readonly anonymizeArtifactRecords = this.#createMethod(anonymizeArtifactRecords);
  readonly markArtifactCandidateTerminal = this.#createMethod(markArtifactCandidateTerminal);
  readonly expirePendingArtifactCandidates = this.#createMethod(expirePendingArtifactCandidates);
  readonly getArtifactOverwriteTarget = this.#createMethod(getArtifactOverwriteTarget);
  readonly suggestArtifactFileName = this.#createMethod(suggestArtifactFileName);
  readonly commitArtifactCandidate = this.#createMethod(commitArtifactCandidate);
  /**
   * The body of initialize calls neither this method nor the next one, so code that starts a store
   * and wants them has to call them itself.
   */
  readonly reconcileArtifactCommitStaging = this.#createMethod(reconcileArtifactCommitStaging);
  readonly cleanupArtifactSandboxOriginals = this.#createMethod(cleanupArtifactSandboxOriginals);

  readonly readConversationCache = this.#createMethod(readConversationCache);
  readonly writeConversationCache = this.#createMethod(writeConversationCache);
  readonly deleteConversationCache = this.#createMethod(deleteConversationCache);

  readonly upsertWorkspaceApprovalGrant = this.#createMethod(upsertWorkspaceApprovalGrant);
  readonly hasWorkspaceApprovalGrant = this.#createMethod(hasWorkspaceApprovalGrant);
  readonly getWorkspaceApprovalGrantRow = this.#createMethod(getWorkspaceApprovalGrantRow);
  readonly listWorkspaceApprovalGrants = this.#createMethod(listWorkspaceApprovalGrants);
  readonly revokeWorkspaceApprovalGrant = this.#createMethod(revokeWorkspaceApprovalGrant);
}
