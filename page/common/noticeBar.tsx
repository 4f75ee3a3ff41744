import { useEffect, useId, useRef } from 'preact/hooks';
import { Action } from './action.tsx';
import { notice } from './notices.ts';

/**
 * Shows the current notice. The element is on the page even if there is no notice: screen readers often ignore an
 * element that appears together with its text.
 */
export function NoticeBar() {
  const board = useRef<HTMLDivElement>(null);
  /** The element that had the focus before the notice. */
  const focusBefore = useRef<HTMLElement | null>(null);
  const textId = useId();
  const { text, label, action, isQuestion, isInterruption } = notice.value ?? {};
  useEffect(() => {
    // Focus the cancel button. A keyboard user can answer at once, and if he presses Enter by mistake, nothing happens.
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
        // The key makes a new element for each notice: otherwise, a repeated text wouldn't be read aloud.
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
