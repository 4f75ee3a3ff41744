// The icon in the notification area and the system's notices.
import { EventEmitter } from 'node:events';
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
    desk.notices.push(this);
    this.emit('show', {});
  }
  close() {
    this.emit('close', {});
  }
}
