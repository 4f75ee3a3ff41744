import { useEffect, useState } from 'preact/hooks';
import { isAgentSwitchedOff } from '../account/account.ts';

/** How often the account's policy is checked: it may change while the page is open. */
const POLL_MS = 60_000;

export function AgentSwitchedOff() {
  const [isOff, setOff] = useState(false);
  useEffect(() => {
    const checkPolicy = () => isAgentSwitchedOff().then(setOff, () => {});
    void checkPolicy();
    const timer = setInterval(checkPolicy, POLL_MS);
    return () => clearInterval(timer);
  }, []);
  return isOff ? <p class="hint">您的账号暂时停用了助手。案件文件照常可用。</p> : null;
}
