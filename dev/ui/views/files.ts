// The workspace's files beside the conversation: found by a word, opened in their place.
import type { CaseFile, CaseFiles } from '../caseFiles.ts';
import type { AttachedFile } from '../conversation.ts';
import { whenOf } from '../dates.ts';
import { h } from '../dom.ts';
import { commandName } from '../keys.ts';
import { attempt } from '../notices.ts';
import { documentView } from './document.ts';
import { acceptFiles } from './dropTarget.ts';

/**
 * Shows either the catalogue of files or one open document in the same element. The last list read
 * is kept in memory, and the search filters it without asking again. Opening a file puts its view
 * in place of the catalogue; onClose reverses that and reads the list anew. The open view is
 * remembered so that the search command can close it first.
 */
export function filesPanel(files: CaseFiles, attach: (file: AttachedFile) => void) {
  let all: readonly CaseFile[] = [];
  let reading: ReturnType<typeof documentView> | null = null;
  const search = h('input', {
    type: 'search',
    placeholder: '按名称或内容查找',
    ariaLabel: '查找文件',
    title: commandName('k'),
    oninput: show,
  });
  // The list is read again even after a failure, since some files may have arrived by then.
  const bringIn = () => attempt(() => files.choose().finally(refresh));
  const list = h('ul');
  const catalogue = h(
    'div',
    { className: 'catalogue' },
    h('div', { className: 'row' }, search, h('button', { type: 'button', onclick: bringIn }, '导入')),
    list,
  );
  const element = h('aside', { className: 'files', ariaLabel: '文件' }, catalogue);
  acceptFiles(element, (dropped) => files.bringIn(dropped).finally(refresh));

  async function refresh(): Promise<void> {
    all = await files.list();
    show();
  }

  function show(): void {
    const words = search.value.toLowerCase().split(/\s+/);
    const found = all.filter(({ name, summary }) => {
      const text = `${name}\n${summary}`.toLowerCase();
      // Each word must occur in the name or the summary, in whatever order and case: "Lease  May"
      // becomes "lease" and "may". An empty search yields one empty word, which every text
      // includes, so the whole list is shown.
      return words.every((word) => text.includes(word));
    });
    const hint = all.length > 0 ? '没有找到' : '把卷宗拖到这里，或点“导入”';
    list.replaceChildren(...(found.length > 0 ? found.map(fileRow) : [h('li', { className: 'hint' }, hint)]));
  }

  function fileRow(file: CaseFile): HTMLElement {
    const time = h('time', {}, whenOf(file.updated_at));
    const lines = [h('b', {}, file.name), time, h('small', {}, file.summary)];
    return h('li', {}, h('button', { type: 'button', onclick: () => attempt(() => open(file)) }, ...lines));
  }

  async function open(file: CaseFile): Promise<void> {
    const view = documentView(file, { files, attach, onClose, refresh });
    // Loaded before anything is swapped: if reading fails, the catalogue stays in place.
    await view.load();
    reading = view;
    element.replaceChildren(view.element);
    element.classList.add('reading');
  }

  async function onClose(): Promise<void> {
    reading = null;
    element.classList.remove('reading');
    // The same catalogue element returns, so the search word is still in it and refresh filters by
    // it.
    element.replaceChildren(catalogue);
    search.focus();
    await refresh();
  }

  return {
    element,
    async search(): Promise<void> {
      // Closing saves the open document first, and the search field is back on the page before it
      // gets the focus.
      await reading?.close();
      search.focus();
    },
    async rescan(): Promise<void> {
      await files.rescan();
      await refresh();
    },
  };
}
