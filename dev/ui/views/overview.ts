// What runs here, and how the host's parts are.
import { h } from '../dom.ts';
import { agentStatus, desktop, hollarvineDesktop } from '../host.ts';
import { closeBehaviorRow } from './closeBehavior.ts';
import { updateRow } from './updates.ts';

/**
 * Builds two lists of labels and values about the application and its host. A value of the first
 * list starts as "…" and is filled in when its answer arrives, so the elements can be shown at
 * once. The questions run independently, and one that fails changes just its own row. A mood,
 * where there is one, ends up as a data attribute on the value.
 */
type Mood = 'good' | 'busy' | 'off';
interface State {
  text: string;
  mood?: Mood;
}

/**
 * A platform without an entry here is shown under its own name.
 */
const SYSTEMS: Record<string, string> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' };
const NOT_THERE: State = { text: '尚未接通', mood: 'off' };
const AGENT: Record<string, State> = {
  ready: { text: '就绪', mood: 'good' },
  starting: { text: '正在启动', mood: 'busy' },
  degraded: { text: '部分可用', mood: 'busy' },
  stopped: { text: '尚未启动', mood: 'off' },
  crashed: { text: '已停止工作', mood: 'off' },
};

export function overview(): HTMLElement[] {
  return [
    h(
      'dl',
      { className: 'states' },
      ...row('版本', versionState()),
      ...row('系统', { text: SYSTEMS[hollarvineDesktop.platform] ?? hollarvineDesktop.platform }),
      ...row('本地工作空间', workspaceState()),
      ...row('助手', agentState()),
    ),
    h('dl', { className: 'states' }, ...updateRow(), ...closeBehaviorRow()),
  ];
}

function row(label: string, state: State | Promise<State>): HTMLElement[] {
  const value = h('dd', {}, '…');
  // Takes a finished state and a promised one alike. The catch stands before the then, so a
  // failure becomes an ordinary state and is written the same way.
  Promise.resolve(state)
    .catch(() => NOT_THERE)
    .then(({ text, mood }) => {
      value.textContent = text;
      if (mood) value.dataset['mood'] = mood;
    });
  return [h('dt', {}, label), value];
}

async function versionState(): Promise<State> {
  return { text: String(await desktop.getVersion()) };
}

async function workspaceState(): Promise<State> {
  const isAvailable = await hollarvineDesktop.localWorkspace.isAvailable();
  return isAvailable ? { text: '可用', mood: 'good' } : { text: '不可用', mood: 'off' };
}

async function agentState(): Promise<State> {
  // Covers a status that the table doesn't have; a rejected request is left to row, with the same
  // result.
  return AGENT[await agentStatus()] ?? NOT_THERE;
}
