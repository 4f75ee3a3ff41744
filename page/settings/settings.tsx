// The settings dialog, with the state of the application and its options.
import { signal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { NoticeBar } from '../common/noticeBar.tsx';
import { settingsSections } from '../pageParts.ts';

export const areSettingsOpen = signal(false);

export async function openSettings(): Promise<void> {
  areSettingsOpen.value = true;
}

export function Settings() {
  return areSettingsOpen.value ? <SettingsDialog /> : null;
}

function SettingsDialog() {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => dialog.current!.showModal(), []);
  // If the user clicks outside the dialog's content, the event's target is the dialog itself.
  const closeOnOutsideClick = ({ target }: Event) => {
    if (target === dialog.current) dialog.current!.close();
  };
  const handleClose = () => {
    areSettingsOpen.value = false;
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Esc closes every dialog.
    <dialog ref={dialog} aria-label="设置" onClose={handleClose} onClick={closeOnOutsideClick}>
      <form method="dialog">
        <h1>设置</h1>
        <button type="submit">关闭</button>
      </form>
      {settingsSections
        .filter(({ rows }) => rows.length > 0)
        .map(({ label, rows }) => (
          <section key={label}>
            <h2>{label}</h2>
            <dl class="states">
              {rows.map((Row) => (
                <Row key={Row} />
              ))}
            </dl>
          </section>
        ))}
      {/* Notices have to be inside the open dialog: the user can't reach anything behind it. */}
      <NoticeBar />
    </dialog>
  );
}
