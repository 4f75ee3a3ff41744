// A button that opens a menu for one subject, such as a workspace, a conversation or the draft.
import type { ComponentType } from 'preact';
import { useId, useRef } from 'preact/hooks';
import { attempt } from './notices.ts';

export type MenuItem<Subject> = {
  /** If missing, the item is always shown. */
  isShown?(subject: Subject): boolean;
} & (
  | { readonly label: string; run(subject: Subject): Promise<unknown> }
  /** Shown in the menu instead of a button, for example a switch. */
  | { readonly component: ComponentType<{ subject: Subject }> }
);

interface MenuProps<Subject> {
  readonly items: readonly MenuItem<Subject>[];
  readonly subject: Subject;
}

/** Draws nothing if no item is shown. */
export function Menu<Subject>({ items, subject }: MenuProps<Subject>) {
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const shownItems = items.filter(({ isShown }) => isShown?.(subject) ?? true);
  if (shownItems.length === 0) return null;

  /** Places the menu above or below the button, and towards the left or right, where there is more room. */
  function positionMenu(button: HTMLElement): void {
    const { left, right, top, bottom } = button.getBoundingClientRect();
    const isLow = top > innerHeight / 2;
    const isRight = left > innerWidth / 2;
    Object.assign(list.current!.style, {
      left: isRight ? 'auto' : `${left}px`,
      right: isRight ? `${innerWidth - right}px` : 'auto',
      maxWidth: `${isRight ? right : innerWidth - left}px`,
      top: isLow ? 'auto' : `${bottom + 4}px`,
      bottom: isLow ? `${innerHeight - top + 4}px` : 'auto',
    });
  }

  const drawItem = (item: MenuItem<Subject>) => {
    if ('component' in item) return <item.component subject={subject} />;
    const run = ({ currentTarget }: { currentTarget: Element }) => {
      list.current!.hidePopover();
      void attempt(() => item.run(subject), currentTarget);
    };
    return (
      <button type="button" key={item.label} onClick={run}>
        {item.label}
      </button>
    );
  };

  return (
    <span class="menu">
      <button
        type="button"
        title="更多"
        aria-label="更多"
        popovertarget={id}
        onClick={({ currentTarget }) => positionMenu(currentTarget)}
      >
        ⋯
      </button>
      <div id={id} ref={list} popover="auto">
        {shownItems.map(drawItem)}
      </div>
    </span>
  );
}
