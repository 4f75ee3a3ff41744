// Decides whether a tool of the host may do what a call requests. The permission broker decides first. If it requires
// the user's permission, the user is asked.
import type { ApprovalChannel, LocalApprovalAsk } from '../permissionBroker/approvalChannel.ts';
import type { PermissionBroker } from '../permissionBroker/permissionBroker.ts';
import type { AllowedVia, BrokerDecision, ClientToolRequest } from '../permissionBroker/toolDecision.ts';

export interface ToolAuthority {
  readonly broker: Pick<PermissionBroker, 'decide'>;
  readonly channel: Pick<ApprovalChannel, 'askLocal'>;
}

export type CallToAuthorize = Pick<
  ClientToolRequest,
  'requestId' | 'sessionId' | 'callId' | 'toolId' | 'arguments' | 'capabilityVersion' | 'dataEgress'
>;

export interface ApprovalCardText extends Pick<LocalApprovalAsk, 'action' | 'dataEgress'> {
  readonly reason: string;
  /** The file or subject that the card names. If this is a function, it is called only if the user is asked. */
  readonly target?: string | (() => Promise<string>);
}

export type ToolAuthorization =
  | { readonly ok: true; readonly via: AllowedVia | 'approval' }
  | {
      readonly ok: false;
      readonly refusal: 'denied';
      readonly reason: Extract<BrokerDecision, { kind: 'deny' }>['reason'];
    }
  | { readonly ok: false; readonly refusal: 'rejected' };

/**
 * Thrown if the user can't be asked now, because too many cards are already waiting for him. The answer to the tool then
 * says so: the model would otherwise take this for the user's refusal.
 */
export class UserNotAsked extends Error {
  override readonly name = 'UserNotAsked';
}

export async function authorizeToolCall(
  { broker, channel }: ToolAuthority,
  call: CallToAuthorize,
  { target, ...card }: ApprovalCardText,
  /** If `mustAsk` returns true, the user is asked even if the broker would allow the call. */
  { mustAsk = () => false }: { readonly mustAsk?: () => boolean } = {},
): Promise<ToolAuthorization> {
  const { requestId, sessionId, callId, toolId, capabilityVersion, dataEgress } = call;
  const decision = broker.decide({
    requestId,
    sessionId,
    turnId: '',
    callId,
    runtimeOwner: 'dsh_pc',
    toolId,
    resourceRefs: [],
    arguments: call.arguments,
    capabilityVersion,
    reason: '',
    ...(dataEgress && { dataEgress }),
  });
  if (decision.kind === 'deny') return { ok: false, refusal: 'denied', reason: decision.reason };
  if (decision.kind === 'allow' && !mustAsk()) return { ok: true, via: decision.via };
  let isAsked = true;
  const answer = await channel.askLocal({
    sessionId,
    toolId,
    ...card,
    ...(target && { target: typeof target === 'string' ? target : await target() }),
    isAskedEachTime: mustAsk(),
    ...(dataEgress && { dataEgress: { contentClass: dataEgress.contentClass } }),
    onNotAsked() {
      isAsked = false;
    },
  });
  if (!isAsked) throw new UserNotAsked();
  return answer === 'allowed-once' ? { ok: true, via: 'approval' } : { ok: false, refusal: 'rejected' };
}
