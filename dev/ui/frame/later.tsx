// Pieces of the page that are loaded once they are first needed: the window opens no later for them.
import { signal } from '@preact/signals';
import type { ComponentType } from 'preact';
import { useEffect } from 'preact/hooks';
import { notifyFailure } from '../notices.ts';

export function later<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  const loaded = signal<ComponentType<Props> | null>(null);
  const begin = async () => {
    loaded.value ??= await load();
  };
  return (props) => {
    useEffect(() => void begin().catch(notifyFailure), []);
    const { value: Loaded } = loaded;
    return Loaded && <Loaded {...props} />;
  };
}
