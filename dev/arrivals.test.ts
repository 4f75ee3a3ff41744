// Something arrives while the user is in the middle of something else, and takes nothing out of his hands. Needs
// `npm run build` first.
import { after, before, describe } from 'node:test';
import { ClickedPage } from './clickedPage.ts';

describe('what arrives', () => {
  let lawyer: ClickedPage;
  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    await lawyer.openFolder('远山案', { '采购合同.txt': '货到付款', '证言.txt': '货已收到' });
  });
  after(() => lawyer.close());

  // SLICE A: the text that is being read

  // SLICE B: cards and the question box

  // SLICE C: late questions of the application
});
