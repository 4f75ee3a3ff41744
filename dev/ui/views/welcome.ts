// The first page of somebody who isn't signed in.
import { listUsers, signIn, type User } from '../account.ts';
import { h } from '../dom.ts';
import { attempt, notifyFailure } from '../notices.ts';
import { overview } from './overview.ts';

/**
 * The section is returned at once with an empty user list, which show fills when listUsers
 * answers. A click passes the user that signIn returns on to onSignIn.
 */
export function welcome(onSignIn: (user: User) => Promise<void>): HTMLElement {
  const users = h('div', { className: 'users' });
  const show = async () => {
    try {
      const buttons = (await listUsers()).map(({ userId, name }) => {
        const enter = () => attempt(async () => onSignIn(await signIn(userId)));
        return h('button', { type: 'button', className: 'primary', onclick: enter }, `以${name}登录`);
      });
      users.replaceChildren(...buttons);
    } catch (error) {
      // Caught here because nobody awaits the first run of show. The button put in place runs show
      // again, and a later success replaces it with the users.
      notifyFailure(error);
      users.replaceChildren(h('button', { type: 'button', onclick: () => attempt(show) }, '重新连接'));
    }
  };
  void show();
  return h(
    'section',
    { className: 'overview' },
    h('h1', {}, '案头已备好'),
    h('p', { className: 'lead' }, '卷宗留在本机，由您掌握；检索、阅读与起草，交给助手。'),
    users,
    ...overview(),
  );
}
