// The first page of somebody who isn't signed in.
import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { signedIn } from '../desk.ts';
import { Action } from '../frame/action.tsx';
import { notifyFailure } from '../notices.ts';
import { ClosingTheWindow } from '../settings/closingTheWindow.tsx';
import { ThisComputer } from '../settings/thisComputer.tsx';
import { Updates } from '../settings/updates.tsx';
import { listUsers, signIn, type User } from './account.ts';

export function Welcome() {
  /** Empty while the service is asked, null where it couldn't be reached. */
  const users = useSignal<readonly User[] | null>([]);
  // Both the loading of the list and the sign-in go through here. Errors end here as a notice, so
  // the promise that the button gets doesn't reject.
  const reach = async (ask: () => Promise<unknown>) => {
    // Takes the sign-in buttons away, so that no second account can be chosen while the first
    // request is running.
    users.value = [];
    try {
      await ask();
    } catch (error) {
      // Unlike the empty list, null makes `??` below show the button for connecting again. After a
      // failed sign-in, too, the accounts must be listed anew before the next try.
      users.value = null;
      notifyFailure(error);
    }
  };
  const read = () =>
    reach(async () => {
      users.value = await listUsers();
    });
  // `void` drops the promise, because an effect may return only a cleanup function.
  useEffect(() => void read(), []);
  return (
    <section class="overview">
      <h1>案头已备好</h1>
      <p class="lead">卷宗留在本机，由您掌握；检索、阅读与起草，交给助手。</p>
      <div class="users">
        {users.value?.map(({ userId, name }) => (
          <Action key={userId} class="primary" run={() => reach(async () => signedIn(await signIn(userId)))}>
            以{name}登录
          </Action>
        )) ?? <Action run={read}>重新连接</Action>}
      </div>
      <dl class="states">
        <ThisComputer />
      </dl>
      <dl class="states">
        <Updates />
        <ClosingTheWindow />
      </dl>
    </section>
  );
}
