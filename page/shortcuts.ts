// Keyboard shortcuts with Ctrl, or with ⌘ on a Mac. Also makes sure that a held key doesn't press several buttons.
import { attempt } from './common/notices.ts';
import { hollarvineDesktop } from './host.ts';

const IS_MAC = hollarvineDesktop.platform === 'darwin';

/** The element that had the focus when the key was pressed. */
let keyDownTarget: EventTarget | null = null;

// Ignore a held Enter or space key if the focus has moved since: it must not press another button or change a text.
addEventListener(
  'keydown',
  (event) => {
    if (!event.repeat) keyDownTarget = event.target;
    if (event.target === keyDownTarget || !['Enter', ' '].includes(event.key)) return;
    event.preventDefault();
    event.stopPropagation();
  },
  { capture: true },
);

/** With caps lock, `event.key` is an upper-case letter. */
export function isCommand(event: KeyboardEvent, key: string): boolean {
  return event.key.toLowerCase() === key && !event.shiftKey && (IS_MAC ? event.metaKey : event.ctrlKey);
}

/** Runs a command when the user presses its shortcut. Returns a function that removes the shortcuts. */
export function listenForCommands(commands: Readonly<Record<string, () => Promise<unknown>>>): () => void {
  const handleKeyDown = (event: KeyboardEvent) => {
    const [, run] = Object.entries(commands).find(([key]) => isCommand(event, key)) ?? [];
    if (!run) return;
    event.preventDefault();
    void attempt(run);
  };
  document.addEventListener('keydown', handleKeyDown);
  return () => document.removeEventListener('keydown', handleKeyDown);
}

export const shortcutLabel = (key: string) => (IS_MAC ? '⌘' : 'Ctrl+') + key.toUpperCase();
