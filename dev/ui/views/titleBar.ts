// The strip at the window's top: the user moves the window by it, and the system's buttons lie over its end.
import { h } from '../dom.ts';
import { desktop, hollarvineDesktop } from '../host.ts';

interface WindowChrome {
  titleBarHeight: number;
}

export function titleBar(): HTMLElement {
  const bar = h('header', { className: `title-bar ${hollarvineDesktop.platform}` }, 'Hollarvine');
  const fit = (chrome: unknown) => {
    bar.style.setProperty('--height', `${(chrome as WindowChrome).titleBarHeight}px`);
  };
  desktop.onWindowChrome(fit);
  desktop.getWindowChrome().then(fit, () => {});
  matchColours();
  return bar;
}

/** The system's buttons take the page's colours, in the light and in the dark. */
function matchColours(): void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const tell = () => {
    const [backgroundColor, symbolColor] = dark.matches ? ['#1d1a17', '#e9e2d6'] : ['#f6f2ea', '#3b3024'];
    desktop.setWindowAppearance({ backgroundColor, symbolColor }).catch(() => {});
  };
  dark.addEventListener('change', tell);
  tell();
}
