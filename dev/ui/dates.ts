// Times as people say them: "14:05", "昨天 14:05", "3月8日 14:05".
const DAY_MS = 24 * 60 * 60 * 1000;
const TIME = new Intl.DateTimeFormat('zh-CN', { hour: '2-digit', minute: '2-digit' });
const DATE = new Intl.DateTimeFormat('zh-CN', { month: 'long', day: 'numeric' });

export function whenOf(isoTime: string): string {
  const then = new Date(isoTime);
  // Where the clocks change, midnights lie 23 or 25 hours apart; 23 / 24 still rounds to 1. A
  // coming day gives -1 and so gets its date.
  const days = Math.round((startOfDay(new Date()) - startOfDay(then)) / DAY_MS);
  const day = { 0: '', 1: '昨天 ' }[days] ?? `${DATE.format(then)} `;
  return day + TIME.format(then);
}

function startOfDay(time: Date): number {
  return new Date(time).setHours(0, 0, 0, 0);
}
