// Settings rows about this computer: the version, the system, and the state of the workspaces and the agent.
import { agentStatus, desktop, hollarvineDesktop } from '../host.ts';
import { NOT_CONNECTED, type State, StateRow } from './stateRow.tsx';

const SYSTEM_NAMES: Record<string, string> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' };
/**
 * A status without an entry here is shown as `NOT_CONNECTED`, through the fallback in
 * `readAgentState`.
 */
const AGENT_STATES: Record<string, State> = {
  ready: { text: '就绪', mood: 'good' },
  starting: { text: '正在启动', mood: 'busy' },
  degraded: { text: '部分可用', mood: 'busy' },
  stopped: { text: '尚未启动', mood: 'off' },
  crashed: { text: '已停止工作', mood: 'off' },
};

/**
 * The readers are functions of the module, so they stay identical between renders. `StateRow`
 * reads again whenever its `read` prop changes, so an inline function here would cause a new
 * request each time this component renders.
 */
export function ThisComputer() {
  return (
    <>
      <StateRow label="版本" read={readVersion} />
      <StateRow label="系统" read={readSystem} />
      <StateRow label="本地工作空间" read={readWorkspaceState} />
      <StateRow label="助手" read={readAgentState} />
    </>
  );
}

async function readVersion(): Promise<State> {
  return { text: await desktop.getVersion() };
}

/**
 * A platform that isn't in the table is shown under its raw name: 'freebsd' stays 'freebsd'.
 */
async function readSystem(): Promise<State> {
  return { text: SYSTEM_NAMES[hollarvineDesktop.platform] ?? hollarvineDesktop.platform };
}

async function readWorkspaceState(): Promise<State> {
  const isAvailable = await hollarvineDesktop.localWorkspace.isAvailable();
  return isAvailable ? { text: '可用', mood: 'good' } : { text: '不可用', mood: 'off' };
}

async function readAgentState(): Promise<State> {
  return AGENT_STATES[await agentStatus()] ?? NOT_CONNECTED;
}
