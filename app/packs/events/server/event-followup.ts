/** After an event, those whom nobody marked get neither its follow-up nor its no-show mail: this proposes the marking. */
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import type { Job } from '#ai/agents/server/door.ts';
import { DAY, dayFrom, HOUR } from '#ai/agents/shared/days.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { runAfterEvent } from '#day/walkthroughs/shared/after-event.ts';
import { _evDateOf, _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { _evStartHM } from '#outreach/sequences/shared/event-times.ts';
import { isCalledOff } from '../shared/event.ts';
import { onRoster } from '../shared/evening/ratings.ts';
import { eventRecords } from './door.ts';
import { isOwnEvent } from './records.ts';

const kind = 'qvl.event_followup';
const eventFields = [
  'name',
  'date',
  'when',
  'start_date',
  'startDate',
  'endDate',
  'status',
  'followupSeqId',
  'noShowSeqId',
  'syncedFromInstall',
  'pageInstallId',
] as const;
export const WINDOW_DAYS = 10;
const mostNamed = 20;

/** When an event's day is over: four hours after its time, else at the day's end. NaN for what is no date. */
export function overAt(date: string): number {
  if (/^\d{4}-\d\d-\d\d[T ]\d\d:\d\d/.test(date))
    return Date.parse(date.replace(' ', 'T').replace(/([+-]\d\d)(\d\d)$/, '$1:$2')) + 4 * HOUR;
  return /^\d{4}-\d\d-\d\d/.test(date) ? Date.parse(`${date.slice(0, 10)}T24:00`) : NaN;
}

/** The event's day may stand under another name, or in words; one of several days is over after the last. */
function endOf(event: object): number {
  const [written, day] = [overAt(firstText(event, 'date', 'when')), _evDateOf(event)];
  const first = Number.isNaN(written) && day ? overAt(localDay(day)) : written;
  const last = overAt(firstText(event, 'endDate'));
  return last > first ? last : first;
}

/** An evening far from this computer's clock, or past midnight, still goes on. */
const stillRuns = (event: object | null, now: number): boolean => _evStartHM(event) !== null && _evWindowMs(event).endsAt > now;

const isMarked = ({ attended, noShow }: Lead): boolean => typeof attended === 'boolean' || noShow === true;

export const eventFollowup: Job = {
  name: 'event_followup',
  kind,
  async *propose({ app, rows, now, queue, looked }) {
    const { store, use } = app;
    const tables = await Promise.all(
      use(eventRecords)
        .types()
        .map(async (type) => (await rows(type, eventFields)).map((row) => ({ ...row, type }))),
    );
    const events = tables.flat();
    const past = events.filter((event) => {
      const { id, type } = event;
      const since = now - endOf(event);
      if (!(since >= 0 && since <= WINDOW_DAYS * DAY) || isCalledOff(event)) return false;
      // A colleague's guests hear from them.
      return isOwnEvent(app, event) && !stillRuns(store.get(tableName(type), id), now);
    });
    if (events.length) looked(past.length, `${counted(past.length, 'event')} in the last ${WINDOW_DAYS} days`);
    for (const { id: eventId, type: entityType, name, followupSeqId, noShowSeqId } of past) {
      const roster = (await store.find('lead', { eventId })).filter(onRoster);
      const unmarked = roster.filter((lead) => !isMarked(lead));
      const isUntouched = unmarked.length === roster.length;
      const stamp = `event_followup:${eventId}:${isUntouched ? 'attendance' : 'noshow'}`;
      if (!unmarked.length || (await queue.seen(stamp))) continue;

      const [who, about] = [text(name) || 'the event', { entityType, entityId: eventId }];
      const isEmpty = !store.get('sequence', text(isUntouched ? followupSeqId : noShowSeqId))?.steps?.length;
      const warning = isEmpty
        ? [`Its ${isUntouched ? 'Follow-up' : 'No-show'} sequence is empty: marking records who came, but nothing would be sent`]
        : [];
      if (isUntouched) {
        const subject = `Mark attendance for ${who}`;
        yield {
          kind,
          stamp,
          ...about,
          who,
          title: subject,
          why: [`${roster.length} registered and nobody was marked, so nobody gets a follow-up`, ...warning],
          preview: { kind: 'text', text: `A task on ${who}, due today.` },
          action: { type: 'create_task', ...about, subject, date: dayFrom(now), source: 'qvl:event_followup' },
        };
        continue;
      }
      const names = unmarked.slice(0, mostNamed).map((lead) => displayName('lead', lead));
      yield {
        kind,
        stamp,
        ...about,
        who,
        title: `Mark ${counted(unmarked.length, 'person', 'people')} no-show for ${who}`,
        why: [`${roster.length - unmarked.length} of ${roster.length} were checked in or marked; the others never checked in`, ...warning],
        preview: {
          kind: 'text',
          text: `The No-show sequence takes ${names.join(', ')}${unmarked.length > mostNamed ? ' and the others' : ''}.`,
        },
        action: { type: 'event_noshows', eventId, noshow: unmarked.map(({ id }) => id) },
      };
    }
  },

  async isOver({ entityId, stamp }, { app }) {
    const roster = (await app.store.find('lead', { eventId: entityId })).filter(onRoster);
    const unmarked = roster.filter((lead) => !isMarked(lead)).length;
    return !unmarked || (stamp.endsWith(':attendance') && unmarked < roster.length);
  },

  actionType: 'event_noshows',
  async execute(action, _, { db, self }) {
    // Whoever was marked since the proposal was made stays as they are, and who turns out to have cancelled is no guest.
    const noshow = [action['noshow']]
      .flat()
      .map(text)
      .filter((id) => {
        const lead = db.get('lead', id);
        return lead && onRoster(lead) && !isMarked(lead);
      });
    if (!noshow.length) return { ok: true, note: 'nobody to mark' };
    const { parts = [] } = await self(runAfterEvent, { event: firstText(action, 'eventId'), noshow });
    const part = parts.find(({ key }) => key === 'noshow');
    if (part && !part.ok) throw new Error(part.text);
    return { ok: true, note: part?.text ?? `${noshow.length} marked no-show`, count: noshow.length };
  },
};
