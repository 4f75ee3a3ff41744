// The page's start: draws it, and signs the user of the last run in again.
import { createElement, render } from 'preact';
import { signInAgain, user } from './account/account.ts';
import { signedIn } from './desk.ts';
import { Page } from './frame/page.tsx';
import { attempt, notifyFailure } from './notices.ts';

// Of the clicks of a double click only one presses a button or a link: by then another may lie there.
let hasPressed = false;
document.addEventListener(
  'click',
  (event) => {
    if (event.detail < 2) hasPressed = false;
    if (!(event.target as Element).closest('a, button')) return;
    if (hasPressed) {
      event.preventDefault();
      event.stopPropagation();
    }
    hasPressed = true;
  },
  { capture: true },
);

render(createElement(Page, {}), document.body);
const remembered = await signInAgain().catch(notifyFailure);
if (remembered) await attempt(() => signedIn(remembered));
else user.value = null;
