// The two people who can sign in at the stand-in backend, and what their accounts may do.
import { resolveVoktTokenUserId } from '../../host/common/backendToken.ts';
import { DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED, type DshPcToolsConfig } from '../../host/dsh/pcEffectiveConfig.ts';

export interface Account {
  readonly userId: string;
  readonly name: string;
  readonly tools: DshPcToolsConfig;
}

export const ACCOUNTS: readonly Account[] = [
  {
    userId: 'lawyer-lin',
    name: '林律师',
    tools: {
      ...DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED,
      legal_retrieval: true,
      web_search: true,
      kb_search: true,
      document: true,
      fs_tools: true,
      pre_execute_guard: true,
      skill_load: true,
      spawn_agent: true,
    },
  },
  {
    userId: 'assistant-zhou',
    name: '周助理',
    tools: { ...DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED, legal_retrieval: true },
  },
];

const encodeTokenPart = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');

/** Creates a token for the account. It contains the user id and the name, but no real signature. */
export function tokenOf({ userId, name }: Account): string {
  return [encodeTokenPart({ alg: 'none' }), encodeTokenPart({ userId, name }), 'stand-in'].join('.');
}

/** Returns the account to which the token belongs. Undefined if the token is invalid. */
export function accountOf(token: string): Account | undefined {
  const userId = resolveVoktTokenUserId(token);
  return ACCOUNTS.find((account) => account.userId === userId);
}
