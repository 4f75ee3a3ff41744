// The page's start: draws it, and signs the user of the last run in again.
import { createElement, render } from 'preact';
import { signInAgain, user } from './account/account.ts';
import { signedIn } from './desk.ts';
import { Page } from './frame/page.tsx';
import { attempt, notifyFailure } from './notices.ts';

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

render(createElement(Page, {}), document.body);
const remembered = await signInAgain().catch(notifyFailure);
if (remembered) await attempt(() => signedIn(remembered));
else user.value = null;
