// Words of the engine's own: the names of its plug-in packages and tools, by which the host takes the unsafe ones
// out of its presets, and how it asks for a title. The stand-in engine is built to them.

/** Packages that ship the standard preset, each for its generation of the engine. */
export const ENGINE_AGENT_PRESETS_PACKAGE = '@deepseek-ai/dsh-agent-presets';
export const ENGINE_WEB_APP_PACKAGE = '@deepseek-ai/dsh-web-app';

export const DSH_PERSONA_PLUGIN_NAME = '@deepseek-ai/dsh-persona';
/** The engine's file tools: read, read_image, write and edit. */
export const DSH_FS_TOOLS_PLUGIN_NAME = '@deepseek-ai/dsh-tool-fs';
/** How the names of all plug-ins begin that bring a tool. */
export const ENGINE_TOOL_PLUGIN_PREFIX = '@deepseek-ai/dsh-tool-';

/** Plug-ins whose tools the workbench keeps. */
export const DSH_BUILTIN_PRESET_TOOL_PLUGIN_ALLOWLIST: readonly string[] = [
  '@deepseek-ai/dsh-tool-ask-user',
  '@deepseek-ai/dsh-tool-present',
];

/** Plug-ins that no session of the workbench may have. */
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

/** The engine's own tools that the workbench keeps: a question to the user, and handing over files. */
export const ENGINE_ASK_USER_TOOL = 'ask_user_question';
export const ENGINE_PRESENT_TOOL = 'present';

/** How the engine's request for a session title begins; the messages follow as JSON. */
export const ENGINE_TITLE_PROMPT = 'Generate the session title from this JSON array of human messages:';
