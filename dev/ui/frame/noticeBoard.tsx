import { notice } from '../notices.ts';
import { Action } from './action.tsx';

export function NoticeBoard() {
  const { text, label, action } = notice.value ?? {};
  return (
    <div class="notice" role="status" hidden={!text}>
      {text}
      {action && label && <Action run={action}>{label}</Action>}
    </div>
  );
}
