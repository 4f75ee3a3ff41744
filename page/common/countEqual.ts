// Counts how many characters of two texts, or lines of two lists, are equal at the beginning, or at the end.
export function countEqual<Items extends string | readonly string[]>(
  one: Items,
  other: Items,
  isAtEnd = false,
): number {
  const length = Math.min(one.length, other.length);
  const [start, otherStart, step] = isAtEnd ? [one.length - 1, other.length - 1, -1] : [0, 0, 1];
  let count = 0;
  while (count < length && one[start + step * count] === other[otherStart + step * count]) count += 1;
  return count;
}
