import { useEffect, useId, useRef } from 'preact/hooks';
import { notice } from '../notices.ts';
import { Action } from './action.tsx';

export function NoticeBoard() {
  const board = useRef<HTMLDivElement>(null);
  const words = useId();
  const { text, label, action, isQuestion } = notice.value ?? {};
  // Who works with the keys can answer at once, and a hasty one changes nothing.
  useEffect(() => {
    if (!isQuestion) return;
    const { activeElement } = document;
    board.current!.querySelector<HTMLElement>('button:last-child')!.focus();
    return () => {
      if (document.activeElement === document.body) (activeElement as HTMLElement | null)?.focus();
    };
  }, [isQuestion, text]);
  const dismiss = async () => {
    notice.value = null;
  };
  return (
    <div
      class="notice"
      role="status"
      hidden={!text}
      ref={board}
      onKeyDown={({ key }) => key === 'Escape' && void dismiss()}
    >
      <p id={words}>{text}</p>
      {action && label && (
        <span>
          <Action run={action} aria-describedby={words}>
            {label}
          </Action>
          {isQuestion && (
            <Action run={dismiss} aria-describedby={words}>
              取消
            </Action>
          )}
        </span>
      )}
    </div>
  );
}
