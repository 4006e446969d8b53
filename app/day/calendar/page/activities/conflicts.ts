import { ask } from '#core/page/ask.ts';
import { html } from '#core/page/html.ts';
import { localClock } from '../../shared/activity-days.ts';
import { busyTimes, type BusyEvent } from '../../shared/activity-routes.ts';
import { type Slot, slotOf } from '../../shared/slot.ts';

export function valueOf(id: string): string {
  return (document.getElementById(id) as HTMLInputElement | null)?.value.trim() ?? '';
}

/** When the meeting in the form is; null without both a day and a time. */
export function newSlot(): Slot | null {
  return slotOf(valueOf('actNewDue'), valueOf('actNewTime'), Number(valueOf('actNewDur')));
}

const clock = (time: string): string => localClock(new Date(time));

/** Says beside the form whether the time is free on the user's own calendar; nothing where that can't be told. */
export async function _actCalConflictCheck(): Promise<void> {
  const line = document.getElementById('actCalConflict');
  if (!line) return;
  const slot = newSlot();
  const day = valueOf('actNewDue');
  const answer = slot && (await ask(busyTimes, { from: day, to: day }));
  line.hidden = !answer?.ok || !answer.configured;
  if (!slot || !answer?.ok) return;
  const overlaps = ({ free, allDay, start, end }: BusyEvent): boolean =>
    !free && !allDay && Date.parse(start) < slot.end.getTime() && Date.parse(end) > slot.start.getTime();
  const clashes = answer.events.filter(overlaps);
  const named = clashes
    .slice(0, 2)
    .map(({ summary, start, end }, at) => html`${at > 0 && ', '}<b>${summary}</b> (${clock(start)}–${clock(end)})`);
  line.className = clashes.length ? 'full soon' : 'full free';
  line.innerHTML = clashes.length
    ? html`⚠ Conflicts with ${named}${clashes.length > 2 && ` +${clashes.length - 2} more`}`.text
    : '✓ No conflicts on your calendar';
}
