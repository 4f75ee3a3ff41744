// What runs here, and how the host's parts are.
import { agentStatus, desktop, hollarvineDesktop } from '../host.ts';
import { NOT_THERE, type State, StateRow } from './stateRow.tsx';

const SYSTEMS: Record<string, string> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' };
/**
 * By what agentStatus() resolves to. A status without an entry here ends as NOT_THERE in
 * agentState.
 */
const AGENT: Record<string, State> = {
  ready: { text: '就绪', mood: 'good' },
  starting: { text: '正在启动', mood: 'busy' },
  degraded: { text: '部分可用', mood: 'busy' },
  stopped: { text: '尚未启动', mood: 'off' },
  crashed: { text: '已停止工作', mood: 'off' },
};

/**
 * Nothing is asked while this renders: each row is handed its function uncalled.
 */
export function ThisComputer() {
  return (
    <>
      <StateRow label="版本" read={versionState} />
      <StateRow label="系统" read={systemState} />
      <StateRow label="本地工作空间" read={workspaceState} />
      <StateRow label="助手" read={agentState} />
    </>
  );
}

async function versionState(): Promise<State> {
  return { text: await desktop.getVersion() };
}

async function systemState(): Promise<State> {
  // A platform without an entry is shown by its raw name: win32 becomes Windows, while freebsd
  // stays freebsd.
  return { text: SYSTEMS[hollarvineDesktop.platform] ?? hollarvineDesktop.platform };
}

async function workspaceState(): Promise<State> {
  const isAvailable = await hollarvineDesktop.localWorkspace.isAvailable();
  // Only two outcomes are told apart here; a call that fails rejects and is left to whoever called
  // this function.
  return isAvailable ? { text: '可用', mood: 'good' } : { text: '不可用', mood: 'off' };
}

async function agentState(): Promise<State> {
  return AGENT[await agentStatus()] ?? NOT_THERE;
}
