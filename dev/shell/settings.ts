// What can be set about the stand-in, all of it by environment variables.
const { env, platform } = process;
const hasDisplay = platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);

export const settings = {
  /** Without a window on the screen: where there is no display, or where a test asks for it. */
  isHeadless: env.SHELL_HEADLESS === '1' || !hasDisplay,
  /** A folder of packaged resources makes this a packaged run. */
  resourcesFolder: env.SHELL_RESOURCES || null,
  /** The system to pass for, such as "win32". */
  platform: env.SHELL_PLATFORM || null,
  /** Where a run without a screen saves a picture of its window. */
  pictureFile: env.SHELL_PICTURE || null,
  /** The size of the screen without the system's own bars, such as "1440x900". */
  workArea: env.SHELL_WORK_AREA || '1920x1040',
};
