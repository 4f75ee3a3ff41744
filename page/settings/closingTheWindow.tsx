/*
 * Asks the host for the close behaviour when the component mounts, keeps the answer in local state
 * and sends each new selection back to the host.
 */
import { useEffect, useState } from 'preact/hooks';
import type { CloseBehavior } from '#shared/shellRequests.ts';
import { desktop } from '../host.ts';

/** Lets the user choose what happens when he closes the window. Shows nothing on systems without this choice. */
export function ClosingTheWindow() {
  const [chosen, setChosen] = useState<CloseBehavior | null>(null);
  useEffect(() => {
    desktop.closeBehavior.get().then(
      (answer) => {
        if (answer.supported) setChosen(answer.closeBehavior);
      },
      () => {},
    );
  }, []);
  // Null stands for three cases: no answer yet, a system without the choice, and a failed request.
  if (chosen === null) return null;
  const choose = (behavior: CloseBehavior) => {
    // The select changes at once. The write isn't awaited, so its result doesn't alter what is
    // shown.
    setChosen(behavior);
    void desktop.closeBehavior.set(behavior);
  };
  return (
    <>
      <dt>
        <label for="close-behavior">关闭窗口时</label>
      </dt>
      <dd>
        <select
          id="close-behavior"
          value={chosen}
          onChange={({ currentTarget }) => choose(currentTarget.value as CloseBehavior)}
        >
          <option value="tray">留在系统托盘</option>
          <option value="quit">退出程序</option>
        </select>
      </dd>
    </>
  );
}
