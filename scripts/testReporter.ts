// Prints the results of `npm test`: each failure with the output of its test file, and Node's summary. Passed tests
// aren't listed, because over a thousand lines would hide the failures.
import path from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

export default async function* report(events: AsyncIterable<TestEvent>): AsyncGenerator<string> {
  const outputByFile = new Map<string | undefined, string>();
  for await (const { type, data } of events) {
    if (type === 'test:stdout' || type === 'test:stderr') {
      // This path is relative. The path of a failure is absolute.
      const file = data.file && path.resolve(data.file);
      outputByFile.set(file, (outputByFile.get(file) ?? '') + data.message);
    } else if (type === 'test:fail') {
      const failure: Error & { failureType?: string } = data.details.error;
      // A group of tests fails if one of its tests fails. The reason was already printed for that test.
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
