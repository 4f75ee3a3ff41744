// Creates backend tokens for tests. The host reads only their middle part.

export function createTestToken(claims: unknown): string {
  return `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;
}
