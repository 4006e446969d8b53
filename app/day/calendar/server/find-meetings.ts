import type { App } from '#core/server/app.ts';
import { hasLeftOut, holds, lookedFor, wordsTyped } from '#core/shared/searched.ts';
import { accountIdOf } from '#book/companies/server/door.ts';
import type { SearchHit } from '#book/search/shared/search-all.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { Meeting } from '../shared/meeting.ts';
import { nameOfMeeting } from '../shared/meeting-name.ts';
import { calendarMeetings } from './on-day.ts';
import { startingBetween } from './starting.ts';

const ahead = 60 * 86_400_000;
const most = 3;

/** Today's and the coming meetings that only a subscribed calendar holds, by the words of their title; the next ones first. */
export async function findMeetings(typed: string, mode: string, app: App): Promise<SearchHit[]> {
  const { term, without } = lookedFor(typed);
  const words = wordsTyped(term);
  if (words.join('').length < 2) return [];
  const today = new Date(app.now()).setHours(0, 0, 0, 0);
  const isMeant = ({ subject = '', via }: Meeting): boolean => {
    const title = ` ${subject.replace(/[([<"“„|-]/g, ' ')}`;
    // The calendar shows no other; an invitation is found as the mail that it is.
    return (via === 'feed' || via === 'google') && words.every((word) => holds(title, ` ${word}`)) && !hasLeftOut(subject, without);
  };
  const coming = await startingBetween(app.store, 'meeting', today, today + ahead);
  // What is on the books is far more than what a calendar holds, and only read where it matters.
  if (!coming.some((meeting) => isMeant({ ...meeting, subject: nameOfMeeting(meeting) }))) return [];
  const found = (await calendarMeetings(app, today, today + ahead)).filter(isMeant);
  const placed = found.map((meeting) => {
    const { id: entityId = '', type: entityType = '' } = meeting.rec ?? {};
    return { meeting, kind: 'meeting', companyId: accountIdOf(app.store, { id: meeting.id, entityType, entityId }) };
  });
  const here = (await app.use(wall)._memWallHits(placed, mode)).map(({ meeting }) => meeting);
  return here
    .toSorted((a, b) => Date.parse(a.startsAt ?? '') - Date.parse(b.startsAt ?? ''))
    .slice(0, most)
    .map(({ id, subject: title = '', startsAt: date = '', rec }) => ({
      type: 'meeting',
      id,
      title,
      snippet: '',
      entityType: rec?.type ?? '',
      entityId: rec?.id ?? '',
      ...(rec?.name && { entityName: rec.name }),
      date,
    }));
}
