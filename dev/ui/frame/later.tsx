// Pieces of the page that are loaded once they are first needed: the window opens no later for them.
import { signal } from '@preact/signals';
import type { ComponentType } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { Action } from './action.tsx';

export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  const loaded = signal<ComponentType<Props> | null>(null);
  const loadOnce = async () => {
    loaded.value ??= await load();
  };
  return (props) => {
    const [isMissing, setMissing] = useState(false);
    useEffect(() => void loadOnce().catch(() => setMissing(true)), []);
    const { value: Loaded } = loaded;
    if (Loaded) return <Loaded {...props} />;
    return isMissing ? <ReloadNotice /> : null;
  };
}

/** A new build takes away the pieces of the one before, whose page may still be open. */
const ReloadNotice = () => (
  <>
    <p class="hint">应用已更新，重新加载后才能显示。</p>
    <Action run={async () => location.reload()}>重新加载</Action>
  </>
);
