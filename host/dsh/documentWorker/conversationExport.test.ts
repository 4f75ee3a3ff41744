import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createConversationExportInvoker } from './conversationExport.ts';
import type { DocumentWorkerManager } from './manager.ts';
import { DocumentWorkerError } from './workerProcess.ts';

const PDF = { filename: '对话.pdf', media_type: 'application/pdf', content_b64: 'JVBERg==', size: 4 };

test('a conversation comes back as a file, or with the reason why not', async () => {
  let answer: object = PDF;
  const manager = {
    ensure: async () => async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  const exportConversation = createConversationExportInvoker({
    getWorker: () => manager as unknown as DocumentWorkerManager,
  });
  const outcome = () =>
    exportConversation({ title: '对话', format: 'pdf', messages: [] }).then(
      ({ filename }) => filename,
      ({ kind }) => kind,
    );
  const outcomes: readonly (readonly [answer: object, outcome: string])[] = [
    [PDF, '对话.pdf'],
    [{ ...PDF, filename: '..' }, 'render-failed'],
    [{ ...PDF, filename: 'a/b.pdf' }, 'render-failed'],
    [{ ...PDF, media_type: 'application/PDF' }, 'render-failed'],
    [{ ...PDF, content_b64: '' }, 'render-failed'],
    [{ ...PDF, size: undefined }, 'render-failed'],
    [new DocumentWorkerError('invalid-params'), 'invalid-request'],
    [new DocumentWorkerError('DOCUMENT_TOOL_WORKER_EXITED'), 'unavailable'],
    [new DocumentWorkerError('worker-error'), 'render-failed'],
  ];
  for (const [given, expected] of outcomes) {
    answer = given;
    assert.equal(await outcome(), expected);
  }
});
