/** What today holds at a fixed time, and the messages that a sequence leaves to the user. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, mapInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { isOver, type Activity } from '#book/notes/shared/activity.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { isTableName } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { nameIndex, type Names } from '#book/search/server/door.ts';
import { calendarMeetingsOn, peopleOf } from '#day/calendar/server/door.ts';
import { daysOf, isWithin } from '#day/calendar/shared/activity-days.ts';
import { dueDay } from '#day/calendar/shared/due.ts';
import { joinUrlOf } from '#day/calendar/shared/join-link.ts';
import { isHeld } from '#day/start/server/door.ts';
import { ownOnes, teammates } from '#team/sync/server/door.ts';
import { type LinkedinTouch, type MeetingRow } from '../../shared/morning-brief.ts';
import type { Hidden } from './mutes.ts';
import { detailOf } from './task-who.ts';

/** A place such as "Zoom (https://…)" or "https://…; Room 4" goes on after its address. */
const webAddress = /https?:\/\/[^\s<>"()]*[^\s<>"().,;:!?]/i;
/** What an invitation says of the service that the call runs on: whoever makes that may be a customer too. */
const callService = new RegExp(
  rawLines`
    https?://\S+|\b(?:microsoft|ms) teams\b|\bgoogle meet\b|\bjoin (?:on |via |with )?zoom\b|
    \b(?:zoom|webex)(?=[\s-]+(?:meeting|webinar|call|link|id)\b)
  `,
  'gi',
);
const longestDetail = 800;

type Link = Pick<MeetingRow, 'linkedType' | 'linkedId' | 'linkedName'>;

function linkOf({ store }: App, { contactId, opportunityId, oppId, companyId, entityType = '', entityId = '' }: Activity): Link {
  const named = (linkedType: string, linkedId: string): Link => {
    const record = isTableName(linkedType) ? store.get(linkedType, linkedId) : null;
    return { linkedType, linkedId, linkedName: record ? displayName(linkedType, record) : '' };
  };
  if (contactId) return named('contact', contactId);
  const deal = store.get('opportunity', opportunityId || oppId || '');
  if (deal) return { linkedType: 'opportunity', linkedId: deal.id, linkedName: deal.name || deal.company || '' };
  const account = accountWith(store, companyId);
  if (account) return { linkedType: account.type, linkedId: account.id, linkedName: account.name };
  return entityType && entityId ? named(entityType, entityId) : { linkedType: '', linkedId: '', linkedName: '' };
}

/** The names of a large book take a while to read. */
type ReadNames = () => Promise<Names>;

/** The meeting's own link where that is a prospect, else the first one that its words name. */
async function prospectOf({ store }: App, readNames: ReadNames, { linkedType, linkedId, linkedName }: Link, words: string): Promise<Link> {
  if (['contact', 'lead', 'company', 'partner'].includes(linkedType)) return { linkedType, linkedId, linkedName };
  const [known] = (await readNames()).mentionedIn(words.replace(callService, ' ')).flatMap(({ records }) => records);
  const record = known && store.get(known.type, known.id);
  return record
    ? { linkedType: known.type, linkedId: known.id, linkedName: displayName(known.type, record) }
    : { linkedType: '', linkedId: '', linkedName: '' };
}

async function meetingRow(app: App, readNames: ReadNames, today: string, meeting: Activity & { location?: string }): Promise<MeetingRow> {
  const { id, subject = '', meetingStart: start = '', location = '', activityType = 'online_meeting' } = meeting;
  const detail = detailOf(meeting).slice(0, longestDetail);
  const link = linkOf(app, meeting);
  const prospect = await prospectOf(app, readNames, link, `${subject}\n${detail}`);
  const joinUrl = webAddress.exec(location)?.[0] || meeting.meetingUrl || meeting.joinUrl || joinUrlOf(subject, detail);
  // So is a later day of one that began before.
  const isWholeDay = meeting.allDay || daysOf(meeting).dateKey !== today;
  return {
    title: subject || 'Meeting',
    time: isWholeDay ? 'All day' : _clock(new Date(start)),
    // A day is no moment: it begins where the user is.
    start: isWholeDay ? new Date(`${today}T00:00`).toISOString() : start,
    allDay: false,
    location,
    calName: '',
    color: '#f59e0b',
    source: 'activity',
    activityId: id,
    activityType,
    detail,
    ...link,
    joinUrl,
    prospectType: prospect.linkedType,
    prospectId: prospect.linkedId,
    prospectName: prospect.linkedName,
  };
}

