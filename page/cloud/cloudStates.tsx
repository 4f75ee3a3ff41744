// Settings rows about the cloud: turns that are copied there, messages that come from there, and whether this computer
// is registered as a device.
import type { SendStatus, SyncLoopState } from '#shared/workspaceCopies.ts';
import { Action } from '../common/action.tsx';
import { notify } from '../common/notices.ts';
import { askWorkspace } from '../host.ts';
import { NOT_CONNECTED, type State, StateRow } from '../settings/stateRow.tsx';

/**
 * These statuses are added up as failures, and they also decide which row supplies the reason.
 * Statuses that aren't listed don't turn the row off.
 */
const FAILED_STATUSES: readonly SendStatus[] = ['conflicted', 'exhausted', 'terminal_error'];
/** Why a turn or a result couldn't be sent. The keys are the beginnings of the host's error codes. */
const REASON_BY_CODE: Readonly<Record<string, string>> = {
  CONVERSATION_GONE_TWICE: '网页端的对话已不存在',
  WORKSPACE_DELETED: '网页端的工作空间已删除',
  ROW_UNREADABLE: '本机的记录打不开',
  HTTP_: '云端不接受这条内容',
  RECEIPT_: '云端不接受这个结果',
  content_conflict: '网页端已有不同的内容',
};
const OTHER_REASON = '多次发送没有成功';
const SIGN_IN_EXPIRED = '登录已失效，请重新登录';

export function CloudStates() {
  return (
    <>
      <StateRow label="网页端的问答副本" read={readOutboxState} />
      <StateRow label="网页端的消息" read={readInboxState}>
        <p class="row">
          <Action run={pullInbox}>立即同步</Action>
          <Action run={clearInbox}>清除缓存</Action>
        </p>
      </StateRow>
      <StateRow label="从网页端交办" read={readDeviceState} />
    </>
  );
}

async function readOutboxState(): Promise<State> {
  const outbox = await askWorkspace('mirrorOutboxStatus');
  // Without counts there is nothing to show, so both a missing and a null value are treated as not
  // connected.
  if (!('counts' in outbox) || outbox.counts === null) return NOT_CONNECTED;
  const { state, counts, terminalRows } = outbox;
  const failedCount = FAILED_STATUSES.reduce((sum, status) => sum + counts[status], 0);
  // There may be failures without a matching row. Then the number is shown without a reason.
  const lastFailure = terminalRows.find(({ send_status }) => FAILED_STATUSES.includes(send_status));
  const text = [
    `已送达 ${counts.synced}`,
    counts.pending > 0 && `等待 ${counts.pending}`,
    failedCount > 0 &&
      `失败 ${failedCount}${lastFailure ? `（${reasonOf(lastFailure.last_error_code ?? '')}）` : ''}`,
    state === 'paused_auth' && SIGN_IN_EXPIRED,
  ];
  // Failures outweigh waiting turns. With 12 sent, 2 waiting and none failed, an idle loop gives
  // `已送达 12，等待 2` and the mood `busy`; a single failure makes it `off`.
  return {
    text: text.filter(Boolean).join('，'),
    mood: failedCount > 0 ? 'off' : moodOf(state, counts.pending > 0),
  };
}

/**
 * Matches by beginning, so `HTTP_422` finds `HTTP_`. The first matching key wins, so no key should
 * be the beginning of another. An empty code matches none and gets `OTHER_REASON`.
 */
function reasonOf(code: string): string {
  const matchingKey = Object.keys(REASON_BY_CODE).find((beginning) => code.startsWith(beginning));
  return matchingKey ? REASON_BY_CODE[matchingKey] : OTHER_REASON;
}

async function readInboxState(): Promise<State> {
  const inbox = await askWorkspace('mirrorInboxStatus');
  if (!('targets' in inbox)) return NOT_CONNECTED;
  const { state, targets } = inbox;
  const followed = targets.filter(({ shared, stopped }) => shared && !stopped);
  // This comes before the check of `state`, so an expired sign-in isn't mentioned when no
  // conversation is followed.
  if (followed.length === 0) return { text: '没有同步的对话', mood: 'off' };
  // `EVENTS_SKIPPED` isn't a failure: some messages couldn't be saved, but the others are still downloaded.
  const failingCount = followed.filter(({ lastError }) => lastError && lastError !== 'EVENTS_SKIPPED').length;
  const text = [
    `${followed.length} 个对话`,
    failingCount > 0 && `其中 ${failingCount} 个暂时读不到`,
    state === 'paused_auth' && SIGN_IN_EXPIRED,
  ];
  // Unlike in `readOutboxState`, failures only make the mood `busy` here. With 5 conversations,
  // one marked `EVENTS_SKIPPED` and one with another error, the text counts 1 as unreadable.
  return { text: text.filter(Boolean).join('，'), mood: moodOf(state, failingCount > 0) };
}

async function readDeviceState(): Promise<State> {
  const device = await askWorkspace('deviceAgentStatus');
  if (!('registered' in device) || !device.registered) return { text: '云端还没有登记这台电脑', mood: 'off' };
  return device.pending_reports > 0
    ? { text: `${device.pending_reports} 个结果等待送出`, mood: 'busy' }
    : { text: '就绪', mood: 'good' };
}

/**
 * Any state except `idle` and `sending` gives `off`, even if nothing is waiting. That includes
 * `paused_auth` and states that are added later.
 */
function moodOf(state: SyncLoopState, isBehind: boolean): State['mood'] {
  if (state !== 'idle' && state !== 'sending') return 'off';
  return isBehind ? 'busy' : 'good';
}

/**
 * The notice appears only after the host has replied. If the request fails, the error goes to the
 * caller and no notice is shown.
 */
async function pullInbox(): Promise<void> {
  await askWorkspace('mirrorInboxPull', {});
  notify('正在读取网页端的消息');
}

async function clearInbox(): Promise<void> {
  await askWorkspace('mirrorInboxClear', {});
  notify('缓存已清除，正在重新读取');
}
