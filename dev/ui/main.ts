// The page: a title bar that fits the window's own buttons, and below it the view with a browser at its side.
import { h } from './dom.ts';
import { overview } from './views/overview.ts';
import { sidebarBrowser } from './views/sidebarBrowser.ts';
import { titleBar } from './views/titleBar.ts';

document.body.append(titleBar(), h('main', {}, overview()), sidebarBrowser());
