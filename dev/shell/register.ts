// Loaded with `--import` before the application. From then on, importing "electron" loads the stand-in in this folder.
import { enableCompileCache, registerHooks } from 'node:module';
import { settings } from './settings.ts';

const standInUrl = new URL('./electron.ts', import.meta.url).href;

enableCompileCache();
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron' ? { url: standInUrl, shortCircuit: true } : next(specifier, context),
});

if (process.send) await import('./remote.ts');

// Electron stores the path of the packaged resources here.
Object.defineProperty(process, 'resourcesPath', {
  value: settings.resourcesFolder ?? `${process.cwd()}/resources`,
});
// Lets a test run the host as if on another system. Node's own modules have already read the real value and don't
// change.
if (settings.platform) Object.defineProperty(process, 'platform', { value: settings.platform });
