// Exports functions of tools/runtimeSessionRegistry.ts a second time. The host itself imports that file directly.
export {
  DSH_RUNTIME_SELECTIONS,
  isDshRuntimeSelection,
  registerRuntimeSession,
  runtimeForSession,
  unregisterRuntimeSession,
} from '../tools/runtimeSessionRegistry.ts';
