import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { card } from '#core/page/kit.ts';
import { touches } from '#core/page/panels.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { ackMeeting } from '#day/calendar/shared/reminders.ts';
import { type DayEntry, type DayKind, type DaySummary, type SentRow, startDay } from '../../shared/day.ts';
import type { ViewState } from '../../shared/view.ts';
import { agendaRows, metricBoxes, unreadView } from '../home/pieces.ts';
import { loadHome } from '../home/home.ts';
import { onAnswer } from '../stage/openers.ts';
import { done, isShown, render, show } from '../stage/stage.ts';
import { addView, ST } from '../stage/state.ts';

interface DayView extends ViewState {
  view: 'day';
  date: string;
  only: DayKind | '';
  d?: DaySummary;
  error?: string;
}
const current = (): DayView | undefined => (ST.cur?.view === 'day' ? (ST.cur as DayView) : undefined);

async function readDay(date: string, only: DayKind | '', said: string): Promise<DayView> {
  const answer = await ask(startDay, { date });
  return { view: 'day', date, only, said, ...(answer.ok ? { d: answer } : { error: answer.error }) };
}

/** Shows one kind of entry alone, or all of them again; on the home page, those of today. */
export async function _zvsDayOnly(kind: DayKind): Promise<void> {
  const shown = current();
  if (shown) {
    shown.only = shown.only === kind ? '' : kind;
    return render();
  }
  const from = ST.cur;
  const day = await readDay('', kind, 'today');
  if (ST.cur === from) show(day);
}

/** The day that shows follows what is written in any window. */
export async function followDay(changed: Set<string>): Promise<void> {
  const shown = current();
  if (!shown?.d || !isShown() || !touches(changed, ['activity'])) return;
  const answer = await ask(startDay, { date: shown.date });
  if (!answer.ok || current() !== shown) return;
  shown.d = answer;
  render();
}

/** A meeting that is over is taken off the day. */
export async function _zvsMeetDone(press: Event, id: string): Promise<void> {
  press.stopPropagation();
  const shown = current();
  const answer = await ask(ackMeeting, { id, action: 'done' });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'That was not saved', msg: answer.error });
  if (!shown) return loadHome();
  const day = await readDay(shown.date, shown.only, shown.said ?? '');
  if (current() === shown) done(day);
}

export function _zvsLink(address: string): void {
  if (/^https?:/i.test(address)) window.open(address, '_blank', 'noopener');
}

const longDay = localFormat(undefined, { weekday: 'long', month: 'long', day: 'numeric' });
const clock = localFormat(undefined, { hour: 'numeric', minute: '2-digit' });

function mailEntry({ at, subject, to, company, ref }: SentRow): DayEntry {
  const sub = [`To ${to || '?'}`, company].filter(Boolean).join(' · ');
  return { of: 'emails', kind: 'Sent', time: at ? clock.format(new Date(at)) : '', title: subject, sub, ...(ref && { ref }) };
}

onAnswer('day', ({ date }, said) => readDay(date, '', said));
addView<DayView>('day', {
  draw({ d, only, said, error }) {
    if (!d) return unreadView(error ?? 'The day could not be read.', said);
    const entries = only === 'emails' ? d.sent.map(mailEntry) : only ? d.items.filter(({ of }) => of === only) : d.items;
    const counts = d.metrics.map((box) => ({ ...box, on: box.go === only }));
    return html`<h1 class="zvs-title">${longDay.format(new Date(`${d.date}T12:00`))}</h1>${metricBoxes(counts)}${card({ title: 'The day', body: agendaRows(entries, 99, only === 'emails' ? 'No mail went out.' : undefined) })}`;
  },
});
