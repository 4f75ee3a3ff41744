// Times as people say them: "14:05", "昨天 14:05", "3月8日 14:05", "2023年5月12日".
const DAY_MS = 24 * 60 * 60 * 1000;
/** Dates more than this many days ago are shown with their year. So are dates in the future. */
const SAME_YEAR_DAYS = 300;
const TIME_FORMAT = new Intl.DateTimeFormat('zh-CN', { hour: '2-digit', minute: '2-digit' });
const DATE_FORMAT = new Intl.DateTimeFormat('zh-CN', { month: 'long', day: 'numeric' });
const FULL_DATE_FORMAT = new Intl.DateTimeFormat('zh-CN', { dateStyle: 'long' });

/** Accepts an ISO time, or milliseconds since 1970. */
export function formatTime(time: string | number): string {
  const then = new Date(time);
  const days = Math.round((startOfDay(new Date()) - startOfDay(then)) / DAY_MS);
  if (days < 0 || days > SAME_YEAR_DAYS) return FULL_DATE_FORMAT.format(then);
  const day = { 0: '', 1: '昨天 ' }[days] ?? `${DATE_FORMAT.format(then)} `;
  return day + TIME_FORMAT.format(then);
}

function startOfDay(time: Date): number {
  return new Date(time).setHours(0, 0, 0, 0);
}
