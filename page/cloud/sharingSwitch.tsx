import { attempt } from '../common/notices.ts';
import type { Workspace } from '../workspace/workspaces.ts';
import { confirmSharing, stopSharing } from './sharing.ts';

export function SharingSwitch({ subject: workspace }: { readonly subject: Workspace }) {
  const changeSharing = ({ currentTarget: box }: { currentTarget: HTMLInputElement }) => {
    const change = box.checked ? confirmSharing : stopSharing;
    // Undo the click for now: the user may have to confirm, and the change may fail.
    box.checked = workspace.shared;
    box.closest<HTMLElement>('[popover]')?.hidePopover();
    void attempt(() => change(workspace));
  };
  return (
    <label title="问答、文件和网页端的消息在两边保持一致">
      <input type="checkbox" checked={workspace.shared} onChange={changeSharing} />
      与云端同步
    </label>
  );
}
