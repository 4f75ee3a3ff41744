// The page that is shown while nobody is signed in.
import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { handleSignIn } from '../activeWorkspace.ts';
import { Action } from '../common/action.tsx';
import { notifyFailure } from '../common/notices.ts';
import { ClosingTheWindow } from '../settings/closingTheWindow.tsx';
import { ThisComputer } from '../settings/thisComputer.tsx';
import { Updates } from '../settings/updates.tsx';
import { listUsers, signIn, type User } from './account.ts';

export function Welcome() {
  /** The accounts that the user can choose. Empty while a request is running. Null if the request failed. */
  const users = useSignal<readonly User[] | null>([]);
  // Empties the list first, so the account buttons disappear and can't be pressed twice while the
  // request runs. A failure is reported here and not passed on, so callers can't tell it from
  // success.
  const runRequest = async (request: () => Promise<unknown>) => {
    users.value = [];
    try {
      await request();
    } catch (error) {
      // Null, unlike an empty list, makes the `??` below show the button for reconnecting. That
      // button reloads the accounts, even if it was the sign-in that failed.
      users.value = null;
      notifyFailure(error);
    }
  };
  const readUsers = () =>
    runRequest(async () => {
      users.value = await listUsers();
    });
  // `void` drops the promise, because Preact expects an effect to return either nothing or a
  // cleanup function.
  useEffect(() => void readUsers(), []);
  return (
    <section class="overview">
      <h1>案头已备好</h1>
      <p class="lead">卷宗留在本机，由您掌握；检索、阅读与起草，交给助手。</p>
      <div class="users">
        {users.value?.map(({ userId, name }) => (
          <Action
            key={userId}
            class="primary"
            run={() => runRequest(async () => handleSignIn(await signIn(userId)))}
          >
            以{name}登录
          </Action>
        )) ?? <Action run={readUsers}>重新连接</Action>}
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
