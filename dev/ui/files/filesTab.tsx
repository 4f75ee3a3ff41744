// The workspace's files beside the conversation: found by a word, opened in their place.
import { useSignal } from '@preact/signals';
import { whenOf } from '../dates.ts';
import { desk } from '../desk.ts';
import { Action } from '../frame/action.tsx';
import { takesFiles } from '../frame/dropTarget.ts';
import { commandName } from '../keys.ts';
import { fileMarks } from '../places.ts';
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import { DocumentView } from './documentView.tsx';
import { openDocument, openFile, searchBox } from './openDocument.ts';

export function FilesTab() {
  const { files, workspaces } = desk.value;
  // Held here and not beside the input, so the words are still there when a document closes and
  // the list returns. The hook has to stay above the early return, as hooks must run in the same
  // order on each draw.
  const search = useSignal('');
  if (!files)
    return (
      <aside class="files">
        <p class="hint">{workspaces.problem}</p>
      </aside>
    );
  const document = openDocument.value;
  return (
    <aside class="files" aria-label="文件" {...takesFiles(files.bringIn)}>
      {document ? (
        <DocumentView key={document} document={document} />
      ) : (
        <div class="catalogue">
          <div class="row">
            <input
              ref={searchBox}
              type="search"
              placeholder="按名称或内容查找"
              aria-label="查找文件"
              title={commandName('k')}
              value={search.value}
              onInput={({ currentTarget }) => {
                search.value = currentTarget.value;
              }}
            />
            <Action run={files.choose}>导入</Action>
          </div>
          <Found files={files} words={search.value.toLowerCase().split(/\s+/)} />
        </div>
      )}
    </aside>
  );
}

/**
 * Filters by name and summary, ignoring case, and keeps the order of the list. An empty search
 * splits into one empty word, which every text includes, so all files show; a trailing space does
 * no harm for the same reason.
 */
function Found({ files, words }: { readonly files: CaseFiles; readonly words: readonly string[] }) {
  const all = files.listed.value;
  const found = all.filter(({ name, summary }) => {
    const text = `${name}\n${summary}`.toLowerCase();
    // Each word must occur, in whatever order: 笔录 2023 finds a file with 笔录 in its name and 2023
    // in its summary. Words hold no whitespace, so none can match across the line break between
    // the two.
    return words.every((word) => text.includes(word));
  });
  // Seen only when nothing is found: with files listed the search is the reason, without them
  // there is nothing to search yet.
  const hint = all.length > 0 ? '没有找到' : '把卷宗拖到这里，或点“导入”';
  return (
    <ul>
      {found.length === 0 && <li class="hint">{hint}</li>}
      {found.map((file) => (
        <FileRow key={file.id} file={file} />
      ))}
    </ul>
  );
}

function FileRow({ file }: { readonly file: CaseFile }) {
  return (
    <li>
      <Action run={() => openFile(file)}>
        <b>{file.name}</b>
        <time>{whenOf(file.updated_at)}</time>
        <small>{file.summary}</small>
        {fileMarks
          .filter(({ isShown }) => isShown(file))
          .map(({ label, mood }) => (
            <span key={label} data-mood={mood}>
              {label}
            </span>
          ))}
      </Action>
    </li>
  );
}
