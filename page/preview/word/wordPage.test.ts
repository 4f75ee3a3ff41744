// Tests the conversion of a Word file to a web page. The page must contain the text that Word shows, and no hidden
// text.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as word from 'docx';
import { photoOf } from '../../../dev/worker/testPhoto.ts';
import { docx, type Parts, zip } from '../../../host/common/testDocuments.ts';
import { createWordPage } from './wordPage.ts';

/**
 * The picture callback returns the byte count in place of a URL, so an expected `src` shows which
 * picture data arrived. Copying the Buffer gives the bytes an ArrayBuffer of their own.
 */
const pageOf = (file: Buffer) => createWordPage(new Uint8Array(file), (picture) => `${picture.length} bytes`);
const htmlOf = async (xml: string, parts: Parts = {}) => (await pageOf(docx([{ xml }], parts))).html;
/**
 * Inserts `text` and `looks` unescaped, so `text` must not contain `<` or `&`. `looks` is the XML
 * of run properties.
 */
const run = (text: string, looks = '') =>
  `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
const paragraph = (content: string) => `<w:p>${content}</w:p>`;
/**
 * Ids and link targets of notes come from the converter, so they are removed before the
 * comparison. `src` stays.
 */
const withoutAddresses = (html: string) => html.replace(/ (?:id|href)="[^"]*"/g, '');
const WORD_NAMESPACE = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
/**
 * The style name contains an apostrophe, which is valid between double quotes, so the tests with
 * this style also cover reading such attributes.
 */
const characterStyle = (id: string, looks: string) =>
  `<w:styles xmlns:w="${WORD_NAMESPACE}"><w:style w:type="character" w:styleId="${id}"><w:name w:val="Client's ${id}"/>` +
  `<w:rPr>${looks}</w:rPr></w:style></w:styles>`;
const OFFICE_NAMESPACE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * `kind` is appended to the namespace to form the type. A kind with a slash, such as
 * `other/officeDocument`, therefore has the usual ending but is a different type.
 */
const relationships = (rows: Readonly<Record<string, readonly [kind: string, target: string]>>) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${Object.entries(rows)
    .map(
      ([id, [kind, target]]) =>
        `<Relationship Id="${id}" Type="${OFFICE_NAMESPACE}/${kind}" Target="${target}"/>`,
    )
    .join('')}</Relationships>`;

test('a contract is shown with its clause numbers, accepted changes and notes, but without hidden text', async () => {
  const text = (words: string, looks = {}) => new word.TextRun({ text: words, ...looks });
  const clause = (level: number, ...children: word.ParagraphChild[]) =>
    new word.Paragraph({ numbering: { reference: 'clauses', level }, children });
  const changeInfo = { id: 1, author: '张律师', date: '2026-01-02T00:00:00Z' };
  const file = await word.Packer.toBuffer(
    new word.Document({
      numbering: {
        config: [
          {
            reference: 'clauses',
            levels: [
              { level: 0, format: 'chineseCounting', text: '第%1条' },
              { level: 1, format: 'decimal', text: '%1.%2', isLegalNumberingStyle: true },
            ],
          },
        ],
      },
      footnotes: {
        1: {
          children: [new word.Paragraph({ children: [text('以通知为准'), text('底价', { vanish: true })] })],
        },
      },
      sections: [
        {
          children: [
            clause(0, text('标的')),
            clause(0, text('价款')),
            clause(
              1,
              text('总价'),
              text('九十', { vanish: true }),
              text('一百万元', { doubleStrike: true }),
              new word.DeletedTextRun({ ...changeInfo, text: '三十日' }),
              new word.InsertedTextRun({ ...changeInfo, text: '十五日' }),
              new word.FootnoteReferenceRun(1),
            ),
            new word.Paragraph({ children: [text('签字：'), text('\t  ', { underline: {} })] }),
          ],
        },
      ],
    }),
  );
  const { html, hasTrackedChanges } = await pageOf(file);
  // The third clause follows two clauses of level 0, so its number starts with 2, and legal
  // numbering writes 2.1 instead of 二.1. The tab becomes 12 spaces, which with the two typed
  // spaces makes 14. The deleted 三十日 is missing and the inserted 十五日 stays, as if the changes were
  // accepted.
  assert.equal(
    withoutAddresses(html),
    '<p>第一条 标的</p><p>第二条 价款</p><p>2.1 总价<s>一百万元</s>十五日<sup><a>[1]</a></sup></p>' +
      `<p>签字：<u>${' '.repeat(14)}</u></p><ol><li><p>以通知为准</p></li></ol>`,
  );
  assert.equal(hasTrackedChanges, true);
});

