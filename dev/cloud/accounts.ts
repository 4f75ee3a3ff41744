// The two people who can sign in at the stand-in backend, and what their accounts may do.
import { DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED, type DshPcToolsConfig } from '../../host/dsh/pcEffectiveConfig.ts';
import { isRecord } from '../../src/services/dsh/text.ts';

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

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');

/** A backend token: three parts, of which only the middle one says anything. */
export function tokenOf({ userId, name }: Account): string {
  return [encode({ alg: 'none' }), encode({ userId, name }), 'stand-in'].join('.');
}

/** The account that a request's token header names, in any of its forms. */
export function accountOf(header: string | undefined): Account | undefined {
  const payload = (header ?? '').replace(/^bearer /i, '').split('.')[1] ?? '';
  try {
    const claims: unknown = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'));
    return ACCOUNTS.find(({ userId }) => isRecord(claims) && claims.userId === userId);
  } catch {
    return undefined;
  }
}
