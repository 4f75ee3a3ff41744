// Helpers for the functions that answer the page's requests about workspaces. Such a function gets an object and
// returns the answer. If it throws, the page gets the error's message.
import type { WebContents } from 'electron';
import { toText } from '#shared/simpleValues.ts';
import type { WorkspaceMethod } from '#shared/workspaceChannels.ts';
import type { PageRequest, WorkspaceAnswer } from '#shared/workspaceRequests.ts';
import { isMatch, WORKSPACE_ID_PATTERN } from '../store/inputChecks.ts';

/** The functions that answer the page's requests, by method. They must check the fields of the request themselves. */
export type Channels = {
  readonly [Method in WorkspaceMethod]?: (
    request: PageRequest<Method>,
    page: WebContents,
  ) => HandlerResult<WorkspaceAnswer<Method>> | Promise<HandlerResult<WorkspaceAnswer<Method>>>;
};

/** If the answer can be null, a handler may also return undefined: the page gets null. */
type HandlerResult<Answer> = null extends Answer ? Answer | undefined : Answer;

export function assertWorkspaceId(value: unknown): string {
  const id = toText(value).trim();
  if (!isMatch(id, WORKSPACE_ID_PATTERN)) throw new Error('WORKSPACE_ID_INVALID');
  return id;
}

/** Returns the named fields as strings. A missing field becomes an empty string. */
export function readTextFields<Request extends object, Name extends keyof Request & string>(
  request: Request,
  ...names: readonly Name[]
): Record<Name, string> {
  return Object.fromEntries(names.map((name) => [name, toText(request[name])])) as Record<Name, string>;
}

export function toTextList(value: unknown): string[] {
  return Array.isArray(value) ? value.map(toText) : [];
}

export function toTrimmedText(value: unknown): string {
  return toText(value).trim();
}

/** Returns the result of `work`, or `fallback` if `work` throws. */
export function attempt<Answer>(work: () => Answer, fallback: Answer): Answer {
  try {
    return work();
  } catch {
    return fallback;
  }
}

/**
 * Creates a function that queries the store for the signed-in user. That function returns `fallback` if the store is
 * missing or nobody is signed in.
 */
export function createOwnerQuery<Store>(store: Store | null, currentOwnerScope: () => string) {
  return <Answer, Otherwise>(
    query: (store: Store, ownerScope: string) => Answer,
    fallback: Otherwise,
  ): Answer | Otherwise => {
    const ownerScope = currentOwnerScope();
    return store && ownerScope ? query(store, ownerScope) : fallback;
  };
}
