// The tab with the workspace's files. It shows a search field and several lists or, if a file is open, that file.
import { desk } from '../activeWorkspace.ts';
import { Action } from '../common/action.tsx';
import { shortcutLabel } from '../shortcuts.ts';
import { Attachments } from './attachments.tsx';
import type { CaseFiles } from './caseFiles.ts';
import { DeletedFiles } from './deletedFiles.tsx';
import { DocumentView } from './documentView.tsx';
import { createDropHandlers } from './dropTarget.ts';
import { FolderTree } from './folderTree.tsx';
import { type ListName, searchText, shownList } from './lists.ts';
import { createFile, currentDocument } from './openDocument.ts';
import { RecentFiles } from './recentFiles.tsx';
import { searchBox } from './returnFocus.ts';

/**
 * Chooses between three states: the problem of the workspace if it has no `files`, the open
 * document, or the catalogue with its search field and lists. The chosen list and the search text
 * are kept outside of the components, so both are still there when a document closes and the
 * catalogue is drawn again. The labels here also determine the order of the buttons, and their
 * type demands one for each `ListName`.
 */
const LIST_LABELS: Readonly<Record<ListName, string>> = {
  recent: '最近',
  folders: '文件夹',
  attachments: '附件',
  deleted: '最近删除',
};

/**
 * The drop handlers belong to the outer element, so dropped files are imported into the workspace
 * even while a document is open.
 */
export function FilesTab() {
  const { files, workspaces } = desk.value;
  if (!files)
    return (
      <aside class="files">
        <p class="hint">{workspaces.problem}</p>
      </aside>
    );
  // The document object itself serves as the key of the view. Opening another document therefore
  // builds a new view, and nothing local carries over from the previous one.
  const document = currentDocument.value;
  return (
    <aside class="files" aria-label="文件" {...createDropHandlers(files.importDroppedFiles)}>
      {document ? <DocumentView key={document} document={document} /> : <Catalogue files={files} />}
    </aside>
  );
}

function Catalogue({ files }: { readonly files: CaseFiles }) {
  const shown = shownList.value;
  return (
    <div class="catalogue">
      <input
        ref={searchBox}
        type="search"
        placeholder="查找名称或开头的文字"
        aria-label="查找文件"
        title={`${shortcutLabel('k')}，查找文件和文件夹的名称，以及文本文件开头的 800 字`}
        value={searchText.value}
        onInput={({ currentTarget }) => {
          searchText.value = currentTarget.value;
          // Only the list of recent files receives the search text, so typing switches to it from
          // any other list.
          shownList.value = 'recent';
        }}
      />
      <nav aria-label="文件列表">
        {Object.entries(LIST_LABELS).map(([list, label]) => (
          <button
            type="button"
            key={list}
            aria-current={list === shown || undefined}
            onClick={() => {
              // `Object.entries` returns the keys as plain strings. The cast holds because the
              // keys of `LIST_LABELS` are exactly the names in `ListName`.
              shownList.value = list as ListName;
            }}
          >
            {label}
          </button>
        ))}
      </nav>
      {shown === 'recent' && <RecentFiles files={files} search={searchText.value} />}
      {shown === 'folders' && <FolderTree files={files} />}
      {/* The key drops the list when the conversation changes, even if it arrives late. */}
      {shown === 'attachments' && <Attachments key={desk.value.conversation.id} files={files} />}
      {shown === 'deleted' && <DeletedFiles files={files} />}
      <footer>
        <Action run={files.importChosenFiles} isRepeatable>
          导入
        </Action>
        <Action run={createFile}>新建文本</Action>
      </footer>
    </div>
  );
}
