// Converts Markdown to a few kinds of blocks, from which Word, Excel and text files are created.
import { lexer, type Token, type Tokens } from 'marked';
import { decodeXmlEntities } from '../../host/dsh/resourceContext/fileText/readerProcess/officeXml.ts';
import { numbersIn, textReading } from '../../page/markdown/parserSettings.ts';

interface TextStyle {
  readonly bold?: boolean;
  readonly italics?: boolean;
}

export interface Run extends TextStyle {
  readonly text: string;
}

export type Block =
  | { readonly kind: 'heading'; readonly level: number; readonly runs: readonly Run[] }
  | { readonly kind: 'paragraph'; readonly runs: readonly Run[] }
  /** `mark` is shown before the text, such as "•" or "1.". It is empty for further paragraphs of the same item. */
  | { readonly kind: 'item'; readonly depth: number; readonly mark: string; readonly runs: readonly Run[] }
  | { readonly kind: 'table'; readonly rows: readonly (readonly string[])[] };

/**
 * Parses each text separately. If an answer ends inside a code block, the next text must not become part of this block.
 */
export const blocksOf = (texts: readonly string[]): Block[] =>
  texts.flatMap((text) => lexer(text, textReading())).flatMap((token) => blocksOfToken(token));

/**
 * Escapes plain text, so that Markdown shows it unchanged: stars stay stars, and an indented line doesn't become code.
 */
export const escapeMarkdown = (text: string): string =>
  text
    .replace(/[!-/:-@[-`{-~]/g, '\\$&')
    .replace(/^[ \t]+/gm, (indentation) => '\u00a0'.repeat(indentation.length));

export const plainTextOf = (runs: readonly Run[]): string => runs.map(({ text }) => text).join('');

function blocksOfToken(token: Token, depth = 0): Block[] {
  switch (token.type) {
    case 'space':
    case 'hr':
    case 'def':
      return [];
    case 'heading':
      return [{ kind: 'heading', level: token.depth, runs: runsOf(token.tokens) }];
    case 'list': {
      const marks = itemMarksOf(token as Tokens.List);
      return (token as Tokens.List).items.flatMap((item, index) => itemBlocks(item, marks[index], depth));
    }
    case 'blockquote':
      return (token.tokens ?? []).flatMap((inner) => blocksOfToken(inner, depth));
    case 'table': {
      const { header, rows } = token as Tokens.Table;
      return [
        {
          kind: 'table',
          rows: [header, ...rows].map((cells) => cells.map((cell) => plainTextOf(runsOf(cell.tokens)))),
        },
      ];
    }
    case 'code':
      return token.text.split('\n').map((text: string) => ({ kind: 'paragraph', runs: [{ text }] }));
    default:
      return [{ kind: 'paragraph', runs: runsOf((token as Tokens.Generic).tokens ?? [token]) }];
  }
}

/** Returns the text of a list item, followed by its further paragraphs and its nested lists. */
function itemBlocks(item: Tokens.ListItem, mark: string, depth: number): Block[] {
  const isItemText = (token?: Token) => token?.type === 'text' || token?.type === 'paragraph';
  const tokens = item.tokens.filter(({ type }) => type !== 'checkbox');
  const first = isItemText(tokens[0]) ? tokens.splice(0, 1) : [];
  const inner = tokens.flatMap((token): Block[] =>
    isItemText(token)
      ? [{ kind: 'item', depth, mark: '', runs: runsOf([token]) }]
      : blocksOfToken(token, depth + 1),
  );
  return [{ kind: 'item', depth, mark, runs: runsOf(first) }, ...inner];
}

/** Returns what is shown before each item: a bullet, a number or a check box. */
export function itemMarksOf(list: Tokens.List): readonly string[] {
  const numbers = list.ordered ? numbersIn(list) : [];
  return list.items.map(({ task, checked }, index) => {
    const box = checked ? '☑' : '☐';
    if (!list.ordered) return task ? box : '•';
    return `${numbers[index]}.${task ? ` ${box}` : ''}`;
  });
}

const SPACES_BY_NAME: Readonly<Record<string, string>> = { nbsp: '\u00a0', ensp: '\u2002', emsp: '\u2003' };

/** Decodes characters that are written as names or numbers, such as &nbsp; and &#91;. */
const decodeCharacters = (text: string): string =>
  decodeXmlEntities(text.replace(/&(nbsp|ensp|emsp);/g, (_, name: string) => SPACES_BY_NAME[name]));

function runsOf(tokens: readonly Token[] = [], style: TextStyle = {}): Run[] {
  const runs = tokens.flatMap((token) => {
    if (token.type === 'checkbox') return [];
    if (token.type === 'br') return [{ ...style, text: '\n' }];
    // Keeps the marks of struck-out text. Without them, ~~30~~60日 would become 3060日.
    if (token.type === 'del') return [{ ...style, text: token.raw }];
    if (token.type === 'strong') return runsOf(token.tokens, { ...style, bold: true });
    if (token.type === 'em') return runsOf(token.tokens, { ...style, italics: true });
    if ('tokens' in token && token.tokens) return runsOf(token.tokens, style);
    if (token.type === 'text') return [{ ...style, text: decodeCharacters(token.text) }];
    return [{ ...style, text: 'text' in token ? String(token.text) : token.raw }];
  });
  return mergeRuns(runs);
}

/**
 * Joins neighbouring runs of the same style. The parser splits escaped text at every special character, and so many
 * runs would make a Word file slow and large.
 */
function mergeRuns(runs: readonly Run[]): Run[] {
  const mergedRuns: Run[] = [];
  for (const run of runs) {
    const last = mergedRuns.at(-1);
    if (last && last.bold === run.bold && last.italics === run.italics)
      mergedRuns[mergedRuns.length - 1] = { ...last, text: last.text + run.text };
    else mergedRuns.push(run);
  }
  return mergedRuns;
}
