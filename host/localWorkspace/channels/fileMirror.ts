// Answers the page's requests about the ledger, which records the copies of local files in the cloud. If a request
// fails, or nobody is signed in, the answer says so and the page gets no error.
import { isRecord, toText } from '#shared/simpleValues.ts';
import type { FileCopyKey, PageRequest, Unchecked, WorkspaceAnswer } from '#shared/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import type { WorkspaceFileMirrorStore } from '../workspace-file-mirror.ts';
import { attempt, type Channels, readTextFields, toTextList, toTrimmedText } from './channel.ts';

/**
 * The ledger is taken from `sync` once, when the channels are created. While it is missing, each
 * request gets its refusal without calling `requireOwnerScope`.
 */
export function createFileMirrorChannels({ requireOwnerScope, sync }: LocalWorkspaceService) {
  const { fileMirrorStore: ledger } = sync;

  // Runs one write and turns anything it throws into a refusal with a warning. The callers build
  // the ledger's input inside `write`, so an error from `requireOwnerScope` is caught here too.
  // The result of `write` is ignored, so it has to do its work before it returns.
  function tryWrite(warning: string, write: (ledger: WorkspaceFileMirrorStore) => unknown) {
    if (!ledger) return { accepted: false };
    try {
      write(ledger);
      return { accepted: true };
    } catch (error) {
      console.warn(`[workspace-file-mirror] ${warning}（${errorText(error)}）`);
      return { accepted: false };
    }
  }

  // A `removed` of 0 has two meanings that only `accepted` tells apart: the ledger found nothing
  // to remove, or the removal didn't take place.
  function tryRemove(work: (ledger: WorkspaceFileMirrorStore) => number) {
    const failed = { accepted: false, removed: 0 };
    return ledger ? attempt(() => ({ accepted: true, removed: work(ledger) }), failed) : failed;
  }

  // Must be called inside the `tryRemove` callback, as both users do. Called outside, an error
  // from `requireOwnerScope` would reach the page.
  const createFilesRequest = (
    request: PageRequest<'workspaceFileMirrorClearCloudDeleted' | 'workspaceFileMirrorRemoveFiles'>,
  ) => ({
    ownerScope: requireOwnerScope(),
    ...readTextFields(request, 'localWorkspaceId'),
    localFileIds: toTextList(request.localFileIds),
  });

  return {
    workspaceFileMirrorList(request) {
      const failed: WorkspaceAnswer<'workspaceFileMirrorList'> = {
        available: false,
        mappings: [],
        cloudDeleted: [],
      };
      if (!ledger) return failed;
      return attempt(() => {
        const workspace = {
          ownerScope: requireOwnerScope(),
          localWorkspaceId: toTrimmedText(request.localWorkspaceId),
        };
        return {
          available: true,
          mappings: ledger.listMappingsByWorkspace(workspace),
          cloudDeleted: ledger.listCloudDeletedByWorkspace(workspace),
        };
      }, failed);
    },
    // The owner comes after the spread, here and in the next channel, so an `ownerScope` sent by
    // the page is overwritten by that of the signed-in user.
    workspaceFileMirrorUpsert: (mapping) =>
      tryWrite('upsert 拒绝', (ledger) =>
        ledger.upsertMapping({ ...mapping, ownerScope: requireOwnerScope() }),
      ),
    workspaceFileMirrorRecordCloudDeleted: (deleted) =>
      tryWrite('cloud-deleted 记录拒绝', (ledger) =>
        ledger.recordCloudDeleted({ ...deleted, ownerScope: requireOwnerScope() }),
      ),
    workspaceFileMirrorClearCloudDeleted: (request) =>
      tryRemove((ledger) => ledger.clearCloudDeleted(createFilesRequest(request))),
    workspaceFileMirrorRemoveFiles: (request) =>
      tryRemove((ledger) => ledger.removeFiles(createFilesRequest(request))),
    workspaceFileMirrorRemoveFilesByName: ({ localWorkspaceId, keys }) =>
      tryRemove((ledger) =>
        ledger.removeMappingsByName({
          ownerScope: requireOwnerScope(),
          localWorkspaceId: toText(localWorkspaceId),
          keys: toFileCopyKeys(keys),
        }),
      ),
  } satisfies Channels;
}

/**
 * Turns unchecked input into usable keys and drops the rest without an error. For example, `[{
 * fileName: 'a.docx', area: 'x' }, { fileName: '' }, 7]` becomes one key for `a.docx` in
 * `my_file`, because an area other than `output_file` counts as `my_file`. Input that isn't an
 * array gives an empty list; duplicates are kept.
 */
function toFileCopyKeys(keys: unknown): { fileName: string; area: string }[] {
  return (Array.isArray(keys) ? keys : [])
    .filter(isRecord)
    .map(({ fileName, area }: Unchecked<FileCopyKey>) => ({
      fileName: toText(fileName),
      area: area === 'output_file' ? area : 'my_file',
    }))
    .filter(({ fileName }) => fileName !== '');
}
