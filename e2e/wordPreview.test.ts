// Tests the preview of Word files in the page. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { FrameLocator } from 'playwright-core';
import { photoOf } from '../dev/worker/testPhoto.ts';
import { pause } from '../host/common/clock.ts';
import { docx } from '../host/common/testDocuments.ts';
import { ClickedPage } from './clickedPage.ts';

/**
 * Rewrites a contract on disk while the page shows it, and checks what happens to the text in the
 * frame. One window and one folder serve the whole suite, and `writeContract` replaces the same
 * 合同.docx again and again. The first test clicks this file open, and the next four need it to be
 * still on the screen. The fifth test leaves it with Escape, and the last one opens three other
 * files from the list. So the order of the tests matters, and the middle ones can't run alone.
 */
const clauses = Array.from({ length: 60 }, (_, index) => `${index + 1}. 双方另行约定的事项。`);

/** These paragraphs become twelve HTML tags each. In total, this is more than the page shows. */
const manyTags =
  '<w:p><w:r><w:rPr><w:b/><w:i/><w:strike/><w:u w:val="single"/><w:vertAlign w:val="superscript"/></w:rPr><w:t>1</w:t></w:r></w:p>'.repeat(
    42_000,
  );

describe('the preview of Word files', () => {
  let lawyer: ClickedPage;
  let folder: string;
  let documentFrame: FrameLocator;

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    folder = await lawyer.openFolder('远山案', {
      '合同.docx': docx(clauses),
      '加密.docx': Buffer.from('d0cf11e0a1b11ae1', 'hex'),
      '损坏.docx': docx(['合同']).subarray(0, 500),
      '流水.docx': docx([{ xml: manyTags }]),
    });
    // A frame locator looks for the frame anew at each use. So it can be made before a document is
    // open, and stays usable if the page replaces the frame.
    documentFrame = lawyer.page.frameLocator('iframe');
  });
  after(() => lawyer.close());

  const writeContract = (...file: Parameters<typeof docx>) =>
    writeFileSync(path.join(folder, '合同.docx'), docx(...file));
  // The place is measured from the top of the window, so it changes when the frame scrolls. It is
  // undefined if the element isn't visible.
  const placeOf = async (words: string) => (await documentFrame.getByText(words).boundingBox())?.y;

  test('the text stays at the same place when another program changes the file, even if the file is incomplete for a moment', async () => {
    await lawyer.button(/合同\.docx/).click();
    // The words 1. 双方 also occur in clauses 11, 21, 31, 41 and 51, so `first()` is needed.
    await documentFrame.getByText('1. 双方', { exact: false }).first().waitFor();
    // The text has the focus as soon as it is shown, so keys work without a click.
    await lawyer.page.keyboard.press('End');
    await documentFrame.getByText('60. ').click();
    const place = await placeOf('60. ');
    assert.ok(place && place < 1000);

    // Cuts the file off after 500 bytes. Waiting for the notice proves that the page has met the
    // incomplete file. Without this wait, it might see only the complete one that follows.
    writeFileSync(path.join(folder, '合同.docx'), docx(clauses).subarray(0, 500));
    await lawyer.page.getByText('下面是改动之前的文字').waitFor();
    // The new paragraph stands above clause 60 and would push it down, unless the page adjusts the
    // scrolling.
    writeContract(['丙方加入本合同。', ...clauses]);
    await documentFrame.getByText('丙方').waitFor({ state: 'attached' });
    const moved = Math.abs((await placeOf('60. '))! - place);
    assert.ok(moved < 2, `the text has moved by ${moved} pixels`);
  });

  test('a text with photos stays at the same place when the file changes', async () => {
    // The numbers end at 12, so 9号现场 is part of no other name. 1号现场 would also be found in 11号现场.
    const names = Array.from({ length: 12 }, (_, index) => `${index + 1}号现场`);
    const relationshipsUrl = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
    const photos = {
      'word/_rels/document.xml.rels': `<Relationships>${names
        .map(
          (name) =>
            `<Relationship Id="${name}" Type="${relationshipsUrl}/image" Target="media/${name}.png"/>`,
        )
        .join('')}</Relationships>`,
      ...Object.fromEntries(names.map((name) => [`word/media/${name}.png`, photoOf([name, '', '', ''])])),
    };
    const blocks = names.flatMap((name) => [
      name,
      { xml: `<w:p><w:r><w:drawing><a:blip xmlns:a="urn:a" r:embed="${name}"/></w:drawing></w:r></w:p>` },
    ]);
    writeContract(blocks, photos);
    await documentFrame.getByText('9号现场').scrollIntoViewIfNeeded();
    const place = await placeOf('9号现场');
    writeContract(['丙方加入本合同。', ...blocks], photos);
    await documentFrame.getByText('丙方').waitFor({ state: 'attached' });
    // A picture has a `naturalWidth` of 0 until it is loaded. Measuring earlier could miss a shift
    // that comes when the pictures get their height.
    const isDrawn =
      '[...document.querySelector("iframe").contentDocument.images].every((one) => one.naturalWidth)';
    await lawyer.page.waitForFunction(isDrawn);
    assert.ok(Math.abs((await placeOf('9号现场'))! - place!) < 2);
  });

  test('a Word file is attached in the version that is shown, even while a newer version is being read', async () => {
    writeContract(['第一稿']);
    await documentFrame.getByText('第一稿').waitFor();
    await lawyer.answerLate({ 'local-workspace:read-file-bytes-by-id': 5000 });
    writeContract(['第二稿']);
    // During this pause, the page begins to read the new version. On a very slow machine, the page may begin later, so
    // that the test may miss a fault.
    await pause(1000);
    await lawyer.button('附到对话').click();
    await lawyer.answerLate();
    await lawyer.ask('有什么变化');
    // The notice shows that 第一稿 was attached, which no longer matches the file. With 第二稿 attached,
    // there would be no change to report.
    await lawyer.page.getByText('《合同.docx》：文件内容已发生变化').waitFor();
  });

  test('a Word file loads nothing from the web, and its links don’t work', async () => {
    const link = '<w:p><w:hyperlink r:id="out"><w:r><w:t>见官网</w:t></w:r></w:hyperlink></w:p>';
    const relationships =
      '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">' +
      '<Relationship Id="out" Type="hyperlink" Target="https://example.com/" TargetMode="External"/></Relationships>';
    writeContract([{ xml: link }], { 'word/_rels/document.xml.rels': relationships });
    await documentFrame.getByText('见官网').click();
    // This sandbox permits no scripts, popups or navigation of the window. Its one exception lets
    // the page reach into the frame's document, which the tests do too.
    assert.equal(await lawyer.page.locator('iframe').getAttribute('sandbox'), 'allow-same-origin');
    // Add a picture, as if it came from the Word file. The page must refuse to load it.
    const refused = lawyer.page.waitForEvent('requestfailed');
    await lawyer.page.evaluate(
      `document.querySelector('iframe').contentDocument.body.innerHTML += '<img src="/icon.png">'`,
    );
    assert.equal((await refused).failure()?.errorText, 'csp');
    assert.equal(await documentFrame.locator('a[href]').count(), 0);
  });

  test('the preview accepts dropped files and keys like the rest of the window', async () => {
    // `dispatchEvent` returns false if a handler has called `preventDefault`, so the negation
    // gives true for a drop that the page has taken.
    const isTaken = await lawyer.page.evaluate(`(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['证言'], '证言.txt'));
      const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
      return !document.querySelector('iframe').contentDocument.body.dispatchEvent(drop);
    })()`);
    assert.ok(isTaken, 'the browser would open the file');
    // This click puts the focus into the frame, so Escape goes to the frame's document and not to
    // the page around it.
    await documentFrame.locator('p').first().click();
    await lawyer.page.keyboard.press('Escape');
    await lawyer.button(/证言\.txt/).waitFor();
  });

  test('if a Word file can’t be shown, the page says why and offers to open it in its default program', async () => {
    for (const [name, reason] of [
      ['加密', '设了密码'],
      ['损坏', '已损坏'],
      ['流水', '太长'],
    ] as const) {
      await lawyer.button(new RegExp(name)).click();
      await lawyer.page.getByText(reason).waitFor();
      await lawyer.button('用默认程序打开').first().waitFor();
      await lawyer.button('返回').click();
    }
  });
});
