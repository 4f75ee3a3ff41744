// Lists recently deleted files. The user can restore them or delete them for good.
import { useEffect, useState } from 'preact/hooks';
import { Action } from '../common/action.tsx';
import { formatTime } from '../common/dates.ts';
import { askToConfirm, notify, notifyFailure } from '../common/notices.ts';
import type { CaseFiles, FileVersion } from './caseFiles.ts';
import { distinctName, folderOf } from './sameNames.ts';

/**
 * Keeps its own list of deleted versions in local state. It reads the list when it first appears
 * and again when the workspace's files change, and offers restoring and removal for each row. Each
 * of these actions ends by reading the list again, even after a failure, so the rows follow what
 * `files` reports. Both kinds of removal ask the user first.
 */
export function DeletedFiles({ files }: { readonly files: CaseFiles }) {
  const [deleted, setDeleted] = useState<readonly FileVersion[]>([]);
  const listed = files.listed.value;
  const since = files.listedSince.value;
  const readDeleted = () => files.listDeleted().then(setDeleted, notifyFailure);
  // The effect doesn't use `listed` itself. As a dependency, it makes the deleted files be read
  // again whenever the list of existing files is replaced.
  useEffect(() => void readDeleted(), [files, listed]);

  const restore = async ({ file_id, name, created_at }: FileVersion) => {
    const restored = await files.restoreDeletedFile(file_id).finally(readDeleted);
    // The message contains a time, because the last changes may be missing: if another program has deleted the file,
    // these changes have no backup.
    const message = `已恢复《${name}》在 ${formatTime(created_at)} 之前的内容`;
    // The file may come back under another name. If `a.txt` is restored as `b.txt`, for instance,
    // the message names both.
    notify(restored === name ? message : `${message}，存成了《${restored}》`);
  };
  const confirmRemoval = async (version: FileVersion) =>
    askToConfirm(`清除《${distinctName(version, deleted)}》和它早先的版本？不能再恢复。`, '清除', () =>
      files.removeForGood(version.file_id).finally(readDeleted),
    );
  // `removeAllVersions` runs only after every listed file has been removed. If one removal fails,
  // it is skipped, and the earlier versions of existing files aren't cleared.
  const confirmRemovalOfAll = async () =>
    askToConfirm('清除所有已删除的文件，以及现有文件早先的版本？不能再恢复。', '全部清除', () =>
      Promise.all(deleted.map(({ file_id }) => files.removeForGood(file_id)))
        .then(files.removeAllVersions)
        .finally(readDeleted),
    );

  return (
    <ul class="kept">
      <li class={deleted.length === 0 ? 'hint' : 'remark'}>删除的文件最多在这里留 7 天</li>
      {deleted.map((version) => (
        <li key={version.id}>
          <b title={version.name}>{version.name}</b>
          <time>{formatTime(version.created_at)}</time>
          {folderOf(version) && <em>{folderOf(version)}</em>}
          <span>
            <Action run={() => restore(version)}>恢复</Action>
            <Action run={() => confirmRemoval(version)}>清除</Action>
          </span>
        </li>
      ))}
      {since && <li class="remark">文件太多，这里只列出 {formatTime(since)} 以后删除的</li>}
      {deleted.length > 0 && (
        <li>
          <span>
            <Action run={confirmRemovalOfAll}>全部清除</Action>
          </span>
        </li>
      )}
    </ul>
  );
}
