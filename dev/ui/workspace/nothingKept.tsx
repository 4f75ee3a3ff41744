import { useEffect, useState } from 'preact/hooks';
import { askWorkspace } from '../host.ts';

/** Where the host can't open its store, one can still ask; but whoever pays for an answer has to know that it will be gone. */
export function NothingKept() {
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
