// What the application is called and what kind of run this is, for everyone who has to tell a development run
// from an installed one.

export const APP_DISPLAY_NAME = 'Hollarvine';

/**
 * Under which Windows knows the application. It shows notices only where a shortcut in the start menu has the same id,
 * so the installer has to give it to the one that it makes.
 */
export const APP_USER_MODEL_ID = 'com.hollarvine.desktop';

export interface RunMode {
  /** Origin of a development server that serves the page, or null. */
  readonly devRendererUrl: string | null;
  readonly isDev: boolean;
  /** Windows with the page served by the host itself, whether installed or not. */
  readonly isPackagedWindows: boolean;
}

export function resolveRunMode(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): RunMode {
  const devRendererUrl = env['MORVELIN_RENDERER_URL']?.trim() || null;
  return {
    devRendererUrl,
    isDev: devRendererUrl !== null || env['MORVELIN_ELECTRON_DEV'] === '1',
    isPackagedWindows: platform === 'win32' && devRendererUrl === null,
  };
}
