// The page's start: draws it, and signs the user of the last run in again.
import { createElement, render } from 'preact';
import { signInAgain, user } from './account/account.ts';
import { handleSignIn } from './desk.ts';
import './frame/doubleClicks.ts';
import { Page } from './frame/page.tsx';
import { attempt, notifyFailure } from './notices.ts';

render(createElement(Page, {}), document.body);
const remembered = await signInAgain().catch(notifyFailure);
if (remembered) await attempt(() => handleSignIn(remembered));
else user.value = null;
