// Pieces of the page that are loaded once they are first needed: the window opens no later for them.
import { signal } from '@preact/signals';
import type { ComponentType } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { Action } from './action.tsx';

export function later<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  const loaded = signal<ComponentType<Props> | null>(null);
  const begin = async () => {
    loaded.value ??= await load();
  };
  return (props) => {
    const [isMissing, setMissing] = useState(false);
    useEffect(() => void begin().catch(() => setMissing(true)), []);
    const { value: Loaded } = loaded;
    if (Loaded) return <Loaded {...props} />;
    return isMissing ? <Outdated /> : null;
  };
}

/** A new build takes away the pieces of the one before, whose page may still be open. */
const Outdated = () => (
  <>
    <p class="hint">应用已更新，重新加载后才能显示。</p>
    <Action run={async () => location.reload()}>重新加载</Action>
  </>
);
