// Long work with the index of one workspace waits now and then, and others change the index meanwhile. Here it hears
// which files they have changed: what it knows of these is out of date, and what is recorded of them is not.
import type { StoreContext } from './context.ts';
import { comparableName } from './disk-identity.ts';
import { storeError } from './errors.ts';
import type { KnownFile } from './file-index.ts';
import { findFileRow, requireWorkspace, type WorkspaceRequest } from './records.ts';
import type { AsyncTask, Steps } from './slices.ts';

export class IndexFollower {
  readonly #context: StoreContext;
  readonly #request: WorkspaceRequest;
  readonly #root: string;
  /** Since the last wait. */
  readonly #changedSinceWait = new Set<string>();
  /** The ids of files that others have changed, and the folded paths where these lie now. */
  readonly #changedIds = new Set<string>();
  readonly #changedPaths = new Set<string>();

  constructor(context: StoreContext, request: WorkspaceRequest, root: string) {
    this.#context = context;
    this.#request = request;
    this.#root = root;
    context.changedFileIdSets.add(this.#changedSinceWait);
  }

  /** A place to wait; tells whether it did. Fails when the workspace or its folder is gone by then. */
  *pause(task?: AsyncTask): Steps<boolean> {
    // Until here, all changes were the work's own.
    this.#changedSinceWait.clear();
    const hasWaited = yield task;
    if (!hasWaited) return false;
    this.assertSameFolder();
    for (const id of this.#changedSinceWait) {
      this.#changedIds.add(id);
      const row = findFileRow(this.#context, this.#request.workspaceId, id);
      if (row) this.#changedPaths.add(comparableName(this.#context.database.unseal(row.relative_path_enc)));
    }
    return true;
  }

  /** Fails unless the workspace still has the folder that it had in the beginning. */
  assertSameFolder(): void {
    const { root } = requireWorkspace(this.#context, this.#request);
    if (root !== this.#root) throw storeError('WORKSPACE_UNAVAILABLE');
  }

  isChanged(file: KnownFile): boolean {
    return this.#changedIds.has(file.id);
  }

  isChangedPath(relativePath: string): boolean {
    return this.#changedPaths.size > 0 && this.#changedPaths.has(comparableName(relativePath));
  }

  end(): void {
    this.#context.changedFileIdSets.delete(this.#changedSinceWait);
  }
}
