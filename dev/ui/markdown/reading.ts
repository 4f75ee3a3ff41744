// Reads Markdown into the tokens of its blocks. A text that grows is read anew from its last blocks only.
import { Lexer, type MarkedToken, type Token, type Tokens } from 'marked';
import { TextTokenizer, textReading } from '../../markdownMarks.ts';

export interface ReadText {
  readonly text: string;
  readonly blocks: readonly MarkedToken[];
}

export const NOTHING_READ: ReadText = { text: '', blocks: [] };

/**
 * A line that is half written may become part of the block before it. Each of the two may have a token of blank lines
 * after it.
 */
const UNFINISHED_TOKENS = 4;
/** Deeper than anybody reads; a thousand levels would take the page down. */
const MAX_DEPTH = 20;
/** For each mark the reader may look through the whole text. */
const MAX_MARK_SEARCH = 1_000_000;
const MARKS = /[*_~`)\]@]/g;

export function readMarkdown(text: string, earlier: ReadText = NOTHING_READ): ReadText {
  const source = text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;
  if (source === earlier.text) return earlier;
  const isLonger = source.startsWith(earlier.text);
  const unfinished = isLonger ? earlier.blocks.slice(-UNFINISHED_TOKENS) : [];
  const finished = isLonger ? earlier.blocks.slice(0, -UNFINISHED_TOKENS) : [];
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

/** What would take it too deep or too long stays as it was written. */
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
  /** Reads a quote again for each line that goes on without its mark, which takes it deeper by itself. */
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
