// Faults on request, so that tests can see how the host bears them. Those of the launch come with the
// environment; those of a running engine are posted to "/faults", each by name, and happen once.
import type { WebSocket } from 'ws';

export const LAUNCH_FAULTS_ENV = 'DSH_STAND_IN_FAULTS';

type LaunchFault =
  | 'print-environment'
  | 'exit-at-once'
  | 'never-ready'
  | 'ignore-sigterm'
  | 'slow-profile'
  /** Goes on when its host has been killed. */
  | 'outlive-host';
export type RunningFault =
  | 'answer-500'
  | 'drop-request'
  | 'drop-answer'
  | 'drop-streams'
  /** Of a session that is followed: what it has stands there only after a second and a half. */
  | 'tell-late'
  | 'close-at-once'
  /** From then on no cookie counts that was issued before. */
  | 'forget-cookies'
  | 'die'
  /** Soon after a prompt was taken that has to wait for its turn. */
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
