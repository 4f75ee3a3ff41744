// Markdown as the few kinds of blocks from which every format is written.
import { lexer, type Token, type Tokens } from 'marked';
import { textReading } from '../markdownMarks.ts';

export interface Run {
  readonly text: string;
  readonly bold: boolean;
}

export type Block =
  | { readonly kind: 'heading'; readonly level: number; readonly runs: readonly Run[] }
  | { readonly kind: 'paragraph'; readonly runs: readonly Run[] }
  /** `mark` is what stands before the text: a dot, or the number. */
  | { readonly kind: 'item'; readonly depth: number; readonly mark: string; readonly runs: readonly Run[] }
  | { readonly kind: 'table'; readonly rows: readonly (readonly string[])[] };

export const blocksOf = (markdown: string): Block[] =>
  lexer(markdown, textReading()).flatMap((token) => blocksOfToken(token));

/** Plain text as Markdown that says just that: stars stay stars, and an indented line is no program. */
export const markdownOf = (text: string): string =>
  text
    .replace(/[!-/:-@[-`{-~]/g, '\\$&')
    .replace(/^[ \t]+/gm, (indentation) => '\u00a0'.repeat(indentation.length));

export const plain = (runs: readonly Run[]): string => runs.map(({ text }) => text).join('');

function blocksOfToken(token: Token, depth = 0): Block[] {
  switch (token.type) {
    case 'space':
    case 'hr':
    case 'def':
      return [];
    case 'heading':
      return [{ kind: 'heading', level: token.depth, runs: runsOf(token.tokens) }];
    case 'list':
      return (token as Tokens.List).items.flatMap((item, index) =>
        itemBlocks(token as Tokens.List, item, index, depth),
      );
    case 'blockquote':
      return (token.tokens ?? []).flatMap((inner) => blocksOfToken(inner, depth));
    case 'table': {
      const { header, rows } = token as Tokens.Table;
      return [
        {
          kind: 'table',
          rows: [header, ...rows].map((cells) => cells.map((cell) => plain(runsOf(cell.tokens)))),
        },
      ];
    }
    case 'code':
      return token.text
        .split('\n')
        .map((text: string) => ({ kind: 'paragraph', runs: [{ text, bold: false }] }));
    default:
      return [{ kind: 'paragraph', runs: runsOf((token as Tokens.Generic).tokens ?? [token]) }];
  }
}

function itemBlocks(
  { ordered, start }: Tokens.List,
  item: Tokens.ListItem,
  index: number,
  depth: number,
): Block[] {
  const mark = ordered ? `${Number(start || 1) + index}.` : '•';
  const isOwnText = ({ type }: Token) => type === 'text' || type === 'paragraph';
  const runs = item.tokens.filter(isOwnText).flatMap((token) => runsOf([token]));
  const inner = item.tokens.filter((token) => !isOwnText(token));
  return [{ kind: 'item', depth, mark, runs }, ...inner.flatMap((token) => blocksOfToken(token, depth + 1))];
}

function runsOf(tokens: readonly Token[] = [], bold = false): Run[] {
  return tokens.flatMap((token) => {
    if (token.type === 'br') return [{ text: '\n', bold }];
    // Without its marks ~~30~~60日 would say 3060日.
    if (token.type === 'del') return [{ text: token.raw, bold }];
    if ('tokens' in token && token.tokens) return runsOf(token.tokens, bold || token.type === 'strong');
    return [{ text: 'text' in token ? String(token.text) : token.raw, bold }];
  });
}
