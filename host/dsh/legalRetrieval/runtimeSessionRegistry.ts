// Second names for the registry that all searches, skills and sub-agents ask. The host itself goes by
// tools/runtimeSessionRegistry.ts.
export {
  DSH_RUNTIME_SELECTIONS,
  isDshRuntimeSelection,
  registerRuntimeSession,
  runtimeForSession,
  unregisterRuntimeSession,
} from '../tools/runtimeSessionRegistry.ts';
