/** Reminds of meetings that are about to begin, in the page and on the desktop. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { ackMeeting, remindMinutes, type Upcoming, upcomingMeetings } from '../../shared/reminders.ts';

const windowId = 'zvMeetRemind';

const titleOf = ({ kind, minutesToStart }: Upcoming): string =>
  `${kind || 'Meeting'}${minutesToStart > 0 ? ` in ${minutesToStart} min` : ' — starting now'}`;

/** The meeting that the open reminder is about. */
let shown = '';

export function _zvMeetRemindModal(meeting: Upcoming): void {
  const { id, subject, when, url } = meeting;
  shown = id;
  const canJoin = /^https?:$/.test(URL.parse(url)?.protocol ?? '');
  // It stands beside what the user is writing, and takes nothing from them.
  on.showToast({
    id: windowId,
    kind: 'info',
    persistent: true,
    title: titleOf(meeting),
    msg: [subject, when].filter(Boolean).join(' · '),
    actions: [
      ...(canJoin ? [{ label: 'Join', js: call('_zvMeetJoin', id, url) }] : []),
      { label: 'In 5 minutes', js: call('_zvMeetAck', id, 'snoozed') },
      { label: 'Dismiss', js: call('_zvMeetAck', id, 'dismissed') },
    ],
    onDismiss: () => void _zvMeetAck(id, 'dismissed'),
  });
}

export async function _zvMeetAck(id: string, action: 'snoozed' | 'dismissed'): Promise<void> {
  on.dismissToast(windowId);
  await ask(ackMeeting, { id, action });
}

export function _zvMeetJoin(id: string, url: string): void {
  window.open(url, '_blank', 'noopener');
  void _zvMeetAck(id, 'dismissed');
}

async function notify(meeting: Upcoming): Promise<void> {
  if (!('Notification' in window) || Notification.permission === 'denied') return;
  if (Notification.permission === 'default' && (await Notification.requestPermission()) !== 'granted') return;
  const { id, subject, when, url } = meeting;
  const notice = new Notification(titleOf(meeting), { body: [subject, when].filter(Boolean).join('\n'), silent: false, tag: id });
  notice.addEventListener('click', () => {
    window.focus();
    if (/^https?:$/.test(URL.parse(url)?.protocol ?? '')) window.open(url, '_blank', 'noopener');
  });
}

/** Windows that were opened together ask in the same moment: each waits its turn, and finds what the one before has told. */
export function _zvMeetRemindPoll(): Promise<void> {
  return navigator.locks.request('zovira-meeting-reminder', remind);
}

/** One reminder at a time. Whoever went into their meeting without closing it must still hear of the next. */
async function remind(): Promise<void> {
  if (on._zvUiMode() === 'life') return;
  const answer = await ask(upcomingMeetings, { withinMin: remindMinutes });
  if (!answer.ok) return;
  const due = answer.meetings.find(({ needRemind }) => needRemind);
  const open = document.getElementById(windowId);
  const current = open && answer.meetings.find(({ id }) => id === shown);
  if (current && (current.minutesToStart > 0 || !due)) {
    const title = open.querySelector('.toast-title');
    if (title) title.textContent = titleOf(current);
    return;
  }
  if (!due) return on.dismissToast(windowId);
  // Marked first, so that it can't come back every minute.
  const marked = ask(ackMeeting, { id: due.id, action: 'reminded' });
  _zvMeetRemindModal(due);
  // The user may be asked first whether the page may notify, which takes as long as they like.
  void notify(due).catch(() => {});
  await marked;
}

const minute = 60_000;

export function remindOfMeetings(): void {
  setInterval(() => void on._zvMeetRemindPoll(), minute);
}
