// The user doesn't wait: he presses again, holds a key down, or has gone elsewhere before a slow answer comes. Needs
// `npm run build` first.
import { after, before, describe } from 'node:test';
import { ClickedPage } from './clickedPage.ts';

describe('who is impatient', () => {
  let lawyer: ClickedPage;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    await lawyer.openFolder('远山案', { '采购合同.txt': '货到付款', '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  // SLICE C: the same button and the same key

  // SLICE D: who has gone elsewhere

  // SLICE B: files for the question
});
