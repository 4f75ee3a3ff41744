// Measures the longest time for which the page freezes while an answer of 200,000 characters streams in.
import type { TaskRow } from '../dev/backend/model/taskRow.ts';
import { ROWS } from '../dev/backend/model/taskRows.ts';
import { ClickedPage } from '../e2e/clickedPage.ts';
import { report } from './compare.ts';

const ANSWER_LENGTH = 200_000;
const PIECE_LENGTH = 40;
const MAX_FRAME_MS = 100;
const LAST_WORDS = '以上供参考。';
const SECTION = `## 损失赔偿

当事人一方不履行合同义务或者履行合同义务不符合约定，造成对方损失的，**损失赔偿额**应当相当于因违约所造成的损失。

- 先算损失
- 再比较

| 事项 | 依据 |
|---|---|
| 违约金 | 约定 |

`;

const text = SECTION.repeat(Math.ceil(ANSWER_LENGTH / SECTION.length));
const pieces = Array.from({ length: Math.ceil(text.length / PIECE_LENGTH) }, (_, index) =>
  text.slice(index * PIECE_LENGTH, (index + 1) * PIECE_LENGTH),
);
(ROWS as TaskRow[]).unshift({ words: /长文/, next: () => [], answer: () => [...pieces, LAST_WORDS] });

const lawyer = await ClickedPage.open('林律师');
try {
  await lawyer.ask('写一篇长文');
  // This script runs inside the page. It looks for the end of the answer only in the last element, because searching
  // the whole text would itself block the page.
  const longestFrame = await lawyer.page.evaluate<number>(`new Promise((resolve) => {
    let [last, longest] = [performance.now(), 0];
    requestAnimationFrame(function next(now) {
      longest = Math.max(longest, now - last);
      last = now;
      const end = document.querySelector('.answer > :last-child > :last-child');
      if (end?.textContent.includes('${LAST_WORDS}')) resolve(longest);
      else requestAnimationFrame(next);
    });
  })`);
  const work = `longest picture of the page while an answer of ${ANSWER_LENGTH.toLocaleString('en')} letters streams in`;
  const reference = `the ${MAX_FRAME_MS} ms that nobody notices`;
  report({ work, reference, limit: 1 }, longestFrame, MAX_FRAME_MS);
} finally {
  await lawyer.close();
}
