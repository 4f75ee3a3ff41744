// Settings of the stand-in for Electron. They are read from environment variables.
const { env, platform } = process;
const hasDisplay = platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);

export const settings = {
  /** True if no window is shown, because there is no display or a test has asked for it. */
  isHeadless: env.SHELL_HEADLESS === '1' || !hasDisplay,
  /** The folder of packaged resources. If it is set, the application runs as if it were packaged. */
  resourcesFolder: env.SHELL_RESOURCES || null,
  /** The operating system to simulate, such as "win32". */
  platform: env.SHELL_PLATFORM || null,
  /** If no window is shown, a picture of the window is saved in this file. */
  pictureFile: env.SHELL_PICTURE || null,
  /** The size of the screen without the taskbar, such as "1440x900". */
  workArea: env.SHELL_WORK_AREA || '1920x1040',
};
