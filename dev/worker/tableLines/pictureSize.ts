// How large a picture is, read from its first bytes: opened, a small file may fill the whole memory.

export function pixelsOf(picture: Buffer): number {
  try {
    return (
      SIZES.find(([beginning]) => picture.subarray(0, 16).toString('latin1').match(beginning))?.[1] ?? unknown
    )(picture);
  } catch {
    // It ends within its own head.
    return unknown();
  }
}

const unknown = () => Number.POSITIVE_INFINITY;

const SIZES: readonly (readonly [beginning: RegExp, pixels: (picture: Buffer) => number])[] = [
  [/^\x89PNG/, (picture) => picture.readUInt32BE(16) * picture.readUInt32BE(20)],
  [/^GIF8/, (picture) => picture.readUInt16LE(6) * picture.readUInt16LE(8)],
  [/^BM/, (picture) => Math.abs(picture.readInt32LE(18) * picture.readInt32LE(22))],
  [/^\xff\xd8/, jpegPixels],
  [/^RIFF.{4}WEBPVP8X/s, (picture) => (picture.readUIntLE(24, 3) + 1) * (picture.readUIntLE(27, 3) + 1)],
  [
    /^RIFF.{4}WEBPVP8L/s,
    (picture) =>
      ((picture.readUInt32LE(21) & 0x3fff) + 1) * (((picture.readUInt32LE(21) >> 14) & 0x3fff) + 1),
  ],
  [
    /^RIFF.{4}WEBPVP8 /s,
    (picture) => (picture.readUInt16LE(26) & 0x3fff) * (picture.readUInt16LE(28) & 0x3fff),
  ],
];

/** Its size stands in the first frame, behind parts of any length. */
function jpegPixels(picture: Buffer): number {
  let place = 2;
  for (;;) {
    const kind = picture.readUInt16BE(place);
    const isFrame = kind >= 0xffc0 && kind <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(kind);
    if (isFrame) return picture.readUInt16BE(place + 5) * picture.readUInt16BE(place + 7);
    if (kind < 0xff01) return unknown();
    place += kind === 0xffff ? 1 : 2 + picture.readUInt16BE(place + 2);
  }
}
