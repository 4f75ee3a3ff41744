// For tests: backend tokens, of which the host reads only the middle part.

export function createTestToken(claims: unknown): string {
  return `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;
}
