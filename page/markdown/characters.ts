const CHARACTER_REFERENCE = /&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});/gi;
const decoder = document.createElement('textarea');

/** Replaces character references such as "&nbsp;" by their characters. The browser knows more than 2,000 of them. */
export function decodeCharacters(text: string): string {
  return text.replace(CHARACTER_REFERENCE, (name) => {
    decoder.innerHTML = name;
    return decoder.value;
  });
}
