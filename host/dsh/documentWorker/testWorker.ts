// For tests: a manager whose worker is a short script instead of the real program.
import { spawn } from 'node:child_process';
import type { TestContext } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import { createDocumentWorkerManager, type DocumentWorkerManagerDeps } from './manager.ts';

/**
 * `answer` is JavaScript code that runs for each request. It can use `id`, `method` and `params`, and writes a line to
 * the host with `say`.
 */
const scriptOf = (answer: string, greeting: string) => `
  const say = (line) => process.stdout.write((typeof line === 'string' ? line : JSON.stringify(line)) + '\\n');
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line);
    ${answer}
  });
  say(${JSON.stringify(greeting)});
`;

export function startTestWorker(
  t: TestContext,
  answer: string,
  {
    greeting = '{"event":"ready"}',
    ...deps
  }: DocumentWorkerManagerDeps & { readonly greeting?: string } = {},
) {
  const started: number[] = [];
  const manager = createDocumentWorkerManager(
    { pythonBin: 'none', pythonPath: '', rootDir: temporaryFolder(t), dshRoot: null },
    {
      spawnFn(_command, _args, options) {
        const child = spawn(process.execPath, ['-e', scriptOf(answer, greeting)], options);
        started.push(child.pid as number);
        return child;
      },
      ...deps,
    },
  );
  t.after(() => manager.shutdown(0));
  return { manager, started };
}
