// Counts how many characters of two texts are equal at the beginning, or at the end.
export function countEqual(one: string, other: string, isAtEnd = false): number {
  const length = Math.min(one.length, other.length);
  const [start, otherStart, step] = isAtEnd ? [one.length - 1, other.length - 1, -1] : [0, 0, 1];
  let count = 0;
  while (count < length && one[start + step * count] === other[otherStart + step * count]) count += 1;
  return count;
}
