/** Shows in the reader what the open mail announces: a meeting, or an event to keep. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openMenu } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { clockText } from '#book/records/shared/time-of-day.ts';
import { accountKey } from '#mail/composer/shared/compose.ts';
import { localClock } from '../../shared/activity-days.ts';
import { createActivity, updateActivity } from '../../shared/activity-routes.ts';
import {
  type AskedChange,
  type EventCandidate,
  foundInMail,
  type MailMeeting,
  type ProposedTime,
  takeChange,
} from '../../shared/events.ts';
import { momentOf, zoneIn } from '../../shared/written-time.ts';
import { savedToast } from '../activities/new-time.ts';
import { _evtAddToCal, _evtFmtWhen } from './event.ts';

interface Found {
  id: string;
  meeting: MailMeeting | null;
  events: EventCandidate[];
  proposed?: ProposedTime | undefined;
  asked?: AskedChange | undefined;
}
let last: Found = { id: '', meeting: null, events: [] };

/** The meeting that the open mail invites to. */
export const meetingInMail = (): MailMeeting | null => (last.id === on._inboxOpenMsgId ? last.meeting : null);

declare module '#core/page/handlers.ts' {
  interface Handlers {
    readonly _inboxMeetCand: MailMeeting | null;
  }
}
Object.defineProperty(window, '_inboxMeetCand', { get: meetingInMail, enumerable: true });

/** When it is on this computer's clock, whichever zone the mail names. */
function hereAt({ startsAt, endsAt, timezone = '' }: Pick<MailMeeting, 'startsAt' | 'endsAt'> & { timezone?: string }): {
  startsAt: string;
  endsAt: string;
} {
  const here = (time: string): string => {
    const moment = new Date(momentOf(time, zoneIn(timezone)));
    return time.includes('T') && !Number.isNaN(moment.getTime()) ? `${localDay(moment)}T${localClock(moment)}` : time;
  };
  return { startsAt: here(startsAt), endsAt: here(endsAt) };
}

function askedHtml({ startsAt = '', endsAt = '' }: AskedChange): Html {
  const label = startsAt ? `Move the meeting to ${_evtFmtWhen(hereAt({ startsAt, endsAt }))}` : 'Call the meeting off';
  const press = button({ label, icon: 'calendarday', small: true, kind: 'line', press: call('_inboxTakeChange') });
  return html`${press}<p class="sm muted">This email isn’t from the meeting’s organizer.</p>`;
}

function foundHtml({ meeting, events, proposed, asked }: Found): Html | '' {
  if (asked) return askedHtml(asked);
  if (proposed) {
    const label = `Move the meeting to ${_evtFmtWhen(hereAt(proposed))}`;
    return button({ label, icon: 'calendarday', small: true, kind: 'line', press: call('_inboxTakeProposed') });
  }
  if (meeting) {
    const label = `${meeting.kind} · ${_evtFmtWhen(hereAt(meeting))}`;
    return button({ label, icon: 'calendarday', small: true, kind: 'line', press: call('_inboxMeetMenu', element) });
  }
  const [first] = events;
  if (!first) return '';
  const label = events.length > 1 ? `${events.length} events in this email` : `Save event: ${first.name} · ${_evtFmtWhen(first)}`;
  return button({ label, icon: 'calendar', small: true, kind: 'line', press: call('_inboxEventsPick') });
}

export async function showFound(): Promise<void> {
  const id = on._inboxOpenMsgId;
  if (!id) return;
  if (last.id !== id) {
    const answer = await ask(foundInMail, { id });
    if (on._inboxOpenMsgId !== id) return;
    last = answer.ok ? { ...answer, id } : { id, meeting: null, events: [] };
  }
  const place = document.querySelector<HTMLElement>(':is(#inboxMsgPane, #inbReadPane) .reader-found');
  if (!place) return;
  place.innerHTML = html`${foundHtml(last)}`.text;
  place.hidden = !place.firstElementChild;
}

