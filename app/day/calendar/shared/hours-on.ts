import { _evTzOffsetMs, hourMs } from '#outreach/sequences/shared/schedule.ts';

/** A written time as others read it on that day: in summer CET is CEST, or who reckons from it to their own clock comes an hour late. */
export function hoursOn(day: string, time: string): string {
  const noon = Date.parse(`${day}T12:00Z`);
  const isSummer = noon > 0 && _evTzOffsetMs('Europe/Berlin', noon) > hourMs;
  return isSummer ? time.replace(/(\d(?:\s*[ap]m)?\s+)CET\b/gi, '$1CEST') : time;
}
