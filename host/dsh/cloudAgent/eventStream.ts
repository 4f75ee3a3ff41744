// Parses the cloud agent's event streams: splits the incoming text into frames, and reads the event in each frame.
import { isRecord, parseJson } from '#shared/simpleValues.ts';

export interface CloudAgentSseEvent {
  /** Null if the frame has no id. */
  readonly id: string | null;
  readonly type: string;
  readonly data: Readonly<Record<string, unknown>>;
}

const FRAME_END = /\r\n\r\n|\n\n/;
const MAX_END_LENGTH = 4;

/**
 * `push` takes the next piece of text and returns the frames that are now complete. Frames that contain a comment
 * instead of an event are left out.
 */
export function createSseFrameParser() {
  let pieces: string[] = [];
  /** The end of the text so far. The blank line that ends a frame may be split between two pieces. */
  let tail = '';
  return {
    push(text: string): string[] {
      pieces.push(text);
      const seam = tail + text;
      tail = seam.slice(1 - MAX_END_LENGTH);
      if (!FRAME_END.test(seam)) return [];
      const frames = pieces.join('').split(FRAME_END);
      const rest = frames.pop() as string;
      pieces = [rest];
      tail = rest.slice(1 - MAX_END_LENGTH);
      return frames.filter((frame) => frame.trim() !== '' && !frame.startsWith(':'));
    },
  };
}

/** Returns null if the frame has no event type. */
export function parseSseFrame(frame: string): CloudAgentSseEvent | null {
  const fields = { id: null as string | null, event: '', data: '' };
  for (const line of frame.split(/\r?\n/)) {
    const [, name, value] = /^(id|event|data):(.*)$/s.exec(line) ?? [];
    if (name === 'data') fields.data += value.trim();
    else if (name === 'id' || name === 'event') fields[name] = value.trim();
  }
  if (fields.event === '') return null;
  const data = parseJson(fields.data);
  return { id: fields.id, type: fields.event, data: isRecord(data) ? data : {} };
}
