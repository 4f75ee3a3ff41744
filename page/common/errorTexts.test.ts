/*
 * Feeds `wordsForTurnFailure` a table of failure codes and messages, and compares each result with
 * the exact text the user should read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { wordsForTurnFailure } from './errorTexts.ts';

test('the user sees the reason of a failed answer in plain words, not a technical message', () => {
  const noPoints = '积分余额不足，请补充积分后重试';
  const unknown = '服务暂时不可用，请稍后重试';
  // A known code is found even inside this JSON. The Chinese message beside it isn't shown,
  // because the text contains `{"`: so BUSY gives the general text.
  const refusal = (code: string, message: string) =>
    `provider answered 422: ${JSON.stringify({ error: { code, message } })}`;
  const cases = [
    ['MODEL_POINT_BALANCE_INSUFFICIENT', 'insufficient balance', noPoints],
    ['MODEL_UPSTREAM_ERROR', refusal('POINT_BALANCE_INSUFFICIENT', '积分余额不足'), noPoints],
    ['MODEL_UPSTREAM_ERROR', refusal('BUSY', '模型繁忙'), unknown],
    ['MODEL_UPSTREAM_ERROR', 'socket hang up', unknown],
    ['DSH_GATEWAY_UNAVAILABLE', '网络异常，请检查网络后重试', '网络异常，请检查网络后重试'],
  ] as const;
  for (const [failureCode, failureMessage, words] of cases)
    assert.equal(wordsForTurnFailure({ failureCode, failureMessage }), words);
});
