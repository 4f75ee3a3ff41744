// The title bar. The user can drag the window by it. The system's window buttons cover one end of it.
import { useEffect, useState } from 'preact/hooks';
import type { WindowChromeState } from '#shared/shellRequests.ts';
import { desktop, hollarvineDesktop } from '../host.ts';

export function TitleBar() {
  const [height, setHeight] = useState(0);
  useEffect(() => {
    const applyHeight = ({ titleBarHeight }: WindowChromeState) => setHeight(titleBarHeight);
    desktop.getWindowChrome().then(applyHeight, () => {});
    return desktop.onWindowChrome(applyHeight);
  }, []);
  useEffect(matchColours, []);
  return (
    <header class={`title-bar ${hollarvineDesktop.platform}`} style={{ '--height': `${height}px` }}>
      Hollarvine
    </header>
  );
}

/** Gives the system's window buttons the page's colours, in light and dark mode. */
function matchColours(): void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const sendColours = () => {
    const [backgroundColor, symbolColor] = dark.matches ? ['#1d1a17', '#e9e2d6'] : ['#f6f2ea', '#3b3024'];
    desktop.setWindowAppearance({ backgroundColor, symbolColor }).catch(() => {});
  };
  dark.addEventListener('change', sendColours);
  sendColours();
}
