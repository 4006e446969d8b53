/** What a day holds of one kind, such as its meetings or the mail that went out, opened by number. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, pill, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { dayCommand } from '../../shared/commands.ts';
import { type DayKind, type DaySummary, type EmailGroup, startDay } from '../../shared/day.ts';
import type { RecordRef } from '../../shared/view.ts';
import type { WalkState } from '../../shared/walkthrough.ts';
import { _zvsLink } from '../views/day.ts';
import { done, render } from '../stage/stage.ts';
import { ST } from '../stage/state.ts';
import { _zvsWizard } from '../stage/walkthroughs.ts';

const key = 'day_items';
const words: Readonly<Record<DayKind, [title: string, none: string]>> = {
  meetings: ['Meetings and calls today', 'No meeting or call today.'],
  events: ['Events today', 'No event today.'],
  tasks: ['Tasks due today', 'Nothing is due.'],
  emails: ['Mail sent today', 'No mail went out today.'],
};

interface Item {
  time: string;
  title: string;
  sub: string;
  ref?: RecordRef | undefined;
  url?: string | undefined;
  past?: boolean | undefined;
  done?: boolean | undefined;
  mail?: true;
}
interface ItemsState extends WalkState {
  go: DayKind;
  rows?: Item[];
  emailGroups?: EmailGroup[];
}
const mine = (): ItemsState | undefined => (ST.cur?.view === 'wiz' && ST.cur.wiz === key ? (ST.cur as ItemsState) : undefined);

const clock = localFormat(undefined, { hour: 'numeric', minute: '2-digit' });

export function itemsOf({ items, sent }: Pick<DaySummary, 'items' | 'sent'>, go: DayKind): Item[] {
  if (go === 'emails')
    return sent.map(({ at, subject, to, company, ref }) => ({
      time: at ? clock.format(new Date(at)) : '',
      title: subject || '(no subject)',
      sub: `To ${to || '?'}${company ? ` · ${company}` : ''}`,
      ref,
      mail: true,
    }));
  const own = items.filter(({ of }) => of === go);
  return [...own.filter(({ past }) => !past), ...own.filter(({ past }) => past)];
}

async function open(given: { go?: DayKind; who?: string }): Promise<void> {
  const wanted = given.go ?? given.who;
  const go = wanted && wanted in words ? (wanted as DayKind) : 'meetings';
  const state: ItemsState = { view: 'wiz', wiz: key, step: 1, said: words[go][0].toLowerCase(), error: '', go };
  done(state);
  const answer = await ask(startDay, { date: '' });
  if (answer.ok) Object.assign(state, { rows: itemsOf(answer, go), ...(go === 'emails' && { emailGroups: answer.emailGroups }) });
  else Object.assign(state, { rows: [], error: on._zvsWizKit.err(answer, 'The day could not be read.') });
  if (mine() === state) render();
}

function itemRow({ at, item: { time, title, sub, past, done: isDone } }: { at: number; item: Item }): Html {
  const look = [isDone && 'done', (isDone || past) && 'muted'].filter(Boolean).join(' ');
  return row({
    mark: html`<span class="zvs-number num muted">${at + 1}</span><span class="zvs-time num ${look}">${time}</span>`,
    title,
    detail: sub,
    press: call('_zvsTlOpen', at),
  });
}

function view({ go, rows, emailGroups = [], error }: ItemsState): Html {
  const kit = on._zvsWizKit;
  const [title, none] = words[go];
  const numbered = (rows ?? []).map((item, at) => ({ at, item }));
  const groups =
    emailGroups.length > 1 && html`<p class="zvs-chips">${emailGroups.map(({ label, n }) => pill(`${label}: ${n}`, 'muted'))}</p>`;
  return html`${kit.head(title, rows?.length ? String(rows.length) : '', [], 1, '_zvsTdStep')}${groups}
    ${error && html`<p class="wiz-error" role="alert">${error}</p>`}
    ${numbered.length > 0 && html`<section class="card">${lateRows(numbered, itemRow, 20)}</section>`}
    ${!numbered.length && !error && empty({ text: rows ? none : 'Looking…' })}`;
}

export function _zvsTlOpen(at: number): void {
  const item = mine()?.rows?.[at];
  if (!item) return;
  if (item.ref) on._zvsRec(item.ref.type, item.ref.id);
  else if (item.url) _zvsLink(item.url);
  else void on.goPanel(item.mail ? 'inbox' : 'activities');
}

export async function _zvsTlDay(): Promise<void> {
  await on._zvsChip('today');
}

function typed(state: ItemsState, text: string): boolean {
  const command = dayCommand(text, state.rows?.length ?? 0);
  if (!command) return false;
  if (command === 'day') void _zvsTlDay();
  else if ('row' in command) _zvsTlOpen(command.row);
  else {
    state.error = command.ask;
    render();
  }
  return true;
}

_zvsWizard({
  key,
  open: (_, given) => open(given),
  view: (state) => view(state as ItemsState),
  typed: (state, text) => typed(state as ItemsState, text),
  hint: 'Type: open 2, or my day',
});
