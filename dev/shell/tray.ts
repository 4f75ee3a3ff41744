// Stands in for Electron's tray icon and notifications.
import { EventEmitter } from 'node:events';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type {
  Notification as ElectronNotification,
  Tray as ElectronTray,
  NotificationConstructorOptions,
} from 'electron';
import { desk } from './desktopState.ts';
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

/**
 * A notification on the screen. Doesn't keep the host's `Notification` alive: once that object has been
 * garbage-collected, a click does nothing.
 */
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
  /**
   * For tests: moves the notification from the screen to the notification centre and then runs the garbage collector. A
   * later click works only if the host has kept its `Notification`.
   */
  async timeOut() {
    this.#notification.deref()?.emit('close', { reason: 'timedOut' });
    // An object that was just used can't be garbage-collected before the next task.
    await new Promise((resolve) => setImmediate(resolve));
    setFlagsFromString('--expose-gc');
    runInNewContext('gc')();
  }
}
