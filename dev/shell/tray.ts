// The icon in the notification area and the system's notices.
import { EventEmitter } from 'node:events';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type {
  Notification as ElectronNotification,
  Tray as ElectronTray,
  NotificationConstructorOptions,
} from 'electron';
import { desk } from './desk.ts';
import type { StandInImage } from './images.ts';
import type { Menu } from './menus.ts';

export class Tray
  extends EventEmitter
  implements Pick<ElectronTray, 'setToolTip' | 'isDestroyed' | 'destroy'>
{
  readonly image: StandInImage;
  toolTip = '';
  menu: Menu | null = null;

  constructor(image: StandInImage) {
    super();
    this.image = image;
    desk.trays.add(this);
  }
  setToolTip(toolTip: string) {
    this.toolTip = toolTip;
  }
  setContextMenu(menu: Menu | null) {
    this.menu = menu;
  }
  isDestroyed = () => !desk.trays.has(this);
  destroy = () => void desk.trays.delete(this);
}

export class Notification
  extends EventEmitter
  implements Pick<ElectronNotification, 'title' | 'body' | 'show' | 'close'>
{
  static isSupported = () => true;
  title: string;
  body: string;

  constructor({ title = '', body = '' }: NotificationConstructorOptions = {}) {
    super();
    this.title = title;
    this.body = body;
  }
  show() {
    desk.notices.push(new ShownNotice(this));
    this.emit('show', {});
  }
  close() {
    this.emit('close', {});
  }
}

/** What the user sees of a notice. The system doesn't hold the host's object: once that is gone, a click does nothing. */
export class ShownNotice {
  readonly title: string;
  readonly body: string;
  readonly #notification: WeakRef<Notification>;

  constructor(notification: Notification) {
    this.title = notification.title;
    this.body = notification.body;
    this.#notification = new WeakRef(notification);
  }
  click() {
    this.#notification.deref()?.emit('click', {});
  }
  /** It leaves the screen for the notification centre, and lies there until the host's memory has been cleared. */
  async timeOut() {
    this.#notification.deref()?.emit('close', { reason: 'timedOut' });
    // What was just in use is cleared in the next turn at the earliest.
    await new Promise((resolve) => setImmediate(resolve));
    setFlagsFromString('--expose-gc');
    runInNewContext('gc')();
  }
}
