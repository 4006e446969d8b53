import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { tellShell } from '#core/server/tell-shell.ts';
import { newId } from '#core/shared/records.ts';
import type { DetectedMeeting, MeetingEnd, MeetingNotice, MeetingOffer, No, Observed, WatchStatus } from '../../shared/detected.ts';
import { logHeld, logNew, system } from './into-log.ts';
import { matchOf, nameIn, recordOfMeeting, reopened } from './which-meeting.ts';

const minute = 60_000;

export const minutesOf = ({ startedAt, endedAt, seenAt }: DetectedMeeting): number =>
  Math.max(0, Math.floor((Date.parse(endedAt ?? seenAt) - Date.parse(startedAt)) / minute));

/** What it is on the calendar, or on the books. */
const entryOf = ({ activityId, calendarId = '' }: Pick<DetectedMeeting, 'activityId' | 'calendarId'>): string => activityId || calendarId;

export interface LiveWatch {
  /** Takes in what the desktop shell saw. */
  observe(notice: MeetingNotice): Promise<Observed>;
  decline(no: No): Promise<boolean>;
  confirm(sessionId: string, log: boolean): Promise<{ logged: boolean } | null>;
  /** The user recorded it. Gives what is known of it. */
  recorded(sessionId: string): Promise<DetectedMeeting | null>;
  status(): RecentStatus | undefined;
}
type RecentStatus = Omit<WatchStatus, 'state'> & { at: string };

export const liveWatch: Service<LiveWatch> = service('the watch for live meetings');

export function makeLiveWatch(app: App): LiveWatch {
  const { store } = app;
  let lastStatus: RecentStatus | undefined;
  const iso = (): string => new Date(app.now()).toISOString();
  const change = (id: string, fields: Partial<DetectedMeeting>): Promise<DetectedMeeting | null> =>
    store.patch('detected_meeting', id, fields, system);

  const isRecent = ({ endedAt }: DetectedMeeting): boolean => !endedAt || app.now() - Date.parse(endedAt) < reopened;

  /** Whether the user said no to it under a window of the same title. "Zoom Meeting" may be any: there the calendar tells which it is. */
  async function isDeclined(meeting: DetectedMeeting): Promise<boolean> {
    const { app: program, windowTitle } = meeting;
    const entry = entryOf(meeting);
    const isNamed = Boolean(nameIn(windowTitle));
    const noes = await store.find('detected_meeting', { declined: true });
    return noes.some(
      (one) =>
        one.app === program && one.titles.includes(windowTitle) && (isNamed || (entryOf(one) === entry && (entry !== '' || isRecent(one)))),
    );
  }

  /** The same meeting, when its window only went for a while or either program was started anew. */
  async function sameAs(program: string, windowTitle: string): Promise<DetectedMeeting | undefined> {
    const known = [
      ...(await store.find('detected_meeting', { state: 'live' })),
      ...(await store.find('detected_meeting', { state: 'pending' })),
    ];
    const name = nameIn(windowTitle);
    const isSame = (one: DetectedMeeting): boolean => one.windowTitle === windowTitle || (name !== '' && nameIn(one.windowTitle) === name);
    const back = known.find((one) => one.app === program && isSame(one) && isRecent(one));
    // Right after a call that stood nowhere, the next one on the calendar has a window of the same title.
    const isNext = back?.state === 'pending' && !name && entryOf(await matchOf(app, name)) !== '';
    return isNext ? undefined : back;
  }

  async function begin(program: string, windowTitle: string): Promise<DetectedMeeting> {
    const match = await matchOf(app, nameIn(windowTitle));
    const seen = { app: program, windowTitle, startedAt: iso(), seenAt: iso(), state: 'live' } as const;
    return store.put('detected_meeting', { id: newId('Live-'), ...seen, titles: [windowTitle], ...match }, system);
  }

  async function open(program: string, windowTitle: string): Promise<Observed> {
    const known = await sameAs(program, windowTitle);
    if (known) await change(known.id, { state: 'live', seenAt: iso(), endedAt: undefined } as object);
    const meeting = known ?? (await begin(program, windowTitle));
    const declined = meeting.declined || (await isDeclined(meeting));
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

  async function end(sessionId: string, at: string): Promise<MeetingEnd | undefined> {
    const open = store.get('detected_meeting', sessionId);
    if (open?.state !== 'live') return undefined;
    const activity = open.activityId ? store.get('activity', open.activityId) : null;
    // Colleagues alone are no business of the timeline, and nobody need be asked about what stands on the calendar.
    const isWithSomebody = open.companyId || recordOfMeeting(app, open.calendarId);
    const state = activity || open.recorded || isWithSomebody ? 'logged' : open.calendarId ? 'dropped' : 'pending';
    const meeting = (await change(sessionId, { endedAt: at, state })) ?? open;
    if (activity) await logHeld(app, meeting, activity, 'auto');
    else if (state === 'logged') await logNew(app, meeting, open.recorded ? 'recording' : 'auto');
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
      if (meeting.state === 'pending' && log) await logNew(app, meeting, 'user');
      else if (meeting.state === 'pending') await change(sessionId, { state: 'dropped' });
      return { logged: store.get('detected_meeting', sessionId)?.state === 'logged' };
    },
    async recorded(sessionId) {
      const meeting = await change(sessionId, { recorded: true });
      if (!meeting) return null;
      await app.saveConfig({ meetingNoes: 0 });
      // Nobody was asked about one on the calendar: its recording says that it is worth a place on the timeline.
      const isLeftOut = meeting.state === 'dropped' && meeting.calendarId;
      if (meeting.state === 'pending' || isLeftOut) await logNew(app, meeting, 'recording');
      return store.get('detected_meeting', sessionId);
    },
  };
}

/** Hears nothing back: the system's own question shows, and takes effect at the next start. */
export function askForScreen(): void {
  tellShell({ __zvAskScreen: 1 });
}
