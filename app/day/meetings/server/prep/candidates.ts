import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import { watchFields, type TableWatch } from '#core/server/perf/table-watch.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Store } from '#core/server/store.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { _acctPartners } from '#book/companies/server/door.ts';
import type { AccountPartner } from '#book/companies/shared/account-partners.ts';
import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { startingBetween } from '#day/calendar/server/door.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { type Attendee, type Meeting, namesOfActivity, namesOfMeeting } from '#day/calendar/shared/meeting.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _ownMailIdentity, type MailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import type { MeetingCandidate, MeetingPrep, RecordRef } from '../../shared/prep.ts';
import { accountOf } from '../log/log.ts';
import { meetingsBetween } from '../log/meetings-between.ts';
import { companyFields, contactFields, indexBook, inferOwn, matchMeeting, type Book, type BookRecords } from './matching.ts';

const hour = 3_600_000;

/** The id of a meeting that is held as an activity, among those of the calendars. */
export const ofActivity = 'act:';

export interface Ahead extends Pick<TableWatch, 'noteWrite'> {
  /** The meetings that are not over, up to the horizon and in the order of their start. */
  candidates(days: number): Promise<MeetingCandidate[]>;
  /** Without those of the user's own life: nobody prepares for the dentist. */
  ofWork(meetings: readonly MeetingCandidate[]): Promise<MeetingCandidate[]>;
  /** The same at once, with whom the last sweep found each to be with; others are left out. With `id`, only those that may be with that record. */
  known(days: number, id?: string): Promise<(Meeting & { rec: RecordRef })[]>;
  /** The id under which a meeting is prepared: one on the books may be named by its activity, and stand on a calendar too. */
  idOf(meetingId: string): Promise<string>;
  /** One meeting, matched again; `direct` is whom it is with, where that is known. */
  match(meeting: Partial<Meeting>, direct?: RecordRef): Promise<MeetingCandidate>;
}

export const aheadOf: Service<Ahead> = service('whom the meetings ahead are with');

const listOf = (attendees: unknown): Attendee[] =>
  (Array.isArray(attendees) ? attendees : []).flatMap((one) => {
    if (typeof one === 'string') return _emailHeaderAddrs(one);
    const { email, name = '' } = Object(one) as Partial<Attendee>;
    return email?.includes('@') ? [{ email, name }] : [];
  });

/** As it is told: a meeting for a whole day is on that day, and at no moment of it. */
export function asTold<One extends Pick<MeetingCandidate, 'startsAt' | 'endsAt' | 'dateOnly'>>(meeting: One): One {
  return meeting.dateOnly ? { ...meeting, startsAt: _cfDayOf(meeting.startsAt ?? ''), endsAt: '' } : meeting;
}

/** Who was invited to a meeting on the books, and who is tagged on it. */
function peopleOn({ store }: App, { attendees, contactId, contactIds = [] }: Activity): Attendee[] {
  const tagged = store.findLeanIds('contact', [...new Set([...(contactId ? [contactId] : []), ...contactIds])]);
  return [...listOf(attendees), ...tagged.map((person) => ({ email: person.email ?? '', name: displayName('contact', person) }))];
}

function meetingOf(activity: Activity): Meeting & Pick<MeetingCandidate, 'dateOnly'> {
  const { id, subject, meetingStart, meetingEnd: endsAt, meetingUrl, joinUrl, notes, allDay } = activity;
  // The start of a whole day is midnight somewhere, which may be another day here.
  const startsAt = allDay ? daysOf(activity).dateKey : meetingStart;
  return {
    id: ofActivity + id,
    source: 'activity',
    ...(subject && { subject }),
    ...(startsAt && { startsAt }),
    ...(endsAt && { endsAt }),
    ...(allDay && { dateOnly: true }),
    url: joinUrl || meetingUrl || '',
    ...(notes && { agenda: notes }),
  };
}

/** A meeting as its calendar or the books have it now; null for one that is gone, or was only named. */
export function meetingNow({ get }: Pick<Store, 'get'>, id: string): Meeting | null {
  if (!id.startsWith(ofActivity)) return get('meeting', id);
  const activity = get('activity', id.slice(ofActivity.length));
  return activity && asTold(meetingOf(activity));
}

/** The partners on the account that a meeting is with; a meeting goes on without them where they can't be read. */
export async function partnersFor(app: App, companyId: string | undefined): Promise<AccountPartner[]> {
  return companyId
    ? app
        .use(_acctPartners)
        .forAccount(companyId)
        .catch(() => [])
    : [];
}

