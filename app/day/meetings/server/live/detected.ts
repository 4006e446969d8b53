import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { tellShell } from '#core/server/tell-shell.ts';
import { newId } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { accountWith } from '#book/companies/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { startingBetween } from '#day/calendar/server/door.ts';
import { placeOn } from '#day/calendar/shared/activity-routes.ts';
import { everyoneAt, type Meeting } from '#day/calendar/shared/meeting.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { DetectedMeeting, MeetingEnd, MeetingNotice, MeetingOffer, No, Observed, WatchStatus } from '../../shared/detected.ts';
import { windowOf, type Span } from '../../shared/log.ts';
import { meetingLog } from '../door.ts';
import { accountOf } from '../log/log.ts';
import { ownMeetingsBetween } from '../log/meetings-between.ts';
import { partnersFor } from '../prep/candidates.ts';
import { type Attendance, _meetAttendance, _meetInvitedList, _meetMergeAttendees } from './attendance.ts';

const minute = 60_000;
const hour = 60 * minute;
/** A window that opens this long before a meeting's start, or after, belongs to it. */
const early = 20 * minute;
const late = 3 * hour;
/** A window that opens again this soon is still the same meeting. */
const reopened = 15 * minute;
/** For so long a no holds for a window whose title names no meeting: "Zoom Meeting" may be any. */
const unnamedNo = 12 * hour;
const system = { actor: 'system', reason: 'a live meeting' };

export const minutesOf = ({ startedAt, endedAt, seenAt }: DetectedMeeting): number =>
  Math.max(0, Math.floor((Date.parse(endedAt ?? seenAt) - Date.parse(startedAt)) / minute));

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

export interface LiveWatch {
  /** Takes in what the desktop shell saw. */
  observe(notice: MeetingNotice): Promise<Observed>;
  decline(no: No): Promise<boolean>;
  confirm(sessionId: string, log: boolean): Promise<{ logged: boolean } | null>;
  /** The user recorded it. Gives what is known of it. */
  recorded(sessionId: string): Promise<DetectedMeeting | null>;
  status(): RecentStatus | undefined;
}
type Match = Pick<DetectedMeeting, 'title' | 'activityId' | 'companyId' | 'companyName' | 'participants' | 'calendarId'>;
type RecentStatus = Omit<WatchStatus, 'state'> & { at: string };

export const liveWatch: Service<LiveWatch> = service('the watch for live meetings');

