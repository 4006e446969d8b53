import { hoursOn } from '#day/calendar/shared/hours-on.ts';

/** `2026-11-20` at the beginning becomes `Friday, November 20, 2026`; what follows is the time of that day. */
export function whenLine(text: string): string {
  const [all = '', year, month, day] = /^\s*(\d{4})-(\d\d)-(\d\d)(?:T[\d:.]*)?Z?/.exec(text) ?? [];
  if (!all) return text;
  const date = new Date(Number(year), Number(month) - 1, Number(day));
  const words = date.toLocaleDateString('en-US', { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' });
  return words + hoursOn(`${year}-${month}-${day}`, text.slice(all.length));
}
