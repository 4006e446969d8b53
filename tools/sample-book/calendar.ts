import type { Random } from './random.ts';

/** The book's dates count from one moment, so that a picture taken then always has a today. */
export interface Calendar {
  now: Date;
  /** A day as `YYYY-MM-DD`; negative counts into the past. */
  day(offset: number): string;
  /** A moment as ISO text, at the local hour and minute. */
  at(offset: number, hour: number, minute: number): string;
  /** A moment that is over: what would still be to come today happened yesterday. */
  past(offset: number, hour: number, minute: number): string;
  /** A past moment in working hours, on the weekday nearest before. */
  working(offset: number, random: Random): string;
  /** So many hours later, or the next working morning when nobody is at work then. */
  later(from: string, hours: number): string;
}

export function makeCalendar(now: Date): Calendar {
  const moment = (offset: number, hour = 0, minute = 0): Date =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() + offset, hour, minute);
  const past = (offset: number, hour: number, minute: number): string => {
    const date = moment(offset, hour, minute);
    return (date > now ? moment(offset - 1, hour, minute) : date).toISOString();
  };
  return {
    now,
    day(offset) {
      const date = moment(offset);
      return [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0')).join('-');
    },
    at: (offset, hour, minute) => moment(offset, hour, minute).toISOString(),
    past,
    working(offset, random) {
      const day = moment(offset).getDay();
      const weekend = day === 6 ? 1 : day === 0 ? 2 : 0;
      return past(offset - weekend, random.whole(8, 16), random.whole(0, 59));
    },
    later(from, hours) {
      const date = new Date(Date.parse(from) + hours * 3_600_000);
      if (date.getHours() < 7) date.setHours(8);
      if (date.getHours() >= 18) date.setHours(24 + 8);
      while (date.getDay() % 6 === 0) date.setDate(date.getDate() + 1);
      return date.toISOString();
    },
  };
}