export function prepState(prep: MeetingPrep | null): MeetingCandidate['prep'] {
  if (!prep) return null;
  const { sections = [], at, error, tries } = prep;
  return { ok: sections.some(({ text }) => text), at, error, sections, ...(tries && { tries }) };
}

/** The same meeting stands on the calendar and on the books. */
export function isSame(activity: Activity, row: Meeting): boolean {
  const names = namesOfActivity(activity);
  return (Boolean(row.gcalId) && activity.gcalEventId === row.gcalId) || namesOfMeeting(row).some((name) => names.includes(name));
}

export function makeAhead(app: App): Ahead {
  const { store, now } = app;
  const marks = watchFields(store, { contact: contactFields, company: companyFields, partner: companyFields });
  let kept: { book: Promise<Book>; key: string; at: number } | undefined;
  app.use(memGuard).register('whom meetings are with', undefined, (idleMs) => {
    if (kept && now() - kept.at >= idleMs) kept = undefined;
  });

  const records: BookRecords = {
    eachPerson: (work) => store.eachLite('contact', contactFields, work),
    async eachAccount(work) {
      await store.eachLite('company', companyFields, work);
      await store.eachLite('partner', companyFields, (partner) => work({ ...partner, isPartner: true }));
    },
    person: (id) => store.findLiteIds('contact', contactFields, [id])[0],
    account(id) {
      const [partner] = store.findLiteIds('partner', companyFields, [id]);
      return partner ? { ...partner, isPartner: true } : store.findLiteIds('company', companyFields, [id])[0];
    },
  };

  /** Kept until a person or an account comes, goes or is known by something else. */
  function bookFor(own: MailIdentity): Promise<Book> {
    const key = [marks.version(), ...own.emails, ...own.domains].join(' ');
    if (kept?.key === key) return kept.book;
    const book = indexBook(records, own);
    kept = { book, key, at: now() };
    book.catch(() => (kept = undefined));
    return book;
  }

  function ownOf(rows: readonly Meeting[]): MailIdentity {
    const own = _ownMailIdentity(app.loadConfig());
    if (own.domains.length) return own;
    // A series counts once: a customer who is met every week is no colleague.
    const once = new Map(rows.map((row) => [row.uid || row.id, row]));
    const inferred = inferOwn([...once.values()]);
    return { emails: own.emails, domains: inferred ? [inferred] : [] };
  }

  /** Whom the user said a meeting on the books is with, when they prepared it. */
  function preparedFor({ id }: Activity): RecordRef | undefined {
    const rec = store.get('meeting_prep', ofActivity + id)?.rec;
    return rec && store.get(tableName(rec.type), rec.id) ? rec : undefined;
  }

  /** The record that an activity is filed on: its account, its person, or whatever else it is about. */
  function recordOf(activity: Activity): RecordRef | undefined {
    const companyId = accountOf(activity);
    const { contactId = '', entityType = '', entityId = '' } = activity;
    const places = [
      ['company', companyId],
      ['partner', companyId],
      ['contact', contactId],
      [entityType, entityId],
    ] as const;
    const [type, id] = places.find(([of, one]) => one && isTableName(of) && store.get(of, one)) ?? ['', ''];
    const record = isTableName(type) && store.get(type, id);
    if (!record) return preparedFor(activity);
    const name = displayName(type, record);
    // A person's account is what the meeting is about, too.
    return {
      type,
      id,
      name,
      company: isAccount(type) ? name : firstText(record, 'company'),
      companyId: companyId || firstText(record, 'companyId'),
    };
  }

  function joined(meeting: Meeting, book: Book, direct?: RecordRef): MeetingCandidate {
    // Who sent the invitation is there, too.
    const organizer = meeting.organizer ?? (meeting.from ? (listOf([meeting.from])[0] ?? null) : null);
    const { via: _via, rec: _rec, ...fields } = meeting;
    const match = matchMeeting({ ...meeting, organizer }, book, direct);
    return { ...fields, ...match, prep: prepState(store.get('meeting_prep', meeting.id)) };
  }

  const isAhead = ({ startsAt = '', endsAt, doneAt }: Meeting): boolean =>
    !doneAt && (Date.parse(endsAt ?? '') || Date.parse(startsAt) + hour) > now();

  /** What a mail says of a meeting is left out where the calendar or the books have it: those know who comes. */
  function eachOnce(rows: readonly Meeting[], activities: readonly Activity[]): Meeting[] {
    const onCalendar = rows.filter(({ source }) => source === 'outlook');
    const known = new Set([...onCalendar.flatMap(namesOfMeeting), ...activities.filter(ownOnes(app)).flatMap(namesOfActivity)]);
    return rows.filter((row) => row.source === 'outlook' || !namesOfMeeting(row).some((name) => known.has(name)));
  }

  /** Each page of a record asks for them: they are read once a minute, unless one is written. */
  let read = { key: '', rows: [] as Meeting[], activities: [] as Activity[] };
  async function ahead(days: number): Promise<{ rows: Meeting[]; activities: Activity[] }> {
    const key = [days, Math.floor(now() / 60_000), store.tableVersion('meeting'), store.tableVersion('activity')].join();
    if (read.key !== key) {
      const [from, to] = [now() - 12 * hour, now() + days * 24 * hour];
      const [rows, activities] = await Promise.all([startingBetween(store, 'meeting', from, to), meetingsBetween(store, from, to)]);
      const open = activities.filter((one) => !isOver(one));
      read = { key, rows: eachOnce(rows, open), activities: open };
    }
    return { rows: read.rows.filter(isAhead), activities: read.activities };
  }
  /** The user's activities that stand on no calendar. */
  function alone(rows: readonly Meeting[], activities: readonly Activity[]): Activity[] {
    const isOwn = ownOnes(app);
    const [events, names] = [new Set(rows.flatMap(({ gcalId }) => gcalId || [])), new Set(rows.flatMap(namesOfMeeting))];
    const isListed = (one: Activity): boolean => events.has(one.gcalEventId ?? '') || namesOfActivity(one).some((name) => names.has(name));
    return activities.filter((one) => isOwn(one) && isAhead(meetingOf(one)) && !isListed(one));
  }
  const inOrder = <One extends Meeting | MeetingCandidate>(all: readonly One[]): Promise<One[]> =>
    sortInSteps(all, (a, b) => Date.parse(a.startsAt ?? '') - Date.parse(b.startsAt ?? ''));

  return {
    noteWrite: marks.noteWrite,
    async candidates(days) {
      const { rows, activities } = await ahead(days);
      const onBooks = alone(rows, activities);
      // Without a meeting the whole book need not be read.
      if (!rows.length && !onBooks.length) return [];
      const book = await bookFor(ownOf(rows));
      const found: MeetingCandidate[] = [];
      for (const row of rows) {
        await pause();
        const activity = activities.find((one) => isSame(one, row));
        const { rec, prepAt } = row;
        // Once it was prepared, the user has seen whom it is taken for.
        const isSeen = prepAt && rec?.type && store.get(tableName(rec.type), rec.id);
        const direct = (isSeen ? (rec as RecordRef) : undefined) ?? (activity && recordOf(activity));
        found.push(joined(row, book, direct));
      }
      for (const activity of onBooks) {
        await pause();
        found.push(joined({ ...meetingOf(activity), attendees: peopleOn(app, activity) }, book, recordOf(activity)));
      }
      return inOrder(found);
    },
    async ofWork(meetings) {
      const isErrand = await app.use(wall).errands();
      return meetings.filter(({ rec }) => !rec || !isErrand({ companyId: rec.companyId, entityId: rec.id }));
    },
    async known(days, id) {
      const { rows, activities: all } = await ahead(days);
      // What is filed on another account needs no look at its record.
      const activities = id ? all.filter((activity) => ['', id].includes(accountOf(activity))) : all;
      const onCalendar = rows.flatMap((row) => (row.rec?.type ? { ...row, rec: row.rec as RecordRef } : []));
      const onBooks = alone(rows, activities).flatMap((activity) => {
        const rec = recordOf(activity);
        return rec ? { ...meetingOf(activity), rec } : [];
      });
      return inOrder([...onCalendar, ...onBooks]);
    },
    async idOf(meetingId) {
      const activity = store.get('activity', meetingId);
      const start = Date.parse(activity?.meetingStart ?? '');
      if (!activity) return meetingId;
      const rows = start ? await startingBetween(store, 'meeting', start, start) : [];
      return rows.find((row) => row.source === 'outlook' && isSame(activity, row))?.id ?? ofActivity + meetingId;
    },
    async match(meeting, direct) {
      return joined({ id: '', ...meeting }, await bookFor(ownOf([])), direct);
    },
  };
}
