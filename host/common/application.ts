// The application's names, and whether this is a development run.

export const APP_DISPLAY_NAME = 'Hollarvine';

/**
 * The application's id for Windows. Windows shows notifications only if the shortcut in the start menu has the same id,
 * so the installer must set it there.
 */
export const APP_USER_MODEL_ID = 'com.hollarvine.desktop';

export interface RunMode {
  /** The address of the development server that serves the page. Null if the host itself serves it. */
  readonly devRendererUrl: string | null;
  readonly isDev: boolean;
  /** True on Windows if the host itself serves the page, even if the application isn't installed. */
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
