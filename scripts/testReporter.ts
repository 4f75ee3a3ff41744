// What `npm test` prints: failures with what their file wrote, and Node's summary at the end. Thousands of lines about
// what passed would hide both.
import path from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

export default async function* report(events: AsyncIterable<TestEvent>): AsyncGenerator<string> {
  const outputByFile = new Map<string | undefined, string>();
  for await (const { type, data } of events) {
    if (type === 'test:stdout' || type === 'test:stderr') {
      outputByFile.set(data.file, (outputByFile.get(data.file) ?? '') + data.message);
    } else if (type === 'test:fail') {
      const failure: Error & { failureType?: string } = data.details.error;
      // A parent fails with its children, and they have told why.
      if (failure.failureType !== 'subtestsFailed') {
        const reason = inspect(failure.cause ?? failure, { colors: process.stdout.isTTY });
        const location = `${path.relative(process.cwd(), data.file ?? '')}:${data.line}`;
        yield `✖ ${location} ${data.name}\n  ${reason.replaceAll('\n', '\n  ')}\n\n`;
      }
      const output = outputByFile.get(data.file);
      if (data.nesting === 0 && output) yield `Its file wrote:\n${output}\n`;
      if (data.nesting === 0) outputByFile.delete(data.file);
    } else if (type === 'test:diagnostic' && data.nesting === 0) {
      yield `ℹ ${data.message}\n`;
    }
  }
}
