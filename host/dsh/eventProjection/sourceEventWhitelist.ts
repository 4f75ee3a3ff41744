// The types of the engine's stored events. Events of supported types are processed. Events of observed types are known,
// but ignored.
import { isOneOf } from '#shared/protocol/index.ts';

export const SUPPORTED_SOURCE_EVENT_TYPES = Object.freeze([
  'turn/start',
  'turn/end',
  'assistant/message',
  'assistant/attempt',
  'tool/call',
  'tool/result',
  'user/message',
  'deliverables/presented',
] as const);

export const OBSERVED_UNMAPPED_EVENT_TYPES = Object.freeze([
  'permission/preset',
  'sandbox/mode',
  'approval/policy',
  'agent/inbox/spliced',
  'step/start',
  'step/end',
  'system/message',
  'request/header',
  'request/context',
  'session/title',
  'session/title-llm-request',
] as const);

export type SupportedSourceEventType = (typeof SUPPORTED_SOURCE_EVENT_TYPES)[number];

export function isSupportedSourceType(type: unknown): type is SupportedSourceEventType {
  return isOneOf(type, SUPPORTED_SOURCE_EVENT_TYPES);
}

export function isObservedUnmappedType(type: unknown): boolean {
  return isOneOf(type, OBSERVED_UNMAPPED_EVENT_TYPES);
}
