// Builds the patch file with which the host changes the engine's profile. Each row of the patch replaces the settings
// of one plug-in or adds a plug-in. The host always replaces the whole file.
import {
  DEFAULT_MODEL_ALIAS,
  dshEngineAtLeast02,
  type ModelGatewayRoute,
  TITLE_MODEL_ALIAS,
} from '../runtimeConfig.ts';

const COOKIE_PATCH_HEADER = [
  '# Hollarvine desktop sidecar overlay: 1-day browser session cookie (G0 ruling).',
  "# A patch replaces the targeted row's whole config, so trustedHosts is restated.",
];

const DSH_SESSION_TITLE_MAX_OUTPUT_TOKENS = 24;

/**
 * Returns an expression that the engine evaluates. It keeps the engine's own list of trusted hosts, which the patch
 * would otherwise delete.
 */
export function dshTrustedHostsExpr(engineVersion: string | null): string {
  return `!!js ctx.${dshEngineAtLeast02(engineVersion) ? 'webStartup' : 'webRuntime'}.trustedHosts`;
}

export function profilePatchContentWithToolRows(
  cookieMaxAgeDays: number,
  rows: readonly string[],
  trustedHostsExpr = dshTrustedHostsExpr(null),
): string {
  return [
    ...COOKIE_PATCH_HEADER,
    '- id: connection',
    '  config:',
    `    trustedHosts: ${trustedHostsExpr}`,
    `    cookieMaxAgeDays: ${Math.trunc(cookieMaxAgeDays)}`,
    ...rows,
    '',
  ].join('\n');
}

export function cookiePatchContent(cookieMaxAgeDays: number, trustedHostsExpr?: string): string {
  return profilePatchContentWithToolRows(cookieMaxAgeDays, [], trustedHostsExpr);
}

export const profilePatchContent = cookiePatchContent;

/** Builds the row that sets the model for session titles and keeps the titles short. */
export function sessionTitlePatchRow(route: ModelGatewayRoute): string {
  return [
    '# S6-01D: title generation pinned to the platform light alias with a 24-token cap',
    '# (replaces the bundle default 64-token, agent-default-model fallback config).',
    '- id: session-title-llm',
    '  config:',
    '    targetWords: 5',
    '    targetCjkCharacters: 10',
    '    maxInputBytes: 4096',
    `    maxOutputTokens: ${DSH_SESSION_TITLE_MAX_OUTPUT_TOKENS}`,
    '    timeoutMs: 60000',
    `    provider: ${route.routeId}`,
    `    model: ${chooseModelAlias(route, TITLE_MODEL_ALIAS)}`,
  ].join('\n');
}

export function agentDefaultModelPatchRow(route: ModelGatewayRoute): string {
  return [
    '# rc.3 adapt: default chat model pinned to the platform gateway route',
    '# (0.2.x marks agent-default-model volatile — the settings.yaml section is inert there;',
    '# the profile patch row is the official desktop form and works on 0.1.x too).',
    '- id: agent-default-model',
    '  config:',
    `    provider: ${route.routeId}`,
    `    model: ${chooseModelAlias(route, DEFAULT_MODEL_ALIAS)}`,
  ].join('\n');
}

function chooseModelAlias(route: ModelGatewayRoute, wantedAlias: string): string {
  return route.modelAliases.includes(wantedAlias)
    ? wantedAlias
    : (route.modelAliases[0] ?? DEFAULT_MODEL_ALIAS);
}
