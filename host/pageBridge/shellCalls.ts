// The page's methods for the shell's channels, each with the types of what it sends and hears.
import { SHELL_CHANNELS, SHELL_PUSH_CHANNELS } from '../../src/services/dsh/shellChannels.ts';
import type {
  ShellAnswer,
  ShellInput,
  ShellMethod,
  ShellNews,
  ShellPush,
} from '../../src/services/dsh/shellRequests.ts';
import { asks, listens, type PageTransport, sends } from './transport.ts';

type MethodWithoutInput = {
  [Method in ShellMethod]: ShellInput<Method> extends undefined ? Method : never;
}[ShellMethod];

export function createShellCalls(transport: PageTransport) {
  return {
    asks: <Method extends MethodWithoutInput>(method: Method) =>
      asks(transport, SHELL_CHANNELS[method]) as () => Promise<ShellAnswer<Method>>,
    sends: <Method extends Exclude<ShellMethod, MethodWithoutInput>>(method: Method) =>
      sends(transport, SHELL_CHANNELS[method]) as (input: ShellInput<Method>) => Promise<ShellAnswer<Method>>,
    hears: <Push extends ShellPush>(push: Push) =>
      listens<ShellNews<Push>>(transport, SHELL_PUSH_CHANNELS[push]),
  };
}
