// Tells a running scan which index records were changed by other operations while the scan paused. The scan must not
// overwrite these newer records with its older data.
import type { StoreContext } from './context.ts';
import { comparableName } from './diskIdentity.ts';
import { storeError } from './errors.ts';
import type { KnownFile } from './fileIndex.ts';
import type { AsyncTask, Steps } from './longWork.ts';
import { findFileRow, requireWorkspace, type WorkspaceRequest } from './records.ts';

export class IndexFollower {
  readonly #context: StoreContext;
  readonly #request: WorkspaceRequest;
  readonly #root: string;
  /**
   * Ids of the files whose records were removed or replaced since the last pause began. `removeIndexedFile` adds them.
   */
  readonly #changedSinceWait = new Set<string>();
  /**
   * The files that other operations have changed during the pauses: their ids, and their current paths in the form of
   * comparableName.
   */
  readonly #changedIds = new Set<string>();
  readonly #changedPaths = new Set<string>();

  constructor(context: StoreContext, request: WorkspaceRequest, root: string) {
    this.#context = context;
    this.#request = request;
    this.#root = root;
    context.changedFileIdSets.add(this.#changedSinceWait);
  }

  /**
   * Lets the scan be paused here, or waits until `task` is done. Returns whether there was a pause. Throws if the
   * workspace or its folder has disappeared meanwhile.
   */
  *pause(task?: AsyncTask): Steps<boolean> {
    // Forget the changes up to here: the scan itself has made them.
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

  /** Throws if the workspace's folder has disappeared, or was moved or replaced since the scan began. */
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
