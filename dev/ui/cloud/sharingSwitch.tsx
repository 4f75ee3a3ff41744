/*
 * Draws a checkbox that keeps no state of its own: its tick comes from the given workspace, and
 * changes run through attempt.
 */
import { attempt } from '../notices.ts';
import type { Workspace } from '../workspace/workspaces.ts';
import { setShared } from './sharing.ts';

export function SharingSwitch({ subject: workspace }: { readonly subject: Workspace }) {
  return (
    <label title="问答、文件和网页端的消息在两边保持一致">
      <input
        type="checkbox"
        checked={workspace.shared}
        onChange={({ currentTarget: { checked } }) => attempt(() => setShared(workspace, checked))}
      />
      与云端同步
    </label>
  );
}
