/**
 * What may stand right before a credential, a path or a file name, to be put into a character class. Chinese texts
 * have no blank there.
 */
export const BOUNDARY = `\\s"'([{<,;:|\`，。：；、（「『【《“‘—`;
