import { ask } from '#core/page/ask.ts';
import { html, type Html } from '#core/page/html.ts';
import { localClock } from '../../shared/activity-days.ts';
import { isOver } from '#book/notes/shared/activity.ts';
import { activityList, busyTimes, type BusyEvent } from '../../shared/activity-routes.ts';
import { _isMeetingType } from '../../shared/activity-types.ts';
import { type Slot, slotOf } from '../../shared/slot.ts';

export function valueOf(id: string): string {
  return (document.getElementById(id) as HTMLInputElement | null)?.value.trim() ?? '';
}

/** When the meeting in the form is; null without both a day and a time. */
export function newSlot(): Slot | null {
  return slotOf(valueOf('actNewDue'), valueOf('actNewTime'), Number(valueOf('actNewDur')));
}

const clock = (time: string): string => localClock(new Date(time));

/** What the user has on a day in the app itself: a visitor may have booked it, and no other calendar know of it. */
async function ownMeetings(day: string, except: string): Promise<BusyEvent[]> {
  const answer = await ask(activityList, { from: day, to: day });
  return (answer.ok ? answer.activities : []).flatMap((activity) => {
    const { id, subject = '', meetingStart = '', meetingEnd, allDay = false } = activity;
    const start = Date.parse(meetingStart);
    const end = new Date(Date.parse(meetingEnd ?? '') || start + 30 * 60_000);
    return start && id !== except && !isOver(activity)
      ? { summary: subject, start: meetingStart, end: end.toISOString(), free: false, allDay }
      : [];
  });
}

/** The last time that was asked about on each line. */
const asked = new WeakMap<HTMLElement, Slot | null>();

/** Says on a line of a form whether a time is free; without a connected calendar only what it clashes with. The meeting `except` is the form's own. */
export async function showConflicts(line: HTMLElement, day: string, slot: Slot | null, except = ''): Promise<void> {
  asked.set(line, slot);
  const [answer, own] = slot ? await Promise.all([ask(busyTimes, { from: day, to: day }), ownMeetings(day, except)]) : [];
  if (asked.get(line) !== slot) return;
  line.hidden = true;
  if (!slot || !answer?.ok || !own) return;
  const overlaps = ({ free, allDay, start, end }: BusyEvent): boolean =>
    !free && !allDay && Date.parse(start) < slot.end.getTime() && Date.parse(end) > slot.start.getTime();
  const nameOf = ({ summary, start }: BusyEvent): string => `${summary}|${Date.parse(start)}`;
  const clashes = [...new Map([...answer.events, ...own].filter(overlaps).map((event) => [nameOf(event), event])).values()];
  line.hidden = !answer.configured && !clashes.length;
  const isFree = !clashes.length && !answer.errors.length;
  line.className = `full time-check ${isFree ? 'free' : 'soon'}`;
  line.innerHTML = (isFree ? html`✓ No conflicts on your calendar` : doubt(clashes)).text;
}

/** What speaks against a time; without a clash, a calendar that could not be read. */
function doubt(clashes: readonly BusyEvent[]): Html {
  if (!clashes.length) return html`Your calendar could not be read just now: it may hold a conflict`;
  const named = clashes
    .slice(0, 2)
    .map(({ summary, start, end }, at) => html`${at > 0 && ', '}<b>${summary}</b> (${clock(start)}–${clock(end)})`);
  return html`⚠ Conflicts with ${named}${clashes.length > 2 && ` +${clashes.length - 2} more`}`;
}

export async function _actCalConflictCheck(): Promise<void> {
  const line = document.getElementById('actCalConflict');
  if (line) await showConflicts(line, valueOf('actNewDue'), _isMeetingType(valueOf('actNewType')) ? newSlot() : null);
}