export function makeLiveWatch(app: App): LiveWatch {
  const { store } = app;
  let lastStatus: RecentStatus | undefined;
  const iso = (): string => new Date(app.now()).toISOString();
  const change = (id: string, fields: Partial<DetectedMeeting>): Promise<DetectedMeeting | null> =>
    store.patch('detected_meeting', id, fields, system);

  /**
   * The meeting that is on now: the one that the window names, else the one whose start is nearest. A window whose title has
   * nothing in common with a meeting, its people or its account shows another call.
   */
  function nowOn<One extends { subject?: string }>(
    all: readonly One[],
    name: string,
    spanOf: (one: One) => Span | null,
    linkOf: (one: One) => string | undefined,
    aboutOf: (one: One) => readonly string[],
  ): One | undefined {
    const code = codeIn(name);
    const own = wordsIn(ownName(app.loadConfig()));
    const telling = code ? [] : wordsIn(name).filter((word) => !own.includes(word));
    const isAbout = (one: One): boolean => {
      const about = new Set(wordsIn([one.subject ?? '', ...aboutOf(one)].join(' ')));
      return !telling.length || !about.size || telling.some((word) => about.has(word));
    };
    const isNamed = (one: One): boolean =>
      code ? codeIn(linkOf(one)) === code : Boolean(name) && one.subject?.trim().toLowerCase() === name.toLowerCase();
    const isOther = (one: One): boolean => Boolean(code && codeIn(linkOf(one))) && !isNamed(one);
    const apart = (one: One): number => Math.abs((spanOf(one)?.start ?? 0) - app.now());
    return all
      .filter((one) => (spanOf(one)?.end ?? 0) > app.now() - early && !isOther(one) && (isNamed(one) || isAbout(one)))
      .toSorted((a, b) => Number(isNamed(b)) - Number(isNamed(a)) || apart(a) - apart(b))[0];
  }
  const [opensFrom, opensTo] = [(): number => app.now() - late, (): number => app.now() + early];

  /** A meeting that stands on the calendar alone, with whom it is with as far as that is known. */
  async function fromCalendar(name: string, onBooks: readonly Activity[], taken: ReadonlySet<string>): Promise<Match> {
    const booked = new Set(onBooks.map(({ meetingStart = '' }) => Date.parse(meetingStart)));
    const rows = (await startingBetween(store, 'meeting', opensFrom(), opensTo())).filter(
      ({ id, source, loggedAs, startsAt = '' }) => source === 'outlook' && !loggedAs && !taken.has(id) && !booked.has(Date.parse(startsAt)),
    );
    const spanOfRow = ({ startsAt = '', endsAt = '' }: Meeting): Span | null => windowOf({ meetingStart: startsAt, meetingEnd: endsAt });
    const aboutRow = (one: Meeting): string[] => [
      one.rec?.name ?? '',
      ...everyoneAt(one).map(({ name: called, email }) => called || email),
    ];
    const row = nowOn(rows, name, spanOfRow, ({ url }) => url, aboutRow);
    if (!row) return { title: name, activityId: '', companyId: '', companyName: '', participants: [] };
    const { subject, id: calendarId } = row;
    const rec = row.isPrivate ? undefined : row.rec;
    const companyId = rec?.type === 'contact' ? firstText(store.get('contact', rec.id) ?? {}, 'companyId', 'partnerId') : (rec?.id ?? '');
    const own = new Set(_ownMailIdentity(app.loadConfig()).emails);
    const participants = everyoneAt(row)
      .filter(({ email }) => !own.has(email.toLowerCase()))
      .map(({ name: called, email }) => ({ name: called || email }));
    return { title: subject || name, activityId: '', companyId, companyName: nameOf(companyId), participants, calendarId };
  }
  const nameOf = (companyId: string): string => accountWith(store, companyId)?.name ?? '';

  async function matchOf(name: string): Promise<Match> {
    // Whoever is in two meetings at once is in two different ones.
    const live = await store.find('detected_meeting', { state: 'live' });
    const taken = new Set(live.flatMap(({ activityId, calendarId = '' }) => [activityId, calendarId]));
    const onBooks = await ownMeetingsBetween(app, opensFrom(), opensTo());
    // What comes a while after a meeting was over is another call.
    const isOver = ({ status, completedAt = '' }: Activity): boolean =>
      status === 'cancelled' || (status === 'done' && app.now() - Date.parse(completedAt) > reopened);
    const activities = onBooks.filter((one) => !isOver(one) && !taken.has(one.id));
    const aboutActivity = (one: Activity): string[] => [nameOf(accountOf(one)), ..._meetInvitedList(one).map(({ name: called }) => called)];
    const activity = nowOn(activities, name, windowOf, ({ joinUrl, meetingUrl }) => joinUrl || meetingUrl, aboutActivity);
    if (!activity) return fromCalendar(name, onBooks, taken);
    const companyId = accountOf(activity);
    return {
      title: activity.subject || name,
      activityId: activity.id,
      companyId,
      companyName: nameOf(companyId),
      participants: _meetInvitedList(activity).flatMap(({ name: called }) => (called ? [{ name: called }] : [])),
    };
  }

  async function isDeclined({ app: program, windowTitle }: Pick<DetectedMeeting, 'app' | 'windowTitle'>): Promise<boolean> {
    const isNamed = Boolean(nameIn(windowTitle));
    const noes = await store.find('detected_meeting', { declined: true });
    return noes.some(
      (one) =>
        one.app === program &&
        one.titles.includes(windowTitle) &&
        (isNamed || app.now() - Date.parse(one.endedAt ?? one.seenAt) < unnamedNo),
    );
  }

  /** The same meeting, when its window only went for a while or either program was started anew. */
  async function sameAs(program: string, windowTitle: string): Promise<DetectedMeeting | undefined> {
    const known = [
      ...(await store.find('detected_meeting', { state: 'live' })),
      ...(await store.find('detected_meeting', { state: 'pending' })),
    ];
    const isRecent = ({ endedAt }: DetectedMeeting): boolean => !endedAt || app.now() - Date.parse(endedAt) < reopened;
    const name = nameIn(windowTitle);
    const isSame = (one: DetectedMeeting): boolean => one.windowTitle === windowTitle || (name !== '' && nameIn(one.windowTitle) === name);
    return known.find((one) => one.app === program && isSame(one) && isRecent(one));
  }

  async function begin(program: string, windowTitle: string): Promise<DetectedMeeting> {
    const match = await matchOf(nameIn(windowTitle));
    const seen = { app: program, windowTitle, startedAt: iso(), seenAt: iso(), state: 'live' } as const;
    return store.put('detected_meeting', { id: newId('Live-'), ...seen, titles: [windowTitle], ...match }, system);
  }

  async function open(program: string, windowTitle: string): Promise<Observed> {
    const known = await sameAs(program, windowTitle);
    if (known) await change(known.id, { state: 'live', seenAt: iso(), endedAt: undefined } as object);
    const declined = known?.declined || (await isDeclined({ app: program, windowTitle }));
    const meeting = known ?? (await begin(program, windowTitle));
    const { id: sessionId, title, activityId, companyId, companyName, participants, calendarId } = meeting;
    const offer: MeetingOffer = {
      sessionId,
      app: program,
      title,
      windowTitle,
      activityId,
      companyId,
      companyName,
      participants,
      onCalendar: Boolean(calendarId),
    };
    const isOffered = !declined && !meeting.recorded && app.loadConfig().meetingRecordOffer !== false;
    // Refused in another window or on another day, it is not offered to a page that asks for itself either.
    if (declined && !meeting.declined) await change(sessionId, { declined: true });
    return { ok: true, sessionId, ...(isOffered && { offer }) };
  }

  async function rename(sessionId: string, windowTitle: string): Promise<Observed> {
    const meeting = store.get('detected_meeting', sessionId);
    if (!meeting) return { ok: true };
    const title = nameIn(windowTitle) || meeting.title;
    await change(sessionId, { windowTitle, title, titles: [...new Set([...meeting.titles, windowTitle])], seenAt: iso() });
    return { ok: true, renamed: { sessionId, title } };
  }

  /**
   * Who came, as the activity's guests. A name in a window may be a namesake's: whoever was not invited and works
   * elsewhere is put down by name alone, and neither gets the thank-you nor has the meeting on their own account.
   */
  async function withThoseWhoCame(attendance: Attendance, activity: Activity): Promise<unknown[]> {
    const account = accountOf(activity);
    const places = [account, ...(await partnersFor(app, account)).map(({ id }) => id)];
    const attended = attendance.attended.map((one) => {
      const isSure = !account || one.invited || places.includes(one.companyId ?? '');
      return isSure ? one : { ...one, contactId: '' };
    });
    return _meetMergeAttendees(activity.attendees, { attended });
  }

  /** Writes who came and when it really was onto the activity, and logs that as held. */
  async function logHeld(meeting: DetectedMeeting, activity: Activity, via: 'auto' | 'user' | 'recording'): Promise<void> {
    const attendance = _meetAttendance(meeting, activity);
    const seen = attendance?.attended.length ? { attendees: await withThoseWhoCame(attendance, activity) } : {};
    // Whoever lost the line and came back began when they first came.
    const { startedAt: first = '' } = activity;
    const isBack = Date.parse(first) > opensFrom() && first < meeting.startedAt;
    const startedAt = isBack ? first : meeting.startedAt;
    const known = (await store.patch('activity', activity.id, { startedAt, ...seen }, system)) ?? activity;
    await app.use(meetingLog).markHeld(known, { via, at: meeting.endedAt ?? iso() });
  }

  /** A meeting that was not on the books gets its place on the timeline. */
  async function logNew(meeting: DetectedMeeting, via: 'auto' | 'user' | 'recording'): Promise<void> {
    const { id, app: program, title, startedAt, endedAt = iso(), calendarId = '' } = meeting;
    const row = calendarId ? store.get('meeting', calendarId) : null;
    const attendance = _meetAttendance(meeting, null);
    const accounts = new Set(attendance?.attended.flatMap((one) => (one.colleague || !one.companyId ? [] : [one.companyId])));
    // The people who came tell whose meeting it was, when all are of one account.
    const companyId = meeting.companyId || (accounts.size === 1 ? [...accounts][0] : '') || '';
    const start = new Date(startedAt);
    const activity = store.put(
      'activity',
      {
        id: newId('Act-'),
        activityType: 'online_meeting',
        subject: title || `${program} call`,
        date: startedAt,
        dueDate: localDay(start),
        meetingStart: startedAt,
        meetingEnd: endedAt,
        meetingTime: [start.getHours(), start.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':'),
        source: 'meeting-watch',
        ...(row && { attendees: everyoneAt(row), ...(row.uid && { icsUid: row.uid }) }),
        ...(companyId && placeOn(accountWith(store, companyId)?.type ?? 'company', { id: companyId })),
      },
      system,
    );
    // Claimed in the same turn, so that two windows log it once.
    void change(id, { state: 'logged', companyId });
    const made = await activity.catch(async (error: unknown) => {
      await change(id, { state: 'pending' });
      throw error;
    });
    await change(id, { activityId: made.id });
    // The meeting log would put it there again.
    if (row) await store.patch('meeting', row.id, { loggedAs: made.id }, system);
    await logHeld(meeting, made, via);
  }

  async function end(sessionId: string, at: string): Promise<MeetingEnd | undefined> {
    const open = store.get('detected_meeting', sessionId);
    if (open?.state !== 'live') return undefined;
    const activity = open.activityId ? store.get('activity', open.activityId) : null;
    // Colleagues alone are no business of the timeline, and nobody need be asked about what stands on the calendar.
    const isInternal = open.calendarId && !open.companyId;
    const state = activity || open.recorded || open.companyId ? 'logged' : isInternal ? 'dropped' : 'pending';
    const meeting = (await change(sessionId, { endedAt: at, state })) ?? open;
    if (activity) await logHeld(meeting, activity, 'auto');
    else if (state === 'logged') await logNew(meeting, open.recorded ? 'recording' : 'auto');
    const { app: program, title, companyId, companyName } = meeting;
    const outcome = { logged: state === 'logged', pending: state === 'pending' };
    return { sessionId, app: program, title, ...outcome, companyId, companyName, durationMin: minutesOf(meeting) };
  }

  /** Ends what went while the app was closed, or while nobody heard of it. */
  async function takeStatus(status: Omit<WatchStatus, 'state'>): Promise<void> {
    const { screen, windows, titled, live, sessions, ocr } = status;
    lastStatus = { screen, windows, titled, live, sessions, ocr, at: iso() };
    for (const { id, seenAt } of await store.find('detected_meeting', { state: 'live' })) {
      if (sessions.includes(id)) await change(id, { seenAt: iso() });
      else await end(id, seenAt);
    }
  }

  return {
    status: () => lastStatus,
    async observe(notice) {
      if (notice.state === 'open') return open(notice.app, notice.title);
      if (notice.state === 'title') return rename(notice.sessionId, notice.title);
      if (notice.state === 'status') {
        await takeStatus(notice);
        return { ok: true };
      }
      const ended = await end(notice.sessionId, notice.at);
      return { ok: true, ...(ended && { ended }) };
    },
    async decline({ sessionId, scope = 'meeting' }) {
      const meeting = store.get('detected_meeting', sessionId);
      // Two windows may show one offer.
      const isNew = scope === 'meeting' && meeting && !meeting.declined;
      if (isNew) await change(sessionId, { declined: true });
      const saved = await app.saveConfig(({ meetingNoes = 0, meetingRecordOffer }) => {
        const noes = isNew ? meetingNoes + 1 : meetingNoes;
        return { meetingNoes: noes, meetingRecordOffer: meetingRecordOffer !== false && scope !== 'always' && noes < 2 };
      });
      return saved.meetingRecordOffer !== false;
    },
    async confirm(sessionId, log) {
      const meeting = store.get('detected_meeting', sessionId);
      if (!meeting) return null;
      if (meeting.state === 'pending' && log) await logNew(meeting, 'user');
      else if (meeting.state === 'pending') await change(sessionId, { state: 'dropped' });
      return { logged: store.get('detected_meeting', sessionId)?.state === 'logged' };
    },
    async recorded(sessionId) {
      const meeting = await change(sessionId, { recorded: true });
      if (!meeting) return null;
      await app.saveConfig({ meetingNoes: 0 });
      if (meeting.state === 'pending') await logNew(meeting, 'recording');
      return store.get('detected_meeting', sessionId);
    },
  };
}

/** Hears nothing back: the system's own question shows, and takes effect at the next start. */
export function askForScreen(): void {
  tellShell({ __zvAskScreen: 1 });
}
