import { useEffect, useId, useRef } from 'preact/hooks';
import { notice } from '../notices.ts';
import { Action } from './action.tsx';

/** There also while it is empty: what appears together with its words is seldom read aloud. */
export function NoticeBoard() {
  const board = useRef<HTMLDivElement>(null);
  /** What the user turned to the board from. */
  const focusBefore = useRef<HTMLElement | null>(null);
  const textId = useId();
  const { text, label, action, isQuestion, isInterruption } = notice.value ?? {};
  useEffect(() => {
    // Who works with the keys can answer at once, and a hasty one changes nothing.
    if (isQuestion && !isInterruption)
      board.current!.querySelector<HTMLElement>('button:last-child')!.focus();
    return () => {
      const { activeElement } = document;
      if (board.current?.contains(activeElement)) return;
      if (activeElement === document.body) focusBefore.current?.focus();
      focusBefore.current = null;
    };
  }, [notice.value]);
  const dismiss = async () => {
    notice.value = null;
  };
  const rememberFocus = ({ relatedTarget }: FocusEvent) => {
    if (!board.current!.contains(relatedTarget as Node | null))
      focusBefore.current = relatedTarget as HTMLElement | null;
  };
  return (
    <div
      class="notice"
      role="status"
      ref={board}
      onFocusIn={rememberFocus}
      onKeyDown={({ key }) => key === 'Escape' && void dismiss()}
    >
      {text && (
        // Anew where the same is said again, or nobody would hear it.
        <p key={notice.value} id={textId}>
          {text}
        </p>
      )}
      {action && label && (
        <span>
          <Action run={action} aria-describedby={textId}>
            {label}
          </Action>
          {isQuestion && (
            <Action run={dismiss} aria-describedby={textId}>
              取消
            </Action>
          )}
        </span>
      )}
    </div>
  );
}
