// Where questions are written, with the files that go with them and what the agent may do.
import type { DshAccessMode } from '../../../src/services/dsh/accessMode.ts';
import { DSH_BRIDGE_LIMITS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { isBlank } from '../../../src/services/dsh/text.ts';
import type { AttachedFile } from '../conversation.ts';
import { h } from '../dom.ts';
import { askAgent } from '../host.ts';
import { attempt, notify } from '../notices.ts';

/**
 * Builds the form for a question and reports through send and stop. The text lives in the textarea
 * and the files in one list, which showFiles replaces as a whole while it redraws the chips.
 * Submitting empties both before the sending is awaited and brings them back if it fails. The
 * permission controls stand apart from this: they show what the agent's side answers.
 */
const TIERS: Record<DshAccessMode, string> = {
  'view-only': '仅查看',
  'workspace-write': '可改工作空间',
  full: '完全访问',
};

interface Permissions {
  readonly mode: DshAccessMode;
  readonly aiRead: boolean;
}

export interface ComposerActions {
  send(text: string, files: readonly AttachedFile[]): Promise<void>;
  stop(): Promise<void>;
}

export function composer({ send, stop }: ComposerActions) {
  let files: readonly AttachedFile[] = [];
  const text = h('textarea', {
    ariaLabel: '问题',
    placeholder: '写下问题，按 Enter 发送，Shift+Enter 换行',
    maxLength: DSH_BRIDGE_LIMITS.maxTextLength,
    rows: 1,
  });
  const chips = h('div', { className: 'chips' });
  // A button in a form submits it unless it has another type, so a click takes the same path as
  // Enter.
  const sendButton = h('button', { className: 'primary' }, '发送');
  const stopButton = h('button', { type: 'button', title: 'Esc', onclick: () => attempt(stop) }, '停止');
  const foot = h('footer', {}, ...permissionControls(), stopButton, sendButton);
  const element = h('form', { className: 'composer' }, chips, text, foot);

  function showFiles(next: readonly AttachedFile[]): void {
    files = next;
    chips.replaceChildren(
      ...files.map((file) => {
        // Filters the list as it stands at the click, and compares by identity, not by id.
        const remove = () => showFiles(files.filter((other) => other !== file));
        const label = `不附上 ${file.name}`;
        return h('button', { type: 'button', title: label, ariaLabel: label, onclick: remove }, file.name);
      }),
    );
  }

  /** What was refused is there again, to be sent once more. */
  async function submit(): Promise<void> {
    // Taken before the fields are cleared, so that the next question can be written while this one
    // is on its way.
    const asked = { text: text.value, files };
    // Files alone are not sent; there must be some text with them.
    if (isBlank(asked.text)) return;
    text.value = '';
    showFiles([]);
    try {
      await send(asked.text, asked.files);
    } catch (error) {
      // Text typed since then is kept rather than overwritten, and the same goes for files
      // attached in the meantime. The error is thrown on, so that attempt in the caller gets it.
      text.value ||= asked.text;
      if (files.length === 0) showFiles(asked.files);
      throw error;
    }
  }

  element.onsubmit = (event) => {
    event.preventDefault();
    void attempt(submit);
  };
  text.onkeydown = (event) => {
    // While a word is being put together, Enter belongs to the input method.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    // Unlike submit(), this raises the submit event, on which onsubmit depends.
    element.requestSubmit();
  };

  return {
    element,
    attach({ id, workspace_id, name, area, content_hash }: AttachedFile): void {
      // A file attached again replaces its older entry and moves to the end: [A, B] with A
      // attached once more becomes [B, A].
      const others = files.filter((file) => file.id !== id);
      // Copies just these fields, since callers may hand over a larger object, such as a whole
      // entry of the file list.
      showFiles([...others, { id, workspace_id, name, area, content_hash }]);
      text.focus();
    },
    /** For another conversation, to which the files dropped into this one don't belong. */
    leaveSession(): void {
      showFiles(files.filter(({ area }) => area !== 'session_attachment'));
      text.focus();
    },
    showAnswering(isAnswering: boolean): void {
      stopButton.hidden = !isAnswering;
    },
  };
}

function permissionControls(): HTMLElement[] {
  const options = Object.entries(TIERS).map(([value, label]) => h('option', { value }, label));
  const tier = h('select', { ariaLabel: '权限' }, ...options);
  const mayRead = h('input', { type: 'checkbox' });
  const show = ({ mode, aiRead }: Permissions) => {
    tier.value = mode;
    mayRead.checked = aiRead;
  };
  const change = (wanted: Partial<Permissions>) =>
    attempt(async () => {
      // Sends the changed setting alone, for example op 'set' with aiRead true and no mode.
      const settled = await askAgent<Permissions>('accessMode', { op: 'set', ...wanted });
      show(settled);
      // If 'full' was wanted and 'workspace-write' came back, the list already shows the latter
      // and the notice names it. A change of aiRead carries no mode and gives no notice.
      if (wanted.mode && wanted.mode !== settled.mode) notify(`目前只能用“${TIERS[settled.mode]}”`);
    });
  tier.onchange = () => change({ mode: tier.value as DshAccessMode });
  mayRead.onchange = () => change({ aiRead: mayRead.checked });
  askAgent<Permissions>('accessMode', { op: 'get' }).then(show, () => {});
  return [tier, h('label', {}, mayRead, '可读文件')];
}
