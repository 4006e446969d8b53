// Which meeting it is that a window shows, by its title and what is on the calendar now.
import type { App } from '#core/server/app.ts';
import { ownName } from '#core/shared/self.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { accountIdOf, accountWith } from '#book/companies/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { startingBetween } from '#day/calendar/server/door.ts';
import { everyoneAt, type Meeting } from '#day/calendar/shared/meeting.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { DetectedMeeting } from '../../shared/detected.ts';
import { windowOf, type Span } from '../../shared/log.ts';
import { accountOf } from '../log/log.ts';
import { ownMeetingsBetween } from '../log/meetings-between.ts';
import { isSame } from '../prep/candidates.ts';
import { _meetInvitedList } from './attendance.ts';
import { inOrder } from './roster-names.ts';

const minute = 60_000;
/** A window that opens this long before a meeting's start, or after, belongs to it. */
const early = 20 * minute;
export const late: number = 180 * minute;
/** A window that opens again this soon is still the same meeting. */
export const reopened: number = 15 * minute;

/** By which Google Meet tells its meetings apart: it stands in the window's title and in the link of the invitation. */
const meetCode = /\b[a-z]{3}-[a-z]{4}-[a-z]{3}\b/i;
const codeIn = (text = ''): string => meetCode.exec(text)?.[0].toLowerCase() ?? '';

/** What a window's title calls the meeting; empty when it names only the app. */
export function nameIn(windowTitle: string): string {
  return windowTitle
    .replace(/^\s*meeting compact view\s*\|\s*/i, '')
    .replace(/\s*[-–|]\s*(google chrome|microsoft teams|zoom|webex|slack)\s*$/i, '')
    .replace(/^(?:zoom (?:meeting|webinar)|meet|facetime|webex (?:meetings?|webinar)|cisco webex meetings)\b\s*[-–|:]?\s*/i, '')
    .trim();
}

/** Words of titles that tell nothing of whom a meeting is with or what it is about. */
const vague = new Set(
  'a an and at call chat in meeting my of on online our personal room s team teams the video weekly with zoom'.split(' '),
);
const wordsIn = (text: string): string[] => (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).filter((word) => !vague.has(word));

type Match = Pick<DetectedMeeting, 'title' | 'activityId' | 'companyId' | 'companyName' | 'participants' | 'calendarId'>;

/** A meeting that may be the one on now, whichever list it stands on. */
interface Candidate<One> {
  one: One;
  subject: string;
  span: Span | null;
  link: string;
  /** Its people and its account. */
  about: readonly string[];
}

/**
 * The meeting that is on now: the one that the window names, else the one whose start is nearest. A window whose title has
 * nothing in common with a meeting, its people or its account shows another call.
 */
function nowOn<One>(app: App, name: string, candidates: readonly Candidate<One>[]): One | undefined {
  const code = codeIn(name);
  const own = wordsIn(ownName(app.loadConfig()));
  const telling = code ? [] : wordsIn(name).filter((word) => !own.includes(word));
  const isAbout = ({ subject, about }: Candidate<One>): boolean => {
    const words = new Set(wordsIn([subject, ...about].join(' ')));
    return !telling.length || !words.size || telling.some((word) => words.has(word));
  };
  const isNamed = ({ subject, link }: Candidate<One>): boolean =>
    code ? codeIn(link) === code : Boolean(name) && subject.trim().toLowerCase() === name.toLowerCase();
  const isOther = (candidate: Candidate<One>): boolean => Boolean(code && candidate.link) && !isNamed(candidate);
  const apart = ({ span }: Candidate<One>): number => Math.abs((span?.start ?? 0) - app.now());
  return candidates
    .filter((each) => (each.span?.end ?? 0) > app.now() - early && !isOther(each) && (isNamed(each) || isAbout(each)))
    .toSorted((a, b) => Number(isNamed(b)) - Number(isNamed(a)) || apart(a) - apart(b))[0]?.one;
}

/** The record that a meeting of the calendar is with. A private one is on nobody's page. */
export function recordOfMeeting({ store }: App, calendarId: string = ''): { type: Table; id: string; companyId: string } | undefined {
  const row = calendarId ? store.get('meeting', calendarId) : null;
  const { type = '', id = '' } = (!row?.isPrivate && row?.rec) || {};
  const record = isTableName(type) && store.get(type, id);
  return record ? { type: type as Table, id, companyId: isAccount(type) ? id : accountIdOf(store, record) } : undefined;
}

