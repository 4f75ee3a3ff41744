// Where a file of a workspace lies on the disk. Each look checks everything anew: the owner, the workspace's
// folder, and that no link leads out of it.
import type { StoreContext } from './context.ts';
import { type PathOptions, type ResolvedPath, resolve } from './paths.ts';
import {
  type DecodedWorkspace,
  type FileRow,
  requireFile,
  requireWorkspace,
  type WorkspaceRequest,
} from './records.ts';

export interface PathRequest extends WorkspaceRequest {
  readonly relativePath: string;
}

export interface FileRequest extends WorkspaceRequest {
  readonly fileId: string;
}

export interface FileLocation extends ResolvedPath {
  readonly workspace: DecodedWorkspace;
}

export function locatePath(context: StoreContext, request: PathRequest, options?: PathOptions): FileLocation {
  const workspace = requireWorkspace(context, request);
  return { workspace, ...resolve(workspace, request.relativePath, options) };
}

/** An indexed file of any area; it must be on the disk. */
export function locateFile(context: StoreContext, request: FileRequest): FileLocation & { row: FileRow } {
  const { workspace, row, relativePath } = findRecordedFile(context, request);
  return { workspace, row, ...resolve(workspace, relativePath, { mustExist: true }) };
}

/** What is recorded about an indexed file, whether or not it is on the disk. */
export function findRecordedFile(context: StoreContext, request: FileRequest) {
  const workspace = requireWorkspace(context, request);
  const row = requireFile(context, workspace.id, request.fileId);
  return { workspace, row, relativePath: context.database.unseal(row.relative_path_enc) };
}
