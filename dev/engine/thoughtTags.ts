// Some servers leave a model's thoughts in its answer: at the beginning, between tags, which may come in pieces.
const OPENING_TAG = '<think>';
const CLOSING_TAG = '</think>';
/** Also one whose rest may still come. */
const CLOSING_TAG_OR_START = /<\/think>|<[/think]{0,6}$/;
/** Not the wide ones, which indent a Chinese paragraph. */
const LEADING_SPACES = /^[ \t\r\n]+/;

export function createThoughtSplitter(onThought: (text: string) => void, onText: (text: string) => void) {
  let section: 'beginning' | 'thought' | 'answer' = 'beginning';
  let hasWords = false;
  /** What has come and isn't told yet. */
  let pendingText = '';

  /** Thought and answer each begin with a word: many models think nothing but empty lines. */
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
