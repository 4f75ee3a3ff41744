// Exports the functions of tools/runtimeSessionRegistry.ts from this folder, too, because programs outside this project
// may import them here. The host itself imports the other file.
export {
  DSH_RUNTIME_SELECTIONS,
  isDshRuntimeSelection,
  registerRuntimeSession,
  runtimeForSession,
  unregisterRuntimeSession,
} from '../tools/runtimeSessionRegistry.ts';
