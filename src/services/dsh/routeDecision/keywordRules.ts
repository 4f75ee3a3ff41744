// Keyword rules written as text and turned into patterns. A rule lists what must follow one another in a
// prompt, separated by blanks:
//   合同/协议   one of these words
//   [法律]      the word or nothing
//   ≤8          at most 8 characters of anything that the table's gaps may hold
//   !性         not followed by this word
//   |           or else the rule that comes next

/** Anything on one line. */
export const GAP_IN_LINE = '.';
/** Anything within one sentence. */
export const GAP_IN_SENTENCE = '[^\\n。！？]';

export function compileKeywordRules(rules: readonly string[], gapPattern: string): readonly RegExp[] {
  return Object.freeze(rules.map((rule) => new RegExp(buildRulePattern(rule, gapPattern))));
}

function buildRulePattern(rule: string, gapPattern: string): string {
  const elementPattern = (element: string): string => {
    if (element === '|') return '|';
    if (element.startsWith('≤')) return `${gapPattern}{0,${element.slice(1)}}`;
    if (element.startsWith('!')) return `(?!${element.slice(1)})`;
    if (element.startsWith('[')) return `${anyWordOf(element.slice(1, -1))}?`;
    return anyWordOf(element);
  };
  return rule.split(' ').map(elementPattern).join('');
}

function anyWordOf(words: string): string {
  return `(?:${words.replaceAll('/', '|')})`;
}
