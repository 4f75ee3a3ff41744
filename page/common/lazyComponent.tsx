// Loads components when they are first needed, so that the window opens faster.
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

/** Shown if a component can't be loaded: an update may have deleted its file while the old page was open. */
const ReloadNotice = () => (
  <>
    <p class="hint">应用已更新，重新加载后才能显示。</p>
    <Action run={async () => location.reload()}>重新加载</Action>
  </>
);
