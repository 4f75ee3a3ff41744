// Lets the user choose what the agent may do. The host stores the choice.
import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import type { DshAccessMode } from '#shared/accessMode.ts';
import type { AccessModeAnswer } from '#shared/protocol/agentRequests.ts';
import { attempt, notify } from '../common/notices.ts';
import { askAgent } from '../host.ts';

/**
 * The `Record` type makes the compiler demand a label for each access mode. The menu takes its
 * options from here, in this order.
 */
const TIER_LABELS: Record<DshAccessMode, string> = {
  'view-only': '仅查看',
  'workspace-write': '可改工作空间',
  full: '完全访问',
};

type Permissions = Pick<AccessModeAnswer, 'mode' | 'aiRead'>;

export function PermissionControls() {
  // Until the host answers, the page shows the most restrictive choice. If the request fails, this
  // stays on display without a notice.
  const permissions = useSignal<Permissions>({ mode: 'view-only', aiRead: false });
  useEffect(() => {
    askAgent('accessMode', { op: 'get' }).then(
      (known) => {
        permissions.value = known;
        if (known.legacyFullAccess) notify('更新后助手只能查看文件；要让它改动，请重新选择权限');
      },
      () => {},
    );
  }, []);

  // Shows the change at once, then replaces it with what the host answers. Callers pass just the
  // changed field: ticking the box sends `aiRead: true` and leaves `mode` undefined.
  async function changePermissions(changes: Partial<Permissions>): Promise<void> {
    const previousPermissions = permissions.value;
    permissions.value = { ...previousPermissions, ...changes };
    try {
      permissions.value = await askAgent('accessMode', {
        op: 'set',
        mode: changes.mode,
        aiRead: changes.aiRead,
      });
    } catch (error) {
      // Undoes the early display, then rethrows so that `attempt` receives the error.
      permissions.value = previousPermissions;
      throw error;
    }
    const { mode } = permissions.value;
    // The host may answer with another mode than requested: asking for `full` and getting
    // `workspace-write` shows “可改工作空间” in the notice. A change of `aiRead` alone skips this.
    if (changes.mode && changes.mode !== mode) notify(`目前只能用“${TIER_LABELS[mode]}”`);
  }

  const { mode, aiRead } = permissions.value;
  return (
    <>
      <select
        aria-label="权限"
        value={mode}
        onChange={({ currentTarget }) =>
          attempt(() => changePermissions({ mode: currentTarget.value as DshAccessMode }))
        }
      >
        {Object.entries(TIER_LABELS).map(([value, label]) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </select>
      <label>
        <input
          type="checkbox"
          checked={aiRead}
          onChange={({ currentTarget }) =>
            attempt(() => changePermissions({ aiRead: currentTarget.checked }))
          }
        />
        可读文件
      </label>
    </>
  );
}
