// Tests how the page parses Markdown while an answer is still being written.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NOTHING_READ, readMarkdown } from './reading.ts';

const blockTypesOf = (text: string) =>
  readMarkdown(text)
    .blocks.map(({ type }) => type)
    .filter((type) => type !== 'space');

test('a text that arrives in pieces is parsed like the whole text', () => {
  const texts = [
    '# 结论\n\n按[1]处理。\n\n- 其一\n*注意*\n\n  续\n\n1. 甲\n2. 乙\n\n| 项 | 据 |\n|---|---|\n| 一 | [2] |\n\n完',
    '案号\n#1\n\n标题\n---\n正文\n===\n\n> 引\n续\n> 文\n\n    缩进\n\n```\n围\n\n栏\n```\n后\r\n\r\n<div>\n\n尾',
    '- a\n- ---\n\n<script>\n\n**b**</script>\n# \n#c\n\n\n\n***d***\n\t- e\n~~~\n> f',
  ];
  for (const text of texts) {
    let read = NOTHING_READ;
    for (const character of text) read = readMarkdown(read.text + character, read);
    const whole = readMarkdown(text);
    // Empty lines may differ: when \r\n arrives as two characters, the \r is already stored as \n,
    // so the result is two line ends instead of one.
    const withoutSpace = ({ blocks }: typeof read) => blocks.filter(({ type }) => type !== 'space');
    assert.deepEqual(withoutSpace(read), withoutSpace(whole));
  }
});

test('when text is added, finished blocks aren’t parsed again; a different text is parsed as a whole', () => {
  const first = readMarkdown('第一段\n\n第二段\n\n第三段\n\n第四');
  const longer = readMarkdown(`${first.text}段`, first);
  // The first text gives seven tokens: four paragraphs and three spaces. Only the last four are
  // read again, so the first paragraph is still the same object. `Block` needs this to skip
  // drawing it again.
  assert.equal(longer.blocks[0], first.blocks[0]);
  assert.deepEqual(readMarkdown('别的', longer), readMarkdown('别的'));
});

test('a hostile text is parsed in less than a second, and the text after it is still read', () => {
  // The emphasis has 60,000 marks in about 140,000 characters, far above `MAX_MARK_SEARCH`, so it
  // stays plain. The spaces and the lines of HTML contain no marks, so their speed depends on the
  // patterns alone.
  const hostile = {
    quotes: '>'.repeat(50_000),
    'a quote that goes on': `${'> '.repeat(50_000)}a\nb`,
    lists: `${'1. '.repeat(50_000)}a`,
    emphasis: '*a **b '.repeat(20_000),
    brackets: `https://a.example/${')'.repeat(50_000)}`,
    spaces: `a${' '.repeat(100_000)}b`,
    'lines of HTML': '<p>甲方应当在收到发票后三十日内付清全部合同价款，逾期的支付违约金\n'.repeat(20_000),
    'lines of an item': `- ${'<td>甲方应当付款\n  乙方应当交货\n  '.repeat(16_500)}`,
  };
  for (const [name, text] of Object.entries(hostile)) {
    const before = process.cpuUsage();
    const { blocks } = readMarkdown(`${text}\n\n# 之后`);
    // This is processor time in microseconds, not elapsed time, so waiting for other programs
    // doesn't count.
    const { user } = process.cpuUsage(before);
    assert.ok(user < 1_000_000, `${name}: ${user} µs`);
    // If the parser threw an error, `blocksOf` would return a single text token for everything,
    // and the heading would be missing.
    assert.equal(blocks.at(-1)?.type, 'heading', name);
    // The page draws nested tokens recursively, so they mustn't be nested too deeply.
    assert.ok(depthOf(blocks) < 100, name);
  }
});

test('[1] isn’t a link, even if the text defines a link with this name', () => {
  assert.deepEqual(blockTypesOf('见[1]\n\n[1]: https://a.example'), ['paragraph', 'paragraph']);
  const [firstBlock] = readMarkdown('见[1]\n\n[1]: https://a.example').blocks;
  assert.ok(firstBlock?.type === 'paragraph');
  assert.deepEqual(
    firstBlock.tokens.map(({ type, raw }) => [type, raw]),
    [['text', '见[1]']],
  );
});

test('stars and tildes in calculations and ranges are plain text', () => {
  // Unlike the tests of the settings, this goes through `readMarkdown`, whose lexer uses its own
  // subclass of `TextTokenizer`.
  const [firstBlock] = readMarkdown('3~5万元，10~20万元，1,000*12*3').blocks;
  assert.ok(firstBlock?.type === 'paragraph');
  assert.ok(firstBlock.tokens.every(({ type }) => type === 'text'));
});

/**
 * Counts objects and arrays, so a nested quote adds two levels and a nested list four: list,
 * items, item and tokens. The 0 is for empty ones, where `Math.max` would otherwise return
 * -Infinity.
 */
function depthOf(value: unknown): number {
  if (typeof value !== 'object' || value === null) return 0;
  return 1 + Math.max(0, ...Object.values(value).map(depthOf));
}
