// Preloaded with --import: whoever asks for "electron" gets this folder's module in its place.
import { enableCompileCache, registerHooks } from 'node:module';
import { settings } from './settings.ts';

const standInUrl = new URL('./electron.ts', import.meta.url).href;

enableCompileCache();
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron' ? { url: standInUrl, shortCircuit: true } : next(specifier, context),
});

if (process.send) await import('./remote.ts');

// Electron keeps the packaged resources' folder here.
Object.defineProperty(process, 'resourcesPath', {
  value: settings.resourcesFolder ?? `${process.cwd()}/resources`,
});
// Lets a test see how the host behaves on another system. Node itself has made up its mind by now.
if (settings.platform) Object.defineProperty(process, 'platform', { value: settings.platform });
