/*
 * Checks how the export of a conversation sorts its results: a sound file is returned, and
 * everything else becomes an error with a fixed `kind`. A fake manager takes the worker's place,
 * and the variables `answer` and `canStart` decide what it does on the next call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createConversationExportInvoker } from './conversationExport.ts';
import type { DocumentWorkerManager } from './manager.ts';

const PDF = { filename: '对话.pdf', media_type: 'application/pdf', content_b64: 'JVBERg==', size: 4 };

test('the export of a conversation returns the file, or fails with the right kind of error', async () => {
  let answer: object = PDF;
  let canStart = true;
  const manager = {
    async ensure() {
      if (!canStart) throw new Error('worker startup timeout');
      return async () => {
        if (answer instanceof Error) throw answer;
        return answer;
      };
    },
  };
  const exportConversation = createConversationExportInvoker({
    getWorkerManager: () => manager as unknown as DocumentWorkerManager,
  });
  // Reduces both results to one string, the file's name or the error's kind, so a single table can
  // cover them.
  const tryExport = () =>
    exportConversation({ title: '对话', format: 'pdf', messages: [] }).then(
      ({ filename }) => filename,
      ({ kind }) => kind,
    );
  const failure = (code: string) => Object.assign(new Error('no'), { code });
  // Each bad file differs from `PDF` in one field, so each check is tested alone. The media type
  // is compared by case.
  const outcomes: readonly (readonly [answer: object, outcome: string])[] = [
    [PDF, '对话.pdf'],
    [{ ...PDF, filename: '..' }, 'render-failed'],
    [{ ...PDF, filename: 'a/b.pdf' }, 'render-failed'],
    [{ ...PDF, media_type: 'application/PDF' }, 'render-failed'],
    [{ ...PDF, content_b64: '' }, 'render-failed'],
    [{ ...PDF, size: undefined }, 'render-failed'],
    [failure('invalid-params'), 'invalid-request'],
    [failure('DOCUMENT_TOOL_WORKER_EXITED'), 'unavailable'],
    [failure('DOCUMENT_TOOL_WORKER_SHUTDOWN'), 'unavailable'],
    [failure('worker-error'), 'render-failed'],
  ];
  for (const [given, expected] of outcomes) {
    answer = given;
    assert.equal(await tryExport(), expected);
  }
  // Now the start itself fails, before any request is sent.
  canStart = false;
  assert.equal(await tryExport(), 'unavailable');
});
