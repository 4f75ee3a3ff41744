// The encrypted store of the user's workspaces: plain files in folders that the user chooses, with a sealed
// index, backups and caches beside them. This class joins the operations; each is a function of its own in
// `store/`, where one module holds one subject.

import {
  getWorkspaceApprovalGrantRow,
  hasWorkspaceApprovalGrant,
  listWorkspaceApprovalGrants,
  revokeWorkspaceApprovalGrant,
  upsertWorkspaceApprovalGrant,
} from './store/approval-grants.ts';
import { listAuditEvents, noteUserCancelled } from './store/audit-log.ts';
import { StoreContext, type StoreOptions } from './store/context.ts';
import {
  deleteConversationCache,
  readConversationCache,
  writeConversationCache,
} from './store/conversation-cache.ts';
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

  readonly readConversationCache = this.#method(readConversationCache);
  readonly writeConversationCache = this.#method(writeConversationCache);
  readonly deleteConversationCache = this.#method(deleteConversationCache);

  readonly upsertWorkspaceApprovalGrant = this.#method(upsertWorkspaceApprovalGrant);
  readonly hasWorkspaceApprovalGrant = this.#method(hasWorkspaceApprovalGrant);
  readonly getWorkspaceApprovalGrantRow = this.#method(getWorkspaceApprovalGrantRow);
  readonly listWorkspaceApprovalGrants = this.#method(listWorkspaceApprovalGrants);
  readonly revokeWorkspaceApprovalGrant = this.#method(revokeWorkspaceApprovalGrant);
}