test('the parts of a Word file are found through its relationships, whatever they are called', async () => {
  const namespaces = `xmlns:w="${WORD_NAMESPACE}" xmlns:r="${OFFICE_NAMESPACE}" xmlns:a="urn:a" xmlns:wp="urn:wp"`;
  // This run is hidden through a style alone, so it disappears only if the styles part is found
  // under its unusual name.
  const hiddenRun = run('底价', '<w:rStyle w:val="H"/>');
  // The width is 1270000 / 12700 = 100 points, which the expected HTML repeats.
  const pictureAndNote =
    '<w:r><w:drawing><wp:extent cx="1270000" cy="1"/><a:blip r:embed="p"/></w:drawing><w:footnoteReference w:id="2"/></w:r>';
  // The relationship says `/Contract/Document2.xml`, but the archive entry is in lower case: both
  // resolve to the same lower-case path. The picture's target is percent-encoded and its entry
  // name isn't, and resolving both as URLs makes them equal too.
  const parts = {
    '_rels/.rels': relationships({
      x: ['other/officeDocument', 'decoy.xml'],
      r: ['officeDocument', '/Contract/Document2.xml'],
    }),
    'decoy.xml': `<w:document ${namespaces}><w:body>${paragraph(run('另一份合同'))}</w:body></w:document>`,
    'contract/document2.xml': `<w:document ${namespaces}><w:body>${paragraph(run('价款') + hiddenRun + pictureAndNote)}</w:body></w:document>`,
    'contract/_rels/document2.xml.rels': relationships({
      s: ['styles', '../looks/styles7.xml'],
      n: ['footnotes', 'notes.xml'],
      p: ['image', '../media/%E7%AB%A0.png'],
    }),
    'looks/styles7.xml': characterStyle('H', '<w:vanish/>'),
    'contract/notes.xml': `<w:footnotes ${namespaces}><w:footnote w:id="2">${paragraph(run('注') + hiddenRun)}</w:footnote></w:footnotes>`,
    'media/章.png': photoOf(['章']),
  };
  const { html } = await pageOf(zip(Object.entries(parts).map(([name, content]) => ({ name, content }))));
  assert.match(
    withoutAddresses(html),
    /^<p>价款<img src="\d{4} bytes" alt="图片" style="width: 100pt"><sup><a>\[1\]<\/a><\/sup><\/p><ol><li><p>注<\/p><\/li><\/ol>$/,
  );
});

test('a picture in a format that browsers can’t show is replaced by a notice', async () => {
  const object = (id: string, looks = '') =>
    `<w:r><w:rPr>${looks}</w:rPr><w:object xmlns:v="urn:schemas-microsoft-com:vml"><v:shape><v:imagedata r:id="${id}"/></v:shape></w:object></w:r>`;
  // Placeholders are numbered before hidden text is removed. The hidden picture takes index 1, so
  // the last one must still be found at index 2.
  const html = await htmlOf(paragraph(object('e') + object('p', '<w:vanish/>') + object('p')), {
    'word/_rels/document.xml.rels': relationships({
      e: ['image', 'media/a.emf'],
      p: ['image', 'media/a.png'],
    }),
    'word/media/a.emf': 'emf',
    'word/media/a.png': 'png',
  });
  // The file extension decides whether a picture is shown, so three bytes of text pass as a PNG.
  // Pictures in the old format get no width.
  assert.match(html, /^<p>［这张图片在这里显示不了］<img src="3 bytes"[^>]+><\/p>$/);
});

test('checkboxes from symbol fonts become characters that every computer can show', async () => {
  const symbolRun = (code: string) => `<w:r><w:sym w:font="Wingdings" w:char="${code}"/></w:r>`;
  const symbolFontRun = run('R是£否', '<w:rFonts w:ascii="Wingdings 2" w:hAnsi="Wingdings 2"/>');
  const html = await htmlOf(
    paragraph(symbolRun('F0FE') + symbolRun('F0FD') + symbolRun('00A8') + symbolFontRun),
  );
  // The three symbol runs give ☑☒□. In the last run, R and £ become ☑ and □, while the Chinese
  // characters in the same font stay.
  assert.equal(html, '<p>☑☒□☑是□否</p>');
});

test('text that is struck through by a style is shown struck through', async () => {
  const html = await htmlOf(paragraph(run('三十日', '<w:rStyle w:val="D"/>') + run('十日')), {
    'word/styles.xml': characterStyle('D', '<w:strike/>'),
  });
  assert.equal(html, '<p><s>三十日</s>十日</p>');
});

test('hidden and struck-through text is recognised with any XML prefix', async () => {
  const content = run('三十日', '<w:strike/>') + run('底价', '<w:vanish/>') + run('十日');
  const document = `<w:document xmlns:w="${WORD_NAMESPACE}"><w:body>${paragraph(content)}</w:body></w:document>`;
  // Replaces the prefix in tags, attributes and its declaration. The namespace address stays,
  // because no `w` in it is followed by a colon or an equals sign.
  const html = await htmlOf('', { 'word/document.xml': document.replace(/\bw(?=[:=])/g, 'ns0') });
  assert.equal(html, '<p><s>三十日</s>十日</p>');
});

test('a document of 42,000 formatted paragraphs is converted completely', async () => {
  const looks = '<w:b/><w:i/><w:strike/><w:u w:val="single"/><w:vertAlign w:val="superscript"/>';
  // This is about 6 million characters of XML, well below the limit of 32 MB, so the size check
  // doesn't interfere.
  const html = await htmlOf(paragraph(run('1', looks)).repeat(42_000));
  assert.equal(html.split('</p>').length - 1, 42_000);
});

test('a file that is too large is refused, even if it claims to be small, and so is a damaged file', async () => {
  // 40,000,000 spaces exceed the limit of 33,554,432 bytes but compress to very little.
  const body = `<w:document>${' '.repeat(40_000_000)}</w:document>`;
  // Without a claimed size, the size in the directory is already too large. With 1000, that check
  // passes and the count during unpacking must stop the file.
  for (const claimedSize of [undefined, 1000]) {
    const file = zip([{ name: 'word/document.xml', content: body, ...(claimedSize && { claimedSize }) }]);
    assert.ok(file.length < 100_000);
    await assert.rejects(pageOf(file), { message: 'too large' });
  }
  // Both spellings resolve to `/word/document.xml`, but the entry names differ.
  await assert.rejects(pageOf(docx(['合同'], { 'Word/Document.xml': '' })), { message: 'ambiguous archive' });
  // The record that ends an archive is at its end, so the first 500 bytes don't contain it.
  await assert.rejects(pageOf(docx(['合同']).subarray(0, 500)), { message: 'no archive' });
});
