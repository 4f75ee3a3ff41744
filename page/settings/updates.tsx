// The settings row for updates of the application: the current state, and a button for the next step.
import { signal } from '@preact/signals';
import { useEffect, useState } from 'preact/hooks';
import type { DesktopUpdaterState } from '#shared/shellRequests.ts';
import { isForUser } from '../common/errorTexts.ts';
import { notify } from '../common/notices.ts';
import { desktop } from '../host.ts';
import { openSettings } from './settings.tsx';

const CHECK = { label: '检查更新', take: desktop.updates.check };
const DOWNLOAD = { label: '下载', take: desktop.updates.download };
const INSTALL = { label: '安装更新', take: desktop.updates.install };

const updaterState = signal<DesktopUpdaterState | null>(null);

/** The status and version of the last announcement, which isn't repeated. */
let lastAnnouncement = '';
desktop.updates.onState((next) => {
  updaterState.value = next;
  const { status, availableVersion } = next;
  const news = `${status} ${availableVersion}`;
  if (news === lastAnnouncement || (status !== 'available' && status !== 'downloaded')) return;
  lastAnnouncement = news;
  notify(describe(next), '查看', openSettings);
});

export function Updates() {
  const shown = updaterState.value;
  /** Why the last step, such as the download, has failed. Shown until the updater's state changes. */
  const [refusal, setRefusal] = useState({ words: '', of: shown });
  useEffect(() => {
    desktop.updates.getState().then(
      (current) => {
        updaterState.value = current;
      },
      () => {},
    );
  }, []);
  const step = shown && nextStep(shown);
  const runStep = async () => {
    const answer = await step!.take();
    if (!answer.ok) setRefusal({ words: errorText(answer.error), of: updaterState.value });
  };
  return (
    <>
      <dt>更新</dt>
      <dd>
        {refusal.of === shown && refusal.words ? refusal.words : shown && describe(shown)}
        {step && (
          <button type="button" onClick={runStep}>
            {step.label}
          </button>
        )}
      </dd>
    </>
  );
}

function describe({ status, availableVersion, progress, error }: DesktopUpdaterState): string {
  return {
    idle: '',
    disabled: '当前环境未启用',
    checking: '正在检查…',
    available: `发现新版本 ${availableVersion}`,
    'not-available': '已是最新版本',
    downloading: `正在下载 ${Math.round(progress?.percent ?? 0)}%`,
    downloaded: `${availableVersion} 已下载`,
    error: errorText(error ?? ''),
  }[status];
}

/** Replaces the updater's technical messages with a general text. */
function errorText(error: string): string {
  return isForUser(error) ? error : '更新没有完成，请稍后再试';
}

function nextStep({ status, availableVersion }: DesktopUpdaterState) {
  if (status === 'available') return DOWNLOAD;
  if (status === 'downloaded') return INSTALL;
  if (status === 'error') return availableVersion ? DOWNLOAD : CHECK;
  return status === 'idle' || status === 'not-available' ? CHECK : null;
}
