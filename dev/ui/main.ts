// The page: a title bar that fits the window's own buttons, and below it the user's work with a browser at its side.
import { signInAgain, type User } from './account.ts';
import { h } from './dom.ts';
import { attempt, noticeBoard, notifyFailure } from './notices.ts';
import { sidebarBrowser } from './views/sidebarBrowser.ts';
import { titleBar } from './views/titleBar.ts';
import { welcome } from './views/welcome.ts';
import { workbench } from './views/workbench.ts';

const stage = h('main');
document.body.append(titleBar(), stage, sidebarBrowser(), noticeBoard);

// The second click of a double click is one too many: by then another button may lie there.
document.addEventListener(
  'click',
  (event) => {
    if (event.detail < 2 || !(event.target as Element).closest('button')) return;
    event.preventDefault();
    event.stopPropagation();
  },
  { capture: true },
);
// A text that is being written is saved when its writer leaves the window, be it for good.
for (const leaving of ['blur', 'beforeunload']) {
  addEventListener(leaving, () => {
    const { activeElement } = document;
    if (activeElement instanceof HTMLTextAreaElement) activeElement.dispatchEvent(new Event('change'));
  });
}

const enter = async (user: User) => stage.replaceChildren(await workbench(user));
const user = await signInAgain().catch(notifyFailure);
if (user) await attempt(() => enter(user));
else stage.replaceChildren(welcome(enter));
