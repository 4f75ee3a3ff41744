// Turns keyword rules into regular expressions. The elements of a rule are separated by spaces. They must follow each
// other in a prompt in the same order:
//   合同/协议   one of these words
//   [法律]      this word or nothing
//   ≤8          a gap of at most 8 characters
//   !性         not followed by this word
//   |           separates two alternatives

/** A gap such as `≤8` may contain any characters except line breaks. */
export const GAP_IN_LINE = '.';
/** A gap such as `≤8` may contain any characters of the same sentence. */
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
