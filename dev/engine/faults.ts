// Faults that tests can cause, to check how the host handles them. Some are set at the launch, in an environment
// variable. Others are posted to "/faults" of the running engine by name, and each of these happens once.
import type { WebSocket } from 'ws';

export const LAUNCH_FAULTS_ENV = 'DSH_STAND_IN_FAULTS';

type LaunchFault =
  | 'print-environment'
  | 'exit-at-once'
  | 'never-ready'
  | 'ignore-sigterm'
  | 'slow-profile'
  /** The engine keeps running after its host has been killed. */
  | 'outlive-host';
export type RunningFault =
  | 'answer-500'
  | 'drop-request'
  | 'drop-answer'
  | 'drop-streams'
  /** When the host next follows a session, it gets nothing for the first 1.5 seconds. */
  | 'tell-late'
  | 'close-at-once'
  /** All cookies that the engine has issued become invalid. */
  | 'forget-cookies'
  | 'die'
  /** The engine dies soon after it has accepted a prompt that must wait for another turn to end. */
  | 'die-with-queue';

export function hasLaunchFault(fault: LaunchFault): boolean {
  return (process.env[LAUNCH_FAULTS_ENV] ?? '').split(',').includes(fault);
}

export function createFaults() {
  const pendingFaults = new Set<string>();
  const peers = new Set<WebSocket>();
  return {
    trigger(fault: string): void {
      if (fault === 'die') process.kill(process.pid, 'SIGKILL');
      if (fault === 'drop-streams') for (const peer of peers) peer.terminate();
      else pendingFaults.add(fault);
    },
    takePending: (fault: RunningFault) => pendingFaults.delete(fault),
    trackPeer(peer: WebSocket): void {
      peers.add(peer);
      peer.on('close', () => peers.delete(peer));
    },
  };
}
