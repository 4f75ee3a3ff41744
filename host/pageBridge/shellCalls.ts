// Creates the page's methods for requests to the desktop shell and for its events, with the right types.
import { SHELL_CHANNELS, SHELL_PUSH_CHANNELS } from '#shared/shellChannels.ts';
import type {
  ShellAnswer,
  ShellInput,
  ShellMethod,
  ShellPush,
  ShellPushPayload,
} from '#shared/shellRequests.ts';
import { createMethod, createMethodWithInput, createPushHook, type PageTransport } from './transport.ts';

/**
 * Maps each method to its own name if its input is undefined, and to `never` otherwise. Indexing
 * with all methods then leaves a union of the names. An input of `string | undefined` doesn't
 * extend `undefined`, so such a method needs `methodWithInputFor`.
 */
type MethodWithoutInput = {
  [Method in ShellMethod]: ShellInput<Method> extends undefined ? Method : never;
}[ShellMethod];

export function createShellCalls(transport: PageTransport) {
  return {
    // The transport returns `unknown`, so this cast alone gives the answer its type. Nothing
    // checks it at run time.
    methodFor: <Method extends MethodWithoutInput>(method: Method) =>
      createMethod(transport, SHELL_CHANNELS[method]) as () => Promise<ShellAnswer<Method>>,
    methodWithInputFor: <Method extends Exclude<ShellMethod, MethodWithoutInput>>(method: Method) =>
      createMethodWithInput(transport, SHELL_CHANNELS[method]) as (
        input: ShellInput<Method>,
      ) => Promise<ShellAnswer<Method>>,
    pushHookFor: <Push extends ShellPush>(push: Push) =>
      createPushHook<ShellPushPayload<Push>>(transport, SHELL_PUSH_CHANNELS[push]),
  };
}
