// One file in the place of the list: read, changed, brought back to an earlier version.
import type { CaseFile, CaseFiles, FileVersion } from '../caseFiles.ts';
import type { AttachedFile } from '../conversation.ts';
import { whenOf } from '../dates.ts';
import { h } from '../dom.ts';
import { commandName, isCommand } from '../keys.ts';
import { attempt, notify } from '../notices.ts';
import { type OpenText, openText } from './text.ts';

/**
 * Shows one file as text in an editor, as an image, or as an offer to open it in another program,
 * depending on its capability. The stage stays empty until load has run. The editor's change
 * event, the save button and its key, attaching, restoring and closing all go through save, which
 * shares one running write among its callers. Closing and removal hand the place back through
 * onClose.
 */
export interface DocumentSurroundings {
  readonly files: CaseFiles;
  attach(file: AttachedFile): void;
  onClose(): Promise<void>;
  /** Reads the list of files again. */
  refresh(): Promise<void>;
}

export function documentView(file: CaseFile, { files, attach, onClose, refresh }: DocumentSurroundings) {
  const { id, name, capability } = file;
  // Tables are changed in a program of their own.
  const mayChange = capability.can_edit_directly && capability.preview_kind !== 'sheet';
  // Stays null for images and for files that can't be shown; saving then does nothing.
  let text: OpenText | null = null;
  let saving: Promise<void> | null = null;
  const button = (label: string, work: () => Promise<unknown>, title = '') =>
    h('button', { type: 'button', title, onclick: () => attempt(work) }, label);
  const saveButton = button('保存', saveAndTell, commandName('s'));
  const stage = h('div', { className: 'stage' });
  const versions = h('ol');
  const element = h(
    'div',
    { className: 'document' },
    h('header', {}, button('返回', close, 'Esc'), h('h2', {}, name), saveButton),
    stage,
    h('details', { ontoggle: () => attempt(showVersions) }, h('summary', {}, '早先的版本'), versions),
    h(
      'footer',
      {},
      button('附到对话', attachAsItIs),
      button('导出副本', async () => (await files.saveCopy(id)) && notify('副本已存好')),
      button('删除', remove),
    ),
  );
  element.onkeydown = (event) => {
    if (event.key === 'Escape') void attempt(close);
    if (!isCommand(event, 's')) return;
    event.preventDefault();
    void attempt(saveAndTell);
  };

  async function load(): Promise<void> {
    text = null;
    if (capability.can_read_text) {
      // The editor is read-only if the file may not be changed here, or if its bytes are not valid
      // UTF-8.
      text = openText(name, await files.read(id), mayChange);
      // Whoever turns to something else finds the text saved.
      text.element.onchange = () => attempt(save);
      stage.replaceChildren(text.element);
      text.element.focus();
    } else if (capability.preview_kind === 'image') {
      const { bytes } = await files.read(id);
      const src = URL.createObjectURL(new Blob([bytes], { type: capability.mime_type }));
      // The address is given back once the image has loaded. Revoking it earlier could make the
      // loading fail, and keeping it would hold the bytes in memory.
      stage.replaceChildren(h('img', { src, alt: name, onload: () => URL.revokeObjectURL(src) }));
    } else {
      const open = button('用默认程序打开', () => files.openInSystem(id));
      stage.replaceChildren(h('p', { className: 'hint' }, '这种文件在这里看不了。'), open);
    }
    saveButton.hidden = !text?.canChange;
  }

  function save(): Promise<void> {
    // Leaving the editor by a click on the save button raises change first and then click. The
    // second call joins the running write, or finds nothing left to save, so the two don't compete
    // with the same expected version.
    saving ??= saveChanges().finally(() => {
      // Cleared after a failure too, so that the next call tries again.
      saving = null;
    });
    return saving;
  }

  async function saveChanges(): Promise<void> {
    if (!text?.isChanged()) return;
    // The editor passes the version it last knew and keeps the one that write returns. If write
    // fails, the text still counts as changed.
    await text.save((content, version) => files.write(id, content, version));
    await showVersions();
  }

  /** What is saved in passing stays quiet. */
  async function saveAndTell(): Promise<void> {
    await save();
    if (text?.canChange) notify('已保存，原来的版本也留着');
  }

  async function attachAsItIs(): Promise<void> {
    await save();
    // The entry given at the start dates from before any change made here, so the current one is
    // looked up. If it is not listed, the old one serves.
    const all = await files.list();
    attach(all.find((listed) => listed.id === id) ?? file);
  }

  async function showVersions(): Promise<void> {
    const earlier = await files.listVersions(id);
    const row = (version: FileVersion) =>
      h(
        'li',
        {},
        whenOf(version.created_at),
        button('恢复', () => restore(version)),
      );
    versions.replaceChildren(...(earlier.length > 0 ? earlier.map(row) : [h('li', {}, '还没有')]));
  }

  /** The present text becomes a version itself. */
  async function restore(version: FileVersion): Promise<void> {
    await save();
    // Read after saving, because the save may have produced a newer version than the one known
    // before.
    const { version: present } = await files.read(id);
    await files.restore(id, version.id, present);
    // Builds a new editor with the restored text and its version; the old one would still hold the
    // replaced text.
    await load();
    await showVersions();
    notify(`已恢复到 ${whenOf(version.created_at)} 的版本`);
  }

  async function remove(): Promise<void> {
    await files.remove(id);
    await onClose();
    // This view is closed by the time the user can take the removal back, so the list is refreshed
    // instead.
    notify(`已删除《${name}》`, '撤销', async () => {
      await files.takeBackRemoval(id);
      await refresh();
    });
  }

  async function close(): Promise<void> {
    try {
      await save();
      await onClose();
    } catch (error) {
      // After a failed save the document stays open with its text. The notice offers onClose
      // directly, which leaves without saving.
      notify((error as Error).message, '放弃改动', onClose);
    }
  }

  return { element, load, close };
}