interface Planned {
  meetings: MeetingRow[];
  linkedin: LinkedinTouch[];
}

/** The ids of today's meetings, and of the messages that a sequence leaves to the user. */
interface PlannedIds {
  meetings: readonly string[];
  touches: readonly string[];
}
export const plannedToday: Service<() => Promise<PlannedIds>> = service('what is planned for today');

export function makePlannedToday(app: App): () => Promise<PlannedIds> {
  const { store, use, now } = app;
  const day = (): string => localDay(new Date(now()));
  const own = (): ReadonlySet<string> => use(teammates).ownInstalls();
  async function make(): Promise<PlannedIds> {
    const [today, meetings, touches] = [day(), [] as string[], [] as string[]];
    const fields = ['status', 'meetingStart', 'activityType', 'allDay', 'source', 'dueDate', 'endDate', 'syncedFromInstall'] as const;
    const isOwn = ownOnes(app);
    await eachInSteps(await store.findLiteSoon('activity', fields), (row) => {
      // Whom colleagues meet and write to stands in their briefs.
      if (isOver(row) || !isOwn(row)) return;
      if (isHeld(row) && isWithin(row, today)) meetings.push(row.id);
      if (row.source === 'sequence-linkedin' && dueDay(row.dueDate) <= today) touches.push(row.id);
    });
    return { meetings, touches };
  }
  return keptBy(app, 'what is planned for today', () => [day(), ...own(), store.tableVersion('activity')].join(' '), make);
}

type RowOf = (meeting: Activity & { location?: string }) => Promise<MeetingRow>;

/** Records that take the user's time today, such as a day of showings or an event. */
async function takingPlace(app: App, today: string, rowOf: RowOf): Promise<MeetingRow[]> {
  const told = app.gather('recordCalendar').filter(({ isToldApart }) => !isToldApart);
  const calendars = told.map(async ({ name: calName, color, read }) => {
    const events = await read(today, today, app);
    return mapInSteps(events, async ({ title, start, allDay, location, of }): Promise<MeetingRow> => {
      const shown = await rowOf({ id: '', subject: title, meetingStart: start, location, allDay });
      return { ...shown, source: 'record', calName, color, linkedType: of?.type ?? '', linkedId: of?.id ?? '', linkedName: '' };
    });
  });
  return Promise.all((await Promise.all(calendars)).flat());
}

export async function plannedFor(app: App, hidden: Hidden): Promise<Planned> {
  const { store, use, now } = app;
  const today = localDay(new Date(now()));
  const { meetings, touches } = await use(plannedToday)();
  const shown = touches.filter((id) => !hidden.isSnoozed('linkedin', id));
  const linkedin = await mapInSteps(store.findLeanIds('activity', shown), (task): LinkedinTouch => {
    const { id, contactId = '', subject = '', notes = '', linkedinUrl = '' } = task as Activity & { linkedinUrl?: string };
    const person = store.get('contact', contactId);
    const name = person ? displayName('contact', person) : '';
    // The address stands at the end of the notes, and is no part of the message.
    const message = notes.replace(linkedinUrl, '').trim();
    return { type: 'activity', id, contactId, name, company: person?.company ?? '', subject, url: linkedinUrl, message };
  });
  const rowOf: RowOf = (meeting) => meetingRow(app, use(nameIndex), today, meeting);
  const held = await Promise.all(await mapInSteps(store.findLeanIds('activity', meetings), rowOf));
  for (const meeting of await calendarMeetingsOn(app, today)) {
    const { subject, startsAt, agenda, location, url, rec, calendar = '' } = meeting;
    const about = { entityType: rec?.type ?? '', entityId: rec?.id ?? '', ...(url && { meetingUrl: url }), ...(location && { location }) };
    const shown = await rowOf({
      id: '',
      activityType: 'meeting',
      subject: subject ?? '',
      meetingStart: startsAt ?? '',
      notes: agenda ?? '',
      ...about,
    });
    held.push({ ...shown, source: 'calendar', calName: calendar, linkedName: shown.linkedName || peopleOf(app, meeting) });
  }
  const all = [...held, ...(await takingPlace(app, today, rowOf))];
  return { meetings: all.toSorted((a, b) => a.start.localeCompare(b.start)), linkedin };
}