/** Does with a meeting what the open mail says, though its organizer didn't write it. */
export async function _inboxTakeChange(): Promise<void> {
  const { id, asked } = last;
  if (!asked) return;
  const answer = await ask(takeChange, { id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The meeting was not changed', msg: answer.error });
  on.showToast({ kind: 'success', title: asked.startsAt ? 'Meeting moved' : 'Meeting called off' });
  last = { id, meeting: null, events: [] };
  void showFound();
}

/** Moves the user's meeting to the time that the open mail proposes; its guests are told with a press more. */
export async function _inboxTakeProposed(): Promise<void> {
  const { proposed } = last;
  if (!proposed) return;
  const { activityId, startsAt: meetingStart, endsAt: meetingEnd } = proposed;
  const start = new Date(meetingStart);
  const updates = { dueDate: localDay(start), meetingTime: localClock(start), meetingStart, meetingEnd };
  const answer = await ask(updateActivity, { action: 'update', activityId, updates });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The meeting was not moved', msg: answer.error });
  on.showToast(savedToast('Meeting moved', answer.activity));
  last = { id: last.id, meeting: null, events: [] };
  void showFound();
}

export const _inboxEventsPick = (): unknown => on._evtPickOpen(last.events);

export function _inboxMeetMenu(pressed: HTMLElement): void {
  const { url = '' } = meetingInMail() ?? {};
  const join =
    URL.parse(url)?.protocol === 'https:'
      ? [{ label: 'Join', icon: 'external' as const, run: () => window.open(url, '_blank', 'noopener') }]
      : [];
  openMenu(
    pressed,
    [
      { label: 'Put on the Activities calendar', icon: 'activity', run: _meetAddToActivities },
      { label: 'Add to your calendar app', icon: 'calendarday', run: _meetIcsDownload },
      ...join,
    ],
    'This meeting',
  ).id = 'zvMeetCalPop';
}

const closePop = (): void => document.getElementById('zvMeetCalPop')?.remove();

export async function _meetAddToActivities(): Promise<void> {
  closePop();
  const meeting = meetingInMail();
  if (!meeting?.startsAt) return;
  const { subject, kind, url, timezone, invite, later = [] } = meeting;
  // Most mail is read in the list of all of it, where no account is open but the mail's own.
  const companyId = on._inboxOpenAccount() || accountKey(on._inboxOpenMsgObj?.companyId);
  const put = ({ startsAt, endsAt, when }: Pick<MailMeeting, 'startsAt' | 'endsAt' | 'when'>, zone: string, own: object = {}) => {
    const meetingStart = momentOf(startsAt, zone);
    const start = new Date(meetingStart);
    return ask(createActivity, {
      action: 'create',
      activity: {
        activityType: 'meeting',
        subject: subject || kind || 'Meeting',
        dueDate: localDay(start),
        meetingTime: startsAt.includes('T') ? localClock(start) : '',
        meetingStart,
        meetingEnd: endsAt && momentOf(endsAt, zone),
        meetingUrl: url,
        meetingWhen: when,
        status: 'open',
        date: new Date().toISOString(),
        description: [kind, when, url && `Join: ${url}`].filter(Boolean).join('\n'),
        ...(companyId && { companyId }),
        // With these the invitation can be answered from the calendar.
        ...invite,
        ...own,
      },
    });
  };
  const answer = await put(meeting, zoneIn(timezone));
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not add', msg: answer.error || 'create failed' });
  let further = 0;
  // The mail's own "When" names the first date.
  for (const { startsAt, endsAt, ...own } of later) if ((await put({ startsAt, endsAt, when: '' }, '', own)).ok) further += 1;
  const { dueDate, meetingTime: time } = answer.activity;
  const dates = further ? `, and ${counted(further, 'later date')}` : '';
  const msg = `${nearDay(dueDate)}${time && ` at ${clockText(time)}`}${dates} — zovira will remind you 15 minutes before it starts.`;
  const answerIt = invite && { actionLabel: 'Answer invite', onclickJs: call('_zvRsvpOpen', answer.activity.id) };
  on.showToast({ kind: 'success', title: 'On your Activities calendar', msg, ...answerIt });
}

export async function _meetIcsDownload(): Promise<void> {
  closePop();
  const meeting = meetingInMail();
  if (!meeting?.startsAt) return;
  const { subject, kind, startsAt, endsAt, url, when, timezone } = meeting;
  const notes = when ? `${kind || 'Meeting'} · ${when}` : kind;
  await _evtAddToCal({ name: subject || kind || 'Meeting', startsAt, endsAt, url, when, timezone, notes });
}
