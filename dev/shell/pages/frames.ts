// Stands in for Electron's frames. A frame always gets the same object, so that the host can compare frames with `===`.
import type { WebFrameMain } from 'electron';
import type { Frame } from 'playwright-core';
import { fromBrowserUrl } from '../schemes.ts';

/**
 * Presents Playwright's frames as Electron's. The getters read the browser's frame at each access,
 * so an object that the host keeps shows the current address after a navigation.
 */
type StandInFrame = Pick<
  WebFrameMain,
  'url' | 'origin' | 'parent' | 'top' | 'name' | 'isDestroyed' | 'detached'
>;

/**
 * The keys are held weakly, so an entry doesn't keep a discarded frame in memory.
 */
const framesByBrowserFrame = new WeakMap<Frame, WebFrameMain>();

export function frameOf(frame: Frame): WebFrameMain {
  const knownFrame = framesByBrowserFrame.get(frame);
  if (knownFrame) return knownFrame;
  const newFrame = createFrame(frame) as WebFrameMain;
  framesByBrowserFrame.set(frame, newFrame);
  return newFrame;
}

function createFrame(frame: Frame): StandInFrame {
  return {
    get url() {
      return fromBrowserUrl(frame.url());
    },
    get origin() {
      return /^[^:]+:\/\/[^/?#]*/.exec(fromBrowserUrl(frame.url()))?.[0] ?? 'null';
    },
    get parent() {
      const parent = frame.parentFrame();
      return parent && frameOf(parent);
    },
    get top() {
      return frameOf(frame.page().mainFrame());
    },
    get name() {
      return frame.name();
    },
    get detached() {
      return frame.isDetached();
    },
    isDestroyed: () => frame.isDetached(),
  };
}
