// Shows the workspace's folder as a tree. Each folder is read when the user opens it.
import { useEffect, useState } from 'preact/hooks';
import { Action } from '../common/action.tsx';
import { formatTime } from '../common/dates.ts';
import { notifyFailureQuietly } from '../common/notices.ts';
import { watchFolder } from '../workspace/workspaces.ts';
import type { CaseFiles, Folder, FolderEntry } from './caseFiles.ts';
import { isFolderOpen, setFolderOpen } from './lists.ts';
import { openFile } from './openDocument.ts';
import { useReturnFocus } from './returnFocus.ts';

interface FolderProps {
  readonly files: CaseFiles;
  readonly path?: string;
}

export function FolderTree({ files, path = '' }: FolderProps) {
  const [folder, setFolder] = useState<Folder | null>(null);
  const listed = files.listed.value;
  // `listed` is a new array after each change in the workspace, so the folder is read again, too.
  useEffect(() => void files.listFolder(path).then(setFolder, notifyFailureQuietly), [files, path, listed]);
  if (!folder) return null;
  const { entries, truncated } = folder;
  return (
    <ul class="tree">
      {entries.length === 0 && <li class="hint">没有助手能读的文件</li>}
      {entries.map((entry) => (
        <li key={entry.path}>
          {entry.is_directory ? (
            <Subfolder files={files} entry={entry} />
          ) : (
            <FileEntry files={files} entry={entry} />
          )}
        </li>
      ))}
      {truncated && <li class="remark">只列出了 {entries.length} 项，其余的请打开文件夹查看</li>}
    </ul>
  );
}

interface EntryProps {
  readonly files: CaseFiles;
  readonly entry: FolderEntry;
}

function Subfolder({ files, entry: { name, path } }: EntryProps) {
  const isOpen = isFolderOpen(files.workspaceId, path);
  useEffect(() => {
    if (!isOpen) return;
    const watching = new AbortController();
    watchFolder(files.workspaceId, path, () => files.rescan().catch(notifyFailureQuietly), watching.signal);
    return () => watching.abort();
  }, [files, path, isOpen]);
  return (
    <details
      open={isOpen}
      onToggle={({ currentTarget: { open } }) => setFolderOpen(files.workspaceId, path, open)}
    >
      <summary title={name}>{name}</summary>
      {isOpen && <FolderTree files={files} path={path} />}
    </details>
  );
}

/**
 * A file in the tree. In a large workspace, only the files that were changed last are in `listed`. Other files are
 * opened in their default program.
 */
function FileEntry({ files, entry: { name, path, mtime_ms } }: EntryProps) {
  const file = files.listed.value.find(({ relative_path }) => relative_path === path);
  const button = useReturnFocus(file?.id);
  const open = () => (file ? openFile(file) : files.openPathInSystem(path));
  return (
    <Action run={open} title={file ? name : `${name}（用默认程序打开）`} ref={button}>
      {name}
      {/* The time is 0 if the file was deleted while the folder was being read. */}
      {mtime_ms > 0 && <time>{formatTime(mtime_ms)}</time>}
    </Action>
  );
}
