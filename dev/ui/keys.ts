// Key combinations with the system's own command key.
import { hollarvineDesktop } from './host.ts';

const IS_MAC = hollarvineDesktop.platform === 'darwin';

export function isCommand(event: KeyboardEvent, key: string): boolean {
  return event.key === key && (IS_MAC ? event.metaKey : event.ctrlKey);
}

/** As it stands in a tooltip. */
export const commandName = (key: string) => (IS_MAC ? '⌘' : 'Ctrl+') + key.toUpperCase();
