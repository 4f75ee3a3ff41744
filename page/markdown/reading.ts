// Divides Markdown into blocks. If the text only gets longer, only its last blocks are read again.
import { Lexer, type MarkedToken, type Token, type Tokens } from 'marked';
import { TextTokenizer, textReading } from './parserSettings.ts';

export interface ParsedText {
  readonly text: string;
  readonly blocks: readonly MarkedToken[];
}

export const NOTHING_READ: ParsedText = { text: '', blocks: [] };

/**
 * How many tokens at the end are read again when the text gets longer. An unfinished last line may become part of the
 * block before it. Both blocks may be followed by a token for empty lines.
 */
const UNFINISHED_TOKEN_COUNT = 4;
/**
 * How many levels deep text can be nested, for example in lists. A quote counts as two levels. Deeper text isn't
 * parsed: a thousand levels would crash the page.
 */
const MAX_DEPTH = 20;
/**
 * For each mark in a paragraph, the parser may search the whole paragraph. If the number of marks times the length of
 * the paragraph is larger than this, the paragraph isn't parsed.
 */
const MAX_MARK_SEARCH = 1_000_000;
const MARKS = /[*_~`)\]@]/g;

export function readMarkdown(text: string, earlier: ParsedText = NOTHING_READ): ParsedText {
  const source = text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;
  if (source === earlier.text) return earlier;
  const isLonger = source.startsWith(earlier.text);
  const unfinished = isLonger ? earlier.blocks.slice(-UNFINISHED_TOKEN_COUNT) : [];
  const finished = isLonger ? earlier.blocks.slice(0, -UNFINISHED_TOKEN_COUNT) : [];
  const openLength = unfinished.reduce((length, { raw }) => length + raw.length, 0);
  const start = isLonger ? earlier.text.length - openLength : 0;
  return { text: source, blocks: [...finished, ...blocksOf(source.slice(start))] };
}

function blocksOf(source: string): readonly MarkedToken[] {
  try {
    return new BoundedLexer().lex(source) as MarkedToken[];
  } catch {
    return [plainToken(source)];
  }
}

const plainToken = (text: string): Tokens.Text => ({ type: 'text', raw: text, text });

/** A parser with limits: text that is nested too deeply, or that would take too long, stays as it was written. */
class BoundedLexer extends Lexer {
  #depth = 0;

  constructor() {
    super({ ...textReading(), tokenizer: new AnswerTokenizer() });
  }

  override blockTokens<List extends Token[]>(
    source: string,
    tokens = [] as Token[] as List,
    isClipped = false,
  ) {
    return this.readDeeper(
      () => super.blockTokens(source, tokens, isClipped) as List,
      () => addPlain(source, tokens),
    );
  }

  override inlineTokens(source: string, tokens: Token[] = []) {
    const marks = source.match(MARKS)?.length ?? 0;
    if (marks * source.length > MAX_MARK_SEARCH) return addPlain(source, tokens);
    return this.readDeeper(
      () => super.inlineTokens(source, tokens),
      () => addPlain(source, tokens),
    );
  }

  readDeeper<Result>(read: () => Result, fallBack: () => Result): Result {
    if (this.#depth === MAX_DEPTH) return fallBack();
    this.#depth += 1;
    try {
      return read();
    } finally {
      this.#depth -= 1;
    }
  }
}

class AnswerTokenizer extends TextTokenizer {
  /**
   * If a line without marks continues nested quotes, this method calls itself for each inner quote, without a call of
   * `blockTokens` in between. So this method must count as a level, too.
   */
  override blockquote(source: string) {
    return (this.lexer as Lexer as BoundedLexer).readDeeper<Tokens.Blockquote | undefined>(
      () => super.blockquote(source),
      () => ({ type: 'blockquote', raw: source, text: source, tokens: [plainToken(source)] }),
    );
  }
}

function addPlain<List extends Token[]>(text: string, tokens: List): List {
  tokens.push(plainToken(text));
  return tokens;
}
