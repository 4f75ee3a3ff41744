// Key combinations with the system's own command key, and keys that are held down.
import { hollarvineDesktop } from './host.ts';
import { attempt } from './notices.ts';

const IS_MAC = hollarvineDesktop.platform === 'darwin';

/** Where the key went down that is held. */
let keyDownTarget: EventTarget | null = null;

// It goes on repeating itself, and the focus may be in a text or on another button by then.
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

export function isCommand(event: KeyboardEvent, key: string): boolean {
  return event.key === key && (IS_MAC ? event.metaKey : event.ctrlKey);
}

/** Runs the work of a key until the function that it gives is called. */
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

/** As it stands in a tooltip. */
export const shortcutLabel = (key: string) => (IS_MAC ? '⌘' : 'Ctrl+') + key.toUpperCase();
