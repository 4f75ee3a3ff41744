// Channels for the ledger that says which cloud copy belongs to which local file. They need no workspace store, and any
// failure, a missing user included, is an answer.
import { isRecord, textForm } from '../../../src/services/dsh/text.ts';
import type {
  CopyName,
  PageRequest,
  Unchecked,
  WorkspaceAnswer,
} from '../../../src/services/dsh/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import type { WorkspaceFileMirrorStore } from '../workspace-file-mirror.ts';
import { attempt, type Channels, textFields, textList, trimmedText } from './channel.ts';

export function createFileMirrorChannels({ requireOwnerScope, sync }: LocalWorkspaceService) {
  const { fileMirrorStore: ledger } = sync;

  function record(complaint: string, write: (ledger: WorkspaceFileMirrorStore) => unknown) {
    if (!ledger) return { accepted: false };
    try {
      write(ledger);
      return { accepted: true };
    } catch (error) {
      console.warn(`[workspace-file-mirror] ${complaint}（${errorText(error)}）`);
      return { accepted: false };
    }
  }

  function remove(work: (ledger: WorkspaceFileMirrorStore) => number) {
    const failed = { accepted: false, removed: 0 };
    return ledger ? attempt(() => ({ accepted: true, removed: work(ledger) }), failed) : failed;
  }

  const filesOf = (
    request: PageRequest<'workspaceFileMirrorClearCloudDeleted' | 'workspaceFileMirrorRemoveFiles'>,
  ) => ({
    ownerScope: requireOwnerScope(),
    ...textFields(request, 'localWorkspaceId'),
    localFileIds: textList(request.localFileIds),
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
          localWorkspaceId: trimmedText(request.localWorkspaceId),
        };
        return {
          available: true,
          mappings: ledger.listMappingsByWorkspace(workspace),
          cloudDeleted: ledger.listCloudDeletedByWorkspace(workspace),
        };
      }, failed);
    },
    workspaceFileMirrorUpsert: (mapping) =>
      record('upsert 拒绝', (ledger) =>
        ledger.upsertMapping({ ...mapping, ownerScope: requireOwnerScope() }),
      ),
    workspaceFileMirrorRecordCloudDeleted: (deleted) =>
      record('cloud-deleted 记录拒绝', (ledger) =>
        ledger.recordCloudDeleted({ ...deleted, ownerScope: requireOwnerScope() }),
      ),
    workspaceFileMirrorClearCloudDeleted: (request) =>
      remove((ledger) => ledger.clearCloudDeleted(filesOf(request))),
    workspaceFileMirrorRemoveFiles: (request) => remove((ledger) => ledger.removeFiles(filesOf(request))),
    workspaceFileMirrorRemoveFilesByName: ({ localWorkspaceId, keys }) =>
      remove((ledger) =>
        ledger.removeMappingsByName({
          ownerScope: requireOwnerScope(),
          localWorkspaceId: textForm(localWorkspaceId),
          keys: nameKeys(keys),
        }),
      ),
  } satisfies Channels;
}

function nameKeys(keys: unknown): { fileName: string; area: string }[] {
  return (Array.isArray(keys) ? keys : [])
    .filter(isRecord)
    .map(({ fileName, area }: Unchecked<CopyName>) => ({
      fileName: textForm(fileName),
      area: area === 'output_file' ? area : 'my_file',
    }))
    .filter(({ fileName }) => fileName !== '');
}
