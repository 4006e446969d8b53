import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { googleCalendar } from '#mail/mailbox/server/door.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { feedMeetings, ownFeeds, takesTime } from '../feeds/busy.ts';
import { googleAccount, readingToken } from '../google/api.ts';
import { startingBetween } from '../starting.ts';
import type { Span } from './slots.ts';

const minute = 60_000;
const hour = 60 * minute;

const read = (time: unknown): number => Date.parse(String(time ?? ''));
/** To its end, or as long as such a thing usually takes. */
const spanOf = (start: number, end: number, usual: number): Span => [start, end > start ? end : start + usual];

export interface Busy {
  /** By their start. */
  spans: Span[];
  /** Some calendar could not be read, so that more may be taken. */
  isPartial: boolean;
}

/** What is taken between two moments, whichever calendar says so. What can't be read takes nothing. */
export async function readBusy(app: App, config: Config, from: number, to: number): Promise<Busy> {
  const { store } = app;
  const spans: Span[] = [];
  let isPartial = false;

  const isOwn = ownOnes(app);
  // What began within the last week, such as a fair, may still run.
  const began = from - 7 * 24 * hour;
  async function ownMeetings(): Promise<void> {
    await eachInSteps(await startingBetween(store, 'activity', began, to), (meeting) => {
      const { meetingStart, meetingEnd, meetingDurationMin = 30, status, allDay } = meeting;
      if (!isOwn(meeting) || allDay || status === 'done' || status === 'cancelled') return;
      spans.push(spanOf(read(meetingStart), read(meetingEnd), Math.max(15, Number(meetingDurationMin) || 30) * minute));
    });
  }
  async function knownMeetings(): Promise<void> {
    await eachInSteps(await startingBetween(store, 'meeting', began, to), (meeting) => {
      const { startsAt, endsAt, doneAt, isFree } = meeting;
      if (!doneAt && !isFree && isOwn(meeting)) spans.push(spanOf(read(startsAt), read(endsAt), hour));
    });
  }
  async function ownRecords(): Promise<void> {
    const days = [began, to].map((moment) => localDay(new Date(moment))) as [string, string];
    for (const calendar of app.gather('recordCalendar'))
      for (const { start, end, allDay, takesTime: isTaken } of await calendar.read(...days, app))
        if (isTaken && !allDay) spans.push(spanOf(read(start), read(end), hour));
  }
  async function google(): Promise<void> {
    const taken = await app.use(googleCalendar).freeBusy(await readingToken(app), new Date(from).toISOString(), new Date(to).toISOString());
    for (const { start, end } of taken) spans.push(spanOf(read(start), read(end), hour));
  }
  const takes = takesTime(config);
  const subscribed = ownFeeds(config).map(async (feed) => {
    const { meetings } = await feedMeetings(app, feed, from, to);
    for (const meeting of meetings) if (!meeting.allDay && takes(meeting)) spans.push(spanOf(meeting.start, meeting.end, hour));
  });
  const sources = [ownMeetings(), knownMeetings(), ownRecords(), ...subscribed, ...(googleAccount(config).reads ? [google()] : [])];
  for (const source of await Promise.allSettled(sources)) {
    if (source.status === 'fulfilled') continue;
    isPartial = true;
    app.log(`[booking] a calendar could not be read: ${reasonOf(source.reason)}`);
  }
  const inside = spans.filter(([start, end]) => !Number.isNaN(start) && end > from && start < to);
  return { spans: inside.toSorted((a, b) => a[0] - b[0]), isPartial };
}

export async function _bookingBusy(app: App, config: Config, from: number, to: number): Promise<Span[]> {
  return (await readBusy(app, config, from, to)).spans;
}
