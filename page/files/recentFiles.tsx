// Lists the files that were added or changed last. If the user searches, lists only files with all his words in their
// path or summary.
import { useMemo } from 'preact/hooks';
import { normalizeName } from '#shared/nameSpellings.ts';
import { Action } from '../common/action.tsx';
import { formatTime } from '../common/dates.ts';
import { fileMarks } from '../pageParts.ts';
import { showWorkspaceFolder } from '../workspace/workspaces.ts';
import type { CaseFile, CaseFiles } from './caseFiles.ts';
import { openFile } from './openDocument.ts';
import { useReturnFocus } from './returnFocus.ts';
import { folderOf } from './sameNames.ts';

interface RecentFilesProps {
  readonly files: CaseFiles;
  readonly search: string;
}

export function RecentFiles({ files, search }: RecentFilesProps) {
  const all = files.listed.value;
  // Normalising every path and summary is repeated only when the list itself changes, not at each
  // key the user types. The texts keep the order of `all`, because the filter below finds them by
  // index.
  const searchedTexts = useMemo(
    () =>
      all.map(({ relative_path, summary }) => `${normalizeName(relative_path)}\n${normalizeName(summary)}`),
    [all],
  );
  // An empty search gives one empty word. If it is still empty after normalising, each text
  // includes it, so the whole list is shown. Spaces before or after the words do no harm for the
  // same reason.
  const words = search.split(/\s+/).map(normalizeName);
  // The words may be in any order and in different places: of two words, one may match a folder in
  // the path and the other the summary.
  const found = all.filter((_, index) => words.every((word) => searchedTexts[index].includes(word)));
  // Groups all listed files, not just the found ones, so a row keeps its folder when a search
  // hides its namesake. As `found` is a part of `all`, the lookup by name below can't fail.
  const filesByName = Map.groupBy(all, ({ name }) => name);
  const hint =
    all.length > 0
      ? `在列出的 ${all.length} 份的名称和开头里没有找到`
      : '把文件拖到这里，或点“导入”；整个文件夹请点左上角的“＋”选择';
  return (
    <>
      <ul class="recent">
        {found.length === 0 && (
          <li class="hint">
            <p>{hint}</p>
            <p>这里不列出太大的文件、音视频、邮件和 .wps、.ofd、.rar、.heic 等文件</p>
          </li>
        )}
        {found.map((file) => (
          <FileRow key={file.id} file={file} isNameShared={filesByName.get(file.name)!.length > 1} />
        ))}
      </ul>
      <ListLimit files={files} />
    </>
  );
}

/** Tells the user if the list doesn't contain all files. */
function ListLimit({ files }: { readonly files: CaseFiles }) {
  const count = files.count.value;
  const listed = files.listed.value.length;
  // Comes before the next check, so the remark appears during counting even if `listedSince` is
  // empty.
  if (files.isCounting.value) return <p class="remark">正在读取文件夹，先列出 {listed} 份…</p>;
  if (files.listedSince.value === '') return null;
  // A count of 0 leaves out the total. The comparison gives `false`, which isn't drawn, whereas a
  // bare `count &&` would print the 0.
  return (
    <p class="remark">
      {count > 0 && `共 ${count} 份，`}这里只列出和查找 {listed} 份，其余的请
      <Action run={() => showWorkspaceFolder(files.workspaceId)}>打开文件夹</Action>查看
    </p>
  );
}

interface FileRowProps {
  readonly file: CaseFile;
  readonly isNameShared: boolean;
}

function FileRow({ file, isNameShared }: FileRowProps) {
  const { id, name, relative_path, updated_at, summary } = file;
  // When the row is drawn, this gives its button the focus if the file's document has just closed.
  const button = useReturnFocus(id);
  return (
    <li>
      <Action run={() => openFile(file)} title={relative_path} ref={button}>
        <b>{name}</b>
        <time>{formatTime(updated_at)}</time>
        {isNameShared && <em>{folderOf(file)}</em>}
        {/* A summary with this character was made from bytes that aren't UTF-8, so it can't be read. */}
        {!summary.includes('\ufffd') && <small>{summary}</small>}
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
