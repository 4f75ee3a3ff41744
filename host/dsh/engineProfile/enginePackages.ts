// Names of the engine's plug-in packages and tools. The host finds unsafe tools in the engine's presets by these names.
// The stand-in engine uses the same names.

/**
 * The packages that contain the engine's standard preset: the first one before version 0.2 of the engine, the second
 * one from version 0.2 on.
 */
export const ENGINE_AGENT_PRESETS_PACKAGE = '@deepseek-ai/dsh-agent-presets';
export const ENGINE_WEB_APP_PACKAGE = '@deepseek-ai/dsh-web-app';

export const DSH_PERSONA_PLUGIN_NAME = '@deepseek-ai/dsh-persona';
/** The engine's file tools: read, read_image, write and edit. */
export const DSH_FS_TOOLS_PLUGIN_NAME = '@deepseek-ai/dsh-tool-fs';
export const ENGINE_TOOL_PLUGIN_PREFIX = '@deepseek-ai/dsh-tool-';

/** Tool plug-ins that stay in the engine's presets. */
export const DSH_BUILTIN_PRESET_TOOL_PLUGIN_ALLOWLIST: readonly string[] = [
  '@deepseek-ai/dsh-tool-ask-user',
  '@deepseek-ai/dsh-tool-present',
];

/**
 * Plug-ins that the host removes from the engine's presets. The file tools stay if the account's configuration allows
 * them.
 */
export const DSH_BUILTIN_PRESET_PLUGIN_DENYLIST: readonly string[] = [
  '@deepseek-ai/dsh-tool-bash',
  '@deepseek-ai/dsh-tool-pwsh',
  DSH_FS_TOOLS_PLUGIN_NAME,
  '@deepseek-ai/dsh-tool-fs-search',
  '@deepseek-ai/dsh-tool-jobs',
  '@deepseek-ai/dsh-skill-filesystem',
  '@deepseek-ai/dsh-tool-skill',
  '@deepseek-ai/dsh-command-goal',
  '@deepseek-ai/dsh-tool-goal',
  '@deepseek-ai/dsh-tool-subagent',
  '@deepseek-ai/dsh-tool-subagent-control',
  '@deepseek-ai/dsh-tool-subagent-control/list-agents',
  '@deepseek-ai/dsh-workflow-ptc',
  '@deepseek-ai/dsh-tool-workflow',
  '@deepseek-ai/dsh-tool-ralph',
  '@deepseek-ai/dsh-tool-todo',
  '@deepseek-ai/dsh-tool-web',
  '@deepseek-ai/dsh-plugin-manager/tools',
];

/** The engine's tools for asking the user a question and for handing over files. */
export const ENGINE_ASK_USER_TOOL = 'ask_user_question';
export const ENGINE_PRESENT_TOOL = 'present';

/** The engine's request for a session title begins with this text. The user's messages follow as JSON. */
export const ENGINE_TITLE_PROMPT = 'Generate the session title from this JSON array of human messages:';
