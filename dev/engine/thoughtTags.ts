// Separates a model's thoughts from its answer. Some servers send both as one text, which begins with the thoughts
// between tags. A tag may arrive in several pieces.
const OPENING_TAG = '<think>';
const CLOSING_TAG = '</think>';
/** Matches the closing tag, or the beginning of this tag at the end of the text, because the rest may still arrive. */
const CLOSING_TAG_OR_START = /<\/think>|<[/think]{0,6}$/;
/** Matches white space at the beginning, but not full-width spaces, because they indent Chinese paragraphs. */
const LEADING_SPACES = /^[ \t\r\n]+/;

export function createThoughtSplitter(onThought: (text: string) => void, onText: (text: string) => void) {
  let section: 'beginning' | 'thought' | 'answer' = 'beginning';
  let hasWords = false;
  /** Text that has arrived but hasn't been passed on yet. */
  let pendingText = '';

  /**
   * Passes on the first `length` characters. Removes white space at the beginning of the thoughts and of the answer,
   * because the thoughts of many models are only empty lines.
   */
  const flush = (length = pendingText.length) => {
    const text = pendingText.slice(0, length);
    const words = hasWords ? text : text.replace(LEADING_SPACES, '');
    pendingText = pendingText.slice(length);
    if (!words) return;
    hasWords = true;
    (section === 'thought' ? onThought : onText)(words);
  };

  return {
    push(piece: string): void {
      pendingText += piece;
      if (section === 'beginning') {
        pendingText = pendingText.replace(LEADING_SPACES, '');
        if (OPENING_TAG.startsWith(pendingText)) return;
        section = pendingText.startsWith(OPENING_TAG) ? 'thought' : 'answer';
        if (section === 'thought') pendingText = pendingText.slice(OPENING_TAG.length);
      }
      if (section === 'thought') {
        const end = pendingText.search(CLOSING_TAG_OR_START);
        flush(end === -1 ? undefined : end);
        if (!pendingText.startsWith(CLOSING_TAG)) return;
        pendingText = pendingText.slice(CLOSING_TAG.length);
        section = 'answer';
        hasWords = false;
      }
      flush();
    },
    end: () => flush(),
  };
}
