// The menu bar and the about panel. Only macOS gets a menu bar. On other systems, the edit commands are in the page's
// context menu.
import type { MenuItemConstructorOptions } from 'electron';
import { APP_DISPLAY_NAME, resolveRunMode } from './common/application.ts';
import type { HostPlatform } from './common/platform.ts';

const SEPARATOR: MenuItemConstructorOptions = { type: 'separator' };
/**
 * Both the application menu and the help menu hold this same object, as several menus share
 * `SEPARATOR`. That works because `Menu.buildFromTemplate` makes new menu items from the options.
 */
const ABOUT_ITEM: MenuItemConstructorOptions = { label: `关于${APP_DISPLAY_NAME}`, role: 'about' };

export function installAppMenu({ shell, process }: HostPlatform): void {
  const { app, Menu } = shell;
  app.setAboutPanelOptions({ applicationName: APP_DISPLAY_NAME, applicationVersion: app.getVersion() });
  if (!shouldShowNativeApplicationMenu(process.platform)) {
    // Without this call, Electron would show its own default menu. The about panel options are
    // already set by then, since they apply on each platform.
    Menu.setApplicationMenu(null);
    return;
  }
  const { isDev } = resolveRunMode(process.env, process.platform);
  Menu.setApplicationMenu(Menu.buildFromTemplate(createAppMenuTemplate(isDev)));
}

export function shouldShowNativeApplicationMenu(platform: NodeJS.Platform): boolean {
  return platform === 'darwin';
}

/**
 * The roles supply the behaviour and the usual shortcuts, so the labels only replace the text.
 * `DEVELOPMENT_ITEMS` is declared further down, so this function must not run while the module is
 * still loading. The view menu has nine entries in development (four plus five) and five
 * otherwise.
 */
export function createAppMenuTemplate(isDev: boolean): MenuItemConstructorOptions[] {
  return [
    {
      label: APP_DISPLAY_NAME,
      submenu: [
        ABOUT_ITEM,
        SEPARATOR,
        { label: `隐藏${APP_DISPLAY_NAME}`, role: 'hide' },
        { label: '隐藏其他', role: 'hideOthers' },
        { label: '显示全部', role: 'unhide' },
        SEPARATOR,
        { label: `退出${APP_DISPLAY_NAME}`, role: 'quit' },
      ],
    },
    { label: '文件', submenu: [{ label: '关闭窗口', role: 'close' }] },
    {
      label: '编辑',
      submenu: [
        { label: '撤销', role: 'undo' },
        { label: '重做', role: 'redo' },
        SEPARATOR,
        { label: '剪切', role: 'cut' },
        { label: '复制', role: 'copy' },
        { label: '粘贴', role: 'paste' },
        { label: '粘贴并匹配样式', role: 'pasteAndMatchStyle' },
        { label: '删除', role: 'delete' },
        { label: '全选', role: 'selectAll' },
      ],
    },
    {
      label: '查看',
      submenu: [
        ...(isDev ? DEVELOPMENT_ITEMS : []),
        { label: '实际大小', role: 'resetZoom' },
        { label: '放大', role: 'zoomIn' },
        { label: '缩小', role: 'zoomOut' },
        SEPARATOR,
        { label: '切换全屏', role: 'togglefullscreen' },
      ],
    },
    {
      label: '窗口',
      submenu: [
        { label: '最小化', role: 'minimize' },
        { label: '缩放', role: 'zoom' },
        SEPARATOR,
        { label: '前置全部窗口', role: 'front' },
      ],
    },
    { label: '帮助', submenu: [ABOUT_ITEM] },
  ];
}

/**
 * The list brings its own separator at the end. If it is left out, the view menu therefore doesn't
 * start with a stray line.
 */
const DEVELOPMENT_ITEMS: MenuItemConstructorOptions[] = [
  { label: '重新加载', role: 'reload' },
  { label: '强制重新加载', role: 'forceReload' },
  { label: '开发者工具', role: 'toggleDevTools' },
  SEPARATOR,
];
