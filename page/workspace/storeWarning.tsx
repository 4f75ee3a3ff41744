import { useEffect, useState } from 'preact/hooks';
import { askWorkspace } from '../host.ts';

/** Warns the user if the host can't open its store. He can still ask questions, but the answers won't be saved. */
export function StoreWarning() {
  const [reason, setReason] = useState<string | null>(null);
  useEffect(() => {
    askWorkspace('getBootstrapState').then(
      ({ initFailed, initErrorMessage }) => setReason(initFailed ? initErrorMessage : null),
      () => {},
    );
  }, []);
  return (
    reason !== null && (
      <p class="hint" role="alert">
        本地工作空间打不开，现在的问答都不会保存，重启后就没有了。请联系管理员。原因：{reason || '未知'}
      </p>
    )
  );
}
