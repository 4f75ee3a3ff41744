/**
 * The characters that may come right before a credential, a path or a file name, for use in a character class. Chinese
 * punctuation is included because no space follows it.
 */
export const PRECEDING_CHARACTERS = `\\s"'([{<,;:|\`，。：；、（「『【《“‘—`;
