// Packs messages into WebSocket frames, and unpacks the messages from received frames.
import { randomBytes } from 'node:crypto';

export const OPCODE = { continuation: 0, text: 1, binary: 2, close: 8, ping: 9, pong: 10 } as const;
export const MAX_SINGLE_BYTE_LENGTH = 125;
export const MAX_16_BIT_LENGTH = 65_535;

/** Packs a whole message into one frame. */
export function encodeFrame(opcode: number, payload: Uint8Array, isMasked: boolean): Buffer {
  const maskBit = isMasked ? 0x80 : 0;
  let header: Buffer;
  if (payload.length <= MAX_SINGLE_BYTE_LENGTH) {
    header = Buffer.from([0x80 | opcode, maskBit | payload.length]);
  } else if (payload.length <= MAX_16_BIT_LENGTH) {
    header = Buffer.from([0x80 | opcode, maskBit | 126, 0, 0]);
    header.writeUInt16BE(payload.length, 2);
  } else {
    header = Buffer.alloc(10);
    header[0] = 0x80 | opcode;
    header[1] = maskBit | 127;
    header.writeBigUInt64BE(BigInt(payload.length), 2);
  }
  if (!isMasked) return Buffer.concat([header, payload]);
  const key = randomBytes(4);
  return Buffer.concat([header, key, applyMask(payload, key)]);
}

export function encodeTextFrame(text: string): Buffer {
  return encodeFrame(OPCODE.text, Buffer.from(text, 'utf8'), true);
}

export function encodeControlFrame(opcode: number, payload: Uint8Array): Buffer {
  return encodeFrame(opcode, payload.subarray(0, MAX_SINGLE_BYTE_LENGTH), true);
}

function applyMask(payload: Uint8Array, key: Uint8Array): Buffer {
  const result = Buffer.from(payload);
  for (let index = 0; index < result.length; index += 1) result[index] ^= key[index & 3];
  return result;
}

export interface FrameHandlers {
  onText(text: string): void;
  onPing(payload: Buffer): void;
  onClose(): void;
}

interface Frame {
  readonly isFinal: boolean;
  readonly opcode: number;
  readonly payload: Buffer;
}

/**
 * Decodes received bytes and calls the handlers for text messages, pings and the end. The bytes can be pushed in chunks
 * of any size: a message is reported once it is complete.
 */
export function createFrameDecoder(handlers: FrameHandlers): { push(chunk: Buffer): void } {
  let received: Buffer[] = [];
  let receivedBytes = 0;
  // How many bytes must have arrived before the next frame is read. The chunks are joined only then: joining them after
  // every chunk would take quadratic time for a long message.
  let neededBytes = 2;
  let fragments: Buffer[] = [];
  let fragmentOpcode = 0;
  let hasEnded = false;

  const close = () => {
    hasEnded = true;
    received = [];
    handlers.onClose();
  };

  const emit = (opcode: number, payload: Buffer) => {
    if (opcode === OPCODE.text) handlers.onText(payload.toString('utf8'));
  };

  const dispatch = ({ isFinal, opcode, payload }: Frame) => {
    switch (opcode) {
      case OPCODE.close:
        close();
        break;
      case OPCODE.ping:
        handlers.onPing(payload);
        break;
      case OPCODE.text:
      case OPCODE.binary:
        if (isFinal) emit(opcode, payload);
        else {
          fragments = [payload];
          fragmentOpcode = opcode;
        }
        break;
      case OPCODE.continuation: {
        fragments.push(payload);
        if (!isFinal) break;
        const [message, messageOpcode] = [Buffer.concat(fragments), fragmentOpcode];
        fragments = [];
        fragmentOpcode = 0;
        emit(messageOpcode, message);
        break;
      }
    }
  };

  return {
    push(chunk) {
      if (hasEnded) return;
      received.push(chunk);
      receivedBytes += chunk.length;
      if (receivedBytes < neededBytes) return;
      let buffer = received.length === 1 ? chunk : Buffer.concat(received);
      while (!hasEnded) {
        const frame = readFrame(buffer);
        if (frame === 'unacceptable') {
          close();
          return;
        }
        if (typeof frame === 'number') {
          neededBytes = frame;
          break;
        }
        buffer = buffer.subarray(frame.size);
        dispatch(frame);
      }
      received = buffer.length > 0 ? [buffer] : [];
      receivedBytes = buffer.length;
    },
  };
}

/**
 * Returns the first frame of the buffer. If the frame is incomplete, returns how many bytes the buffer must have before
 * the next try. Returns 'unacceptable' if the frame is too long.
 */
function readFrame(buffer: Buffer): (Frame & { readonly size: number }) | number | 'unacceptable' {
  if (buffer.length < 2) return 2;
  const lengthCode = buffer[1] & 0x7f;
  const isMasked = (buffer[1] & 0x80) !== 0;
  const lengthEnd = lengthCode === 126 ? 4 : lengthCode === 127 ? 10 : 2;
  const payloadStart = lengthEnd + (isMasked ? 4 : 0);
  if (buffer.length < payloadStart) return payloadStart;
  let length = lengthCode;
  if (lengthCode === 126) length = buffer.readUInt16BE(2);
  if (lengthCode === 127) {
    const extended = buffer.readBigUInt64BE(2);
    // No buffer can hold a frame of this size. Waiting for the whole frame would make the connection hang forever.
    if (extended > BigInt(Number.MAX_SAFE_INTEGER)) return 'unacceptable';
    length = Number(extended);
  }
  const size = payloadStart + length;
  if (buffer.length < size) return size;
  const payload = buffer.subarray(payloadStart, size);
  return {
    isFinal: (buffer[0] & 0x80) !== 0,
    opcode: buffer[0] & 0x0f,
    payload: isMasked ? applyMask(payload, buffer.subarray(lengthEnd, payloadStart)) : payload,
    size,
  };
}
