// The form of the page's request channels: one record comes in, one value goes back, and a thrown error fails the
// request with its message.
import type { WebContents } from 'electron';
import { toText } from '../../../src/services/dsh/text.ts';
import type { WorkspaceMethod } from '../../../src/services/dsh/workspaceChannels.ts';
import type { PageRequest, WorkspaceAnswer } from '../../../src/services/dsh/workspaceRequests.ts';
import { isMatch, WORKSPACE_ID_PATTERN } from '../store/input.ts';

/** What answers which method of the page. No field of the request is checked yet. */
export type Channels = {
  readonly [Method in WorkspaceMethod]?: (
    request: PageRequest<Method>,
    page: WebContents,
  ) => HandlerResult<WorkspaceAnswer<Method>> | Promise<HandlerResult<WorkspaceAnswer<Method>>>;
};

/** A method without a result answers null. */
type HandlerResult<Answer> = null extends Answer ? Answer | undefined : Answer;

export function assertWorkspaceId(value: unknown): string {
  const id = toText(value).trim();
  if (!isMatch(id, WORKSPACE_ID_PATTERN)) throw new Error('WORKSPACE_ID_INVALID');
  return id;
}

/** These fields of the request as texts; an absent one is empty. */
export function readTextFields<Request extends object, Name extends keyof Request & string>(
  request: Request,
  ...names: readonly Name[]
): Record<Name, string> {
  return Object.fromEntries(names.map((name) => [name, toText(request[name])])) as Record<Name, string>;
}

/** The page's list as texts; anything else is an empty list. */
export function toTextList(value: unknown): string[] {
  return Array.isArray(value) ? value.map(toText) : [];
}

export function toTrimmedText(value: unknown): string {
  return toText(value).trim();
}

/** What the work gives or, when it fails for whatever reason, the given answer. */
export function attempt<Answer>(work: () => Answer, fallback: Answer): Answer {
  try {
    return work();
  } catch {
    return fallback;
  }
}

/**
 * Makes the function that asks a store for the signed-in owner, and gives the other answer while the store is missing
 * or nobody is signed in.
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