/** What a guest is called: an invitation may name them by their address, or family name first. */
function calledIn({ store, use }: App, { name, email }: { name: string; email: string }): string {
  const known = store.get('contact', use(notes).getContactIdByEmail(firstAddress(email || name)) ?? '');
  return known ? displayName('contact', known) : inOrder(name) || name || email;
}

/** The meetings that are on the calendar about now, and not logged. */
async function onCalendar({ store, now }: App, taken: ReadonlySet<string>): Promise<Meeting[]> {
  const rows = await startingBetween(store, 'meeting', now() - late, now() + early);
  return rows.filter(({ id, source, loggedAs }) => source === 'outlook' && !loggedAs && !taken.has(id));
}

/** A meeting that stands on the calendar alone, with whom it is with as far as that is known. */
function fromCalendar(app: App, name: string, rows: readonly Meeting[]): Match {
  const candidates = rows.map((one) => ({
    one,
    subject: one.subject ?? '',
    span: windowOf({ meetingStart: one.startsAt ?? '', meetingEnd: one.endsAt ?? '' }),
    link: one.url ?? '',
    about: [one.rec?.name ?? '', ...everyoneAt(one).map(({ name: called, email }) => called || email)],
  }));
  const row = nowOn(app, name, candidates);
  if (!row) return { title: name, activityId: '', companyId: '', companyName: '', participants: [] };
  const { subject, id: calendarId } = row;
  const { companyId = '' } = recordOfMeeting(app, calendarId) ?? {};
  const participants = othersAmong(app, everyoneAt(row));
  return { title: subject || name, activityId: '', companyId, companyName: nameOf(app, companyId), participants, calendarId };
}
const nameOf = ({ store }: App, companyId: string): string => accountWith(store, companyId)?.name ?? '';

/** The guests by name, without the user. */
function othersAmong(app: App, guests: readonly { name: string; email: string }[]): { name: string }[] {
  const own = _ownMailIdentity(app.loadConfig()).emails;
  const others = guests.filter(({ email }) => !own.includes(email.toLowerCase()));
  return others.map((guest) => ({ name: calledIn(app, guest) }));
}

/** What is known of the meeting that a window with this name shows. */
export async function matchOf(app: App, name: string): Promise<Match> {
  // Whoever is in two meetings at once is in two different ones.
  const live = await app.store.find('detected_meeting', { state: 'live' });
  const taken = new Set(live.flatMap(({ activityId, calendarId = '' }) => [activityId, calendarId]));
  const onBooks = await ownMeetingsBetween(app, app.now() - late, app.now() + early);
  const rows = await onCalendar(app, taken);
  // A link names its meeting, whatever else is on at that time.
  const linked = rows.find(({ url }) => codeIn(name) !== '' && codeIn(url) === codeIn(name));
  // What comes a while after a meeting was over is another call.
  const isOver = ({ status, completedAt = '' }: Activity): boolean =>
    status === 'cancelled' || (status === 'done' && app.now() - Date.parse(completedAt) > reopened);
  const activities = onBooks.filter((one) => !isOver(one) && !taken.has(one.id) && (!linked || isSame(one, linked)));
  const candidates = activities.map((one) => ({
    one,
    subject: one.subject ?? '',
    span: windowOf(one),
    link: one.joinUrl || one.meetingUrl || '',
    about: [nameOf(app, accountOf(one)), ..._meetInvitedList(one).map(({ name: called }) => called)],
  }));
  const activity = nowOn(app, name, candidates);
  if (!activity) {
    const booked = new Set(onBooks.map(({ meetingStart = '' }) => Date.parse(meetingStart)));
    return fromCalendar(app, name, linked ? [linked] : rows.filter(({ startsAt = '' }) => !booked.has(Date.parse(startsAt))));
  }
  const companyId = accountOf(activity);
  return {
    title: activity.subject || name,
    activityId: activity.id,
    companyId,
    companyName: nameOf(app, companyId),
    participants: othersAmong(
      app,
      _meetInvitedList(activity).filter((guest) => guest.name),
    ),
  };
}
