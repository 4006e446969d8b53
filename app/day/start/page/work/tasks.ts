/** The tasks that are due, worked in the chat: by buttons, or by typing "done 2". */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { touches } from '#core/page/panels.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { taskCommand } from '../../shared/commands.ts';
import { actOnTask, type DueTask, type TaskMove, tasksDue } from '../../shared/tasks-due.ts';
import type { WalkState } from '../../shared/walkthrough.ts';
import { done, isShown, render } from '../stage/stage.ts';
import { ST } from '../stage/state.ts';
import { _zvsWizard, _zvsWizOpen } from '../stage/walkthroughs.ts';

const key = 'tasks_due';

interface TasksState extends WalkState {
  /** Those still to work; empty until they are read. */
  rows?: DueTask[];
  today?: string;
  /** What was done here, a line each. */
  did: string[];
}
const mine = (): TasksState | undefined => (ST.cur?.view === 'wiz' && ST.cur.wiz === key ? (ST.cur as TasksState) : undefined);

const moves: readonly [move: TaskMove, label: string][] = [
  ['done', 'Done'],
  ['tomorrow', 'Tomorrow'],
  ['nextweek', 'Next week'],
];

async function open(): Promise<void> {
  const state: TasksState = { view: 'wiz', wiz: key, step: 1, said: 'tasks due', error: '', did: [] };
  done(state);
  await _zvsTdRead();
}

export async function _zvsTdRead(): Promise<void> {
  const state = mine();
  if (!state) return;
  const answer = await ask(tasksDue, {});
  if (answer.ok) Object.assign(state, { rows: answer.rows, today: answer.today, error: '' });
  else state.error = on._zvsWizKit.err(answer, 'The tasks could not be read.');
  if (mine() === state) render();
}

/** What was done or moved elsewhere leaves the list, but for the moment in which its numbers are being typed. */
export async function followTasks(changed: Set<string>): Promise<void> {
  const state = mine();
  if (!state?.rows || !isShown() || !touches(changed, ['activity'])) return;
  const answer = await ask(tasksDue, {});
  const isTyping = document.querySelector<HTMLTextAreaElement>('#dashInput')?.value.trim();
  if (!answer.ok || mine() !== state || state.busy || isTyping) return;
  const due = new Set(answer.rows.map(({ id }) => id));
  const rows = state.rows.filter(({ id }) => due.has(id));
  if (rows.length === state.rows.length) return;
  state.rows = rows;
  render();
}

interface Numbered {
  at: number;
  task: DueTask;
  today: string;
}

function taskRow({ at, task: { subject, who, due, overdue }, today }: Numbered): Html {
  const press = ([move, label]: (typeof moves)[number]): Html => button({ label, small: true, press: call('_zvsTdDo', at, move) });
  return row({
    mark: html`<span class="zvs-number num muted">${at + 1}</span>`,
    title: subject || 'Task',
    detail: who,
    figure: html`<span class="${overdue ? 'late' : 'soon'}">${due === today ? 'today' : nearDay(due)}</span>`,
    actions: html`<span class="zvs-moves">${moves.map(press)}${button({ label: 'Open', small: true, press: call('_zvsTdOpen', at) })}</span>`,
  });
}

function view({ rows, today = '', did, error }: TasksState): Html {
  const kit = on._zvsWizKit;
  const numbered = (rows ?? []).map((task, at): Numbered => ({ at, task, today }));
  const nothing = did.length ? 'That was the last one.' : 'Nothing is due.';
  return html`${kit.head('Tasks due', rows?.length ? `${rows.length} in all` : '', [], 1, '_zvsTdStep')}
    ${error && (rows ? html`<p class="wiz-error" role="alert">${error}</p>` : empty({ text: error, action: tryAgain(call('_zvsTdRead')), alert: true }))}
    ${numbered.length > 0 && html`<section class="card zvs-tasks">${lateRows(numbered, taskRow, 20)}</section>`}
    ${!numbered.length && !error && empty({ text: rows ? nothing : 'Looking…' })}
    ${did.length > 0 && html`<ul class="zvs-did muted" aria-live="polite">${did.map((line) => html`<li>${line}</li>`)}</ul>`}`;
}

/** One after another, so that none overtakes the one before; the next goes also after a failure. */
async function act(places: readonly number[], move: TaskMove): Promise<void> {
  const state = mine();
  const tasks = places.flatMap((at) => state?.rows?.[at] ?? []);
  if (!state || state.busy || !tasks.length) return;
  Object.assign(state, { busy: true, error: '' });
  if (tasks.length > 1) render();
  const [, label = ''] = moves.find(([one]) => one === move) ?? [];
  for (const task of tasks) {
    const answer = await ask(actOnTask, { id: task.id, action: move });
    if (answer.ok) {
      state.rows = state.rows?.filter((one) => one !== task) ?? [];
      state.did.push(`${label}: ${task.subject || 'Task'}`);
    } else state.error = on._zvsWizKit.err(answer, tasks.length > 1 ? 'One of them did not save.' : 'That did not save.');
  }
  state.busy = false;
  void on._zvsNeedsRefresh();
  if (mine() === state) render();
}

export async function _zvsTdDo(at: number, move: TaskMove): Promise<void> {
  await act([at], move);
}

export function _zvsTdOpen(at: number): void {
  const task = mine()?.rows?.[at];
  if (task?.ref) on._zvsRec(task.ref.type, task.ref.id);
  else if (task) void on.goPanel('activities');
}

/** The walkthrough has one step. */
export function _zvsTdStep(): void {}

export async function _zvsTasksChat(): Promise<void> {
  await _zvsWizOpen(key);
}

function typed(state: TasksState, text: string): boolean {
  const command = taskCommand(text, state.rows?.length ?? 0);
  if (!command) return false;
  if ('ask' in command) {
    state.error = command.ask;
    render();
  } else if (command.action === 'open') _zvsTdOpen(command.row);
  else void act(command.rows, command.action);
  return true;
}

_zvsWizard({
  key,
  open,
  view: (state) => view(state as TasksState),
  typed: (state, text) => typed(state as TasksState, text),
  hint: 'Type: done 2, tomorrow 1 3, next week 4, open 2, done all. Or stop',
});
