// Some servers leave a model's thoughts in its answer: at the beginning, between tags, which may come in pieces.
const OPENING = '<think>';
const CLOSING = '</think>';
/** Also one whose rest may still come. */
const CLOSING_OR_ITS_BEGINNING = /<\/think>|<[/think]{0,6}$/;
/** Not the wide ones, which indent a Chinese paragraph. */
const BLANKS_IN_FRONT = /^[ \t\r\n]+/;

export function createThoughtSplitter(think: (text: string) => void, say: (text: string) => void) {
  let place: 'beginning' | 'thought' | 'answer' = 'beginning';
  let hasWords = false;
  /** What has come and isn't told yet. */
  let held = '';

  /** Thought and answer each begin with a word: many models think nothing but empty lines. */
  const tell = (length = held.length) => {
    const text = held.slice(0, length);
    const words = hasWords ? text : text.replace(BLANKS_IN_FRONT, '');
    held = held.slice(length);
    if (!words) return;
    hasWords = true;
    (place === 'thought' ? think : say)(words);
  };

  return {
    push(piece: string): void {
      held += piece;
      if (place === 'beginning') {
        held = held.replace(BLANKS_IN_FRONT, '');
        if (OPENING.startsWith(held)) return;
        place = held.startsWith(OPENING) ? 'thought' : 'answer';
        if (place === 'thought') held = held.slice(OPENING.length);
      }
      if (place === 'thought') {
        const end = held.search(CLOSING_OR_ITS_BEGINNING);
        tell(end === -1 ? undefined : end);
        if (!held.startsWith(CLOSING)) return;
        held = held.slice(CLOSING.length);
        place = 'answer';
        hasWords = false;
      }
      tell();
    },
    end: () => tell(),
  };
}
