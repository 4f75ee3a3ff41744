// Draws Markdown with components of this page. The text may come from anybody, so it can't run or load anything: HTML
// and pictures are shown as plain text, and links lead only to websites.
import type { MarkedToken, Token, Tokens } from 'marked';
import { type ComponentChildren, h } from 'preact';
import { useMemo, useRef } from 'preact/hooks';
import { decodeCharacters } from './characters.ts';
import { numbersIn } from './parserSettings.ts';
import { NOTHING_READ, readMarkdown } from './reading.ts';

/** Draws a plain piece of the text. It may turn parts of it into links, for example to sources. */
export type DrawWords = (words: string) => ComponentChildren;

interface MarkdownProps {
  readonly text: string;
  readonly drawWords?: DrawWords;
}

const drawPlain: DrawWords = (words) => words;
const BLOCKS_PER_GROUP = 40;
/** The page and the question have headings of level 1 and 2, so the headings of an answer begin at level 3. */
const OUTER_HEADING_LEVELS = 2;

export function Markdown({ text, drawWords = drawPlain }: MarkdownProps) {
  const read = useRef(NOTHING_READ);
  read.current = readMarkdown(text, read.current);
  const { blocks } = read.current;
  return Array.from({ length: Math.ceil(blocks.length / BLOCKS_PER_GROUP) }, (_, index) => {
    const start = index * BLOCKS_PER_GROUP;
    return (
      <BlockGroup key={index} blocks={blocks.slice(start, start + BLOCKS_PER_GROUP)} drawWords={drawWords} />
    );
  });
}

interface BlockGroupProps {
  readonly blocks: readonly MarkedToken[];
  readonly drawWords: DrawWords;
}

/** Draws a part of a long text. Parts that haven't changed aren't drawn again. */
function BlockGroup({ blocks, drawWords }: BlockGroupProps) {
  const draw = () => (
    <div>
      {blocks.map((token, index) => (
        <Block key={index} token={token} drawWords={drawWords} />
      ))}
    </div>
  );
  return useMemo(draw, [drawWords, ...blocks]);
}

/** Draws a block again only if it has changed. */
function Block({ token, drawWords }: { readonly token: MarkedToken; readonly drawWords: DrawWords }) {
  return useMemo(() => drawToken(token, drawWords), [token, drawWords]);
}

function drawToken(given: Token, drawWords: DrawWords): ComponentChildren {
  const token = given as MarkedToken;
  const drawChildren = (tokens: readonly Token[]) => tokens.map((inner) => drawToken(inner, drawWords));
  switch (token.type) {
    case 'space':
      return null;
    case 'heading':
      return h(`h${Math.min(token.depth + OUTER_HEADING_LEVELS, 6)}`, null, drawChildren(token.tokens));
    case 'paragraph':
      return <p>{drawChildren(token.tokens)}</p>;
    case 'blockquote':
      return <blockquote>{drawChildren(token.tokens)}</blockquote>;
    case 'list':
      return <List list={token} drawChildren={drawChildren} />;
    case 'table':
      return <Table table={token} drawChildren={drawChildren} />;
    case 'code':
      return <pre>{drawWords(token.text)}</pre>;
    case 'hr':
      return <hr />;
    case 'br':
      return <br />;
    case 'strong':
      return <strong>{drawChildren(token.tokens)}</strong>;
    case 'em':
      return <em>{drawChildren(token.tokens)}</em>;
    case 'del':
      return <del>{drawChildren(token.tokens)}</del>;
    case 'codespan':
      return <code>{token.text}</code>;
    case 'checkbox':
      return <input type="checkbox" checked={token.checked} disabled />;
    case 'link':
      return <WebLink link={token} drawWords={drawWords} />;
    case 'escape':
      return token.text;
    case 'text':
      return token.tokens ? drawChildren(token.tokens) : drawWords(decodeCharacters(token.text));
    default:
      return drawWords(token.raw);
  }
}

type DrawTokens = (tokens: readonly Token[]) => ComponentChildren;

function List({ list, drawChildren }: { readonly list: Tokens.List; readonly drawChildren: DrawTokens }) {
  const numbers = list.ordered ? numbersIn(list) : [];
  const items = list.items.map(({ tokens }, index) => (
    <li key={index} value={numbers[index]}>
      {drawChildren(tokens)}
    </li>
  ));
  return list.ordered ? <ol>{items}</ol> : <ul>{items}</ul>;
}

function Table({
  table: { header, rows },
  drawChildren,
}: {
  readonly table: Tokens.Table;
  readonly drawChildren: DrawTokens;
}) {
  const drawRow = (row: readonly Tokens.TableCell[], Cell: 'th' | 'td') => (
    <tr>
      {row.map(({ tokens, align }, index) => (
        <Cell key={index} style={align ? { textAlign: align } : undefined}>
          {drawChildren(tokens)}
        </Cell>
      ))}
    </tr>
  );
  return (
    <div class="table">
      <table>
        <thead>{drawRow(header, 'th')}</thead>
        <tbody>{rows.map((row) => drawRow(row, 'td'))}</tbody>
      </table>
    </div>
  );
}

function WebLink({ link, drawWords }: { readonly link: Tokens.Link; readonly drawWords: DrawWords }) {
  const { protocol, href } = URL.parse(decodeCharacters(link.href)) ?? {};
  if (protocol !== 'http:' && protocol !== 'https:') return drawWords(link.raw);
  // Show the real address as a tooltip: the text of the link may contain another one.
  return (
    <a href={href} title={href} target="_blank" rel="noreferrer">
      {link.tokens.map((inner) => drawToken(inner, drawPlain))}
    </a>
  );
}
