// Finds the files of a workspace on the disk. Every call checks again that the workspace belongs to the user and that
// no other folder has taken the place of its folder.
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

/** Finds an indexed file on the disk. Throws if the file no longer exists there. */
export function locateFile(context: StoreContext, request: FileRequest): FileLocation & { row: FileRow } {
  const { workspace, row, relativePath } = readFileRecord(context, request);
  return { workspace, row, ...resolve(workspace, relativePath, { mustExist: true }) };
}

/** Returns the record of an indexed file, even if the file no longer exists on the disk. */
export function readFileRecord(context: StoreContext, request: FileRequest) {
  const workspace = requireWorkspace(context, request);
  const row = requireFile(context, workspace.id, request.fileId);
  return { workspace, row, relativePath: context.database.unseal(row.relative_path_enc) };
}
