// Starts the page: draws it, and signs in the user who was signed in before.
import { createElement, render } from 'preact';
import { signInAgain, user } from './account/account.ts';
import { handleSignIn } from './activeWorkspace.ts';
import './common/doubleClicks.ts';
import { attempt, notifyFailure } from './common/notices.ts';
import { Page } from './frame/page.tsx';

render(createElement(Page, {}), document.body);
const rememberedUser = await signInAgain().catch(notifyFailure);
if (rememberedUser) await attempt(() => handleSignIn(rememberedUser));
else user.value = null;
