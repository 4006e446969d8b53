// The reader's to-dos, the tasks offered to them, and their notes on an account.
import { html, type Html } from '#core/page/html.ts';
import type { WorkAccount, WorkMeeting, WorkNote, WorkTodo } from '#zones/hub/shared/work.ts';
import { act, element } from '../base/act.ts';
import { boxOf, clear, typedIn } from '../base/controls.ts';
import { nowText } from '../base/dates.ts';
import {
  button,
  card,
  chip,
  choice,
  dotted,
  form,
  hidden,
  inRow,
  input,
  line,
  mark,
  noteLine,
  submit,
  textBox,
  type Markup,
} from '../base/markup.ts';
import { redraw, zone } from '../base/state.ts';
import { accountOf, heldWork, readerName, sendText, showMeanwhile, wzFmtD, wzKey, wzSend } from './send.ts';

function todoRow({ id, text, subject, due, account, own, source, from, offer }: WorkTodo): Markup {
  if (!text && !subject) return '';
  const what = dotted(account && html`<b>${account}</b>`, text || subject);
  const when = wzFmtD(due) && `due ${wzFmtD(due)}`;
  if (offer) {
    const answers = inRow(button('Accept', act('wzAccept', element, true)), button('Not mine', act('wzAccept', element, false)));
    return html`<div class="zp-line" data-key="${id}" data-id="${id}"><div>${chip(`From ${from || 'a teammate'}`)} ${dotted(what, when)}</div>${answers}</div>`;
  }
  const origin = !own && `from ${from || (source === 'call' ? 'a call' : 'a task')}`;
  return html`<div class="zp-line" data-key="${id}" data-id="${id}">
    <label class="zp-tick"><input type="checkbox" aria-label="Done" onchange="${act('wzTodoDone', element)}"><span>${what}</span></label><span class="zp-side">${dotted(when, origin)}</span>
  </div>`;
}

export function wzTodoListHtml(items: readonly WorkTodo[] = [], events: readonly WorkMeeting[] = []): Html {
  const meetings = events.map(({ label, account, at }) =>
    line(html`${mark('calendar')} <b>${label}</b>${account && html`<span class="zp-note"> · ${account}</span>`}`, wzFmtD(at, true)),
  );
  const rows = [...meetings, ...items.map(todoRow)].filter(Boolean);
  return html`<div class="zp-todos">${rows.length ? rows : noteLine('Nothing yet — add what you plan to do.')}</div>`;
}

/** Of one account, or of the whole page. */
export function todosCard(account?: WorkAccount): Markup {
  const { todos = [], suggested = [], week = [], accounts = [] } = heldWork();
  const list = account
    ? wzTodoListHtml(
        account.todos,
        week.filter(({ cid }) => cid === account.cid),
      )
    : wzTodoListHtml([...todos, ...suggested], week);
  const chosen =
    !account && choice('cid', 'Account', [['', 'No account'], ...accounts.map(({ cid, name }): [string, string] => [cid, name])]);
  const adding = inRow(
    input('text', 'Add a to-do…', { required: true, maxlength: 200 }),
    input('due', 'Due', { type: 'date' }),
    chosen,
    submit('Add'),
  );
  return card('To-dos', [list, form(act('wzTodoAdd', element), [hidden('fixed', account?.cid ?? ''), adding])]);
}

export async function wzTodoAdd(row: HTMLFormElement): Promise<void> {
  const { text, due, fixed, cid: chosen } = typedIn(row, 'text', 'due', 'fixed', 'cid');
  if (!text) return;
  const cid = fixed || chosen;
  const key = wzKey('k');
  const account = accountOf(cid);
  const item: WorkTodo = { id: key, key, text, due, cid, by: readerName(), own: true };
  const takesOff = [
    showMeanwhile((heldWork().todos ??= []), { ...item, account: account?.name }),
    ...(account ? [showMeanwhile((account.todos ??= []), item)] : []),
  ];
  clear(row, { due });
  redraw();
  const isTaken = await sendText(row, 'wz_todo', { text, due, accountId: cid, key });
  if (isTaken) return;
  boxOf(row, 'due').value ||= due;
  for (const takeOff of takesOff) takeOff();
}

const idOf = (control: Element): string | undefined => control.closest<HTMLElement>('[data-id]')?.dataset['id'];

/** Every list in which an offer may stand. */
function offerLists(): WorkTodo[][] {
  const { suggested = [], accounts = [] } = heldWork();
  return [suggested, ...accounts.map(({ todos = [] }) => todos)];
}

/** Takes an item out of these lists, and gives the function that puts it back. */
function takeOut(id: string, lists: WorkTodo[][]): () => void {
  const taken = lists.flatMap((list) => {
    const at = list.findIndex((item) => item.id === id);
    return at < 0 ? [] : [{ list, at, items: list.splice(at, 1) }];
  });
  return () => taken.forEach(({ list, at, items }) => list.splice(at, 0, ...items));
}

/** How each ticked to-do gets back into its lists. */
const ticked = new Map<string, () => void>();

function holdTick(id: string, isDone: boolean): void {
  ticked.get(id)?.();
  ticked.delete(id);
  if (isDone) ticked.set(id, takeOut(id, [heldWork().todos ?? [], ...offerLists()]));
}

/** A ticked row stays, struck through, until the next redraw: so a slip can be taken back. */
export async function wzTodoDone(box: HTMLInputElement): Promise<void> {
  const id = idOf(box);
  const isDone = box.checked;
  if (!id) return;
  holdTick(id, isDone);
  if (zone.PREVIEW || (await wzSend(isDone ? 'wz_todo_done' : 'wz_todo_undo', { id }))) return;
  holdTick(id, !isDone);
  box.checked = !isDone;
  if (!box.isConnected) redraw();
}

export async function wzAccept(control: HTMLElement, take: boolean): Promise<void> {
  const id = idOf(control);
  if (!id) return;
  const putBack = take ? undefined : takeOut(id, offerLists());
  const offers = offerLists()
    .flat()
    .filter((item) => item.id === id && item.offer);
  for (const item of offers) item.offer = false;
  redraw();
  if ((await wzSend(take ? 'wz_accept' : 'wz_decline', { id })) || zone.PREVIEW) return;
  putBack?.();
  for (const item of offers) item.offer = true;
  redraw();
}

export function wzNotesHtml(notes: readonly WorkNote[] = []): Html {
  const lines = notes.map(({ text, by, at }) => line(html`<span class="zp-lines">${text}</span>`, dotted(by, wzFmtD(at))));
  return html`<div>${lines.length ? lines : noteLine('Nothing written here yet.')}</div>`;
}

export function notesCard({ cid, notes }: WorkAccount): Markup {
  const adding = [hidden('cid', cid), textBox('text', 'Write a note…', { required: true, maxlength: 1000 }), inRow(submit('Add note'))];
  return card('Your notes', [wzNotesHtml(notes), form(act('wzNoteAdd', element), adding)]);
}

export async function wzNoteAdd(row: HTMLFormElement): Promise<void> {
  const { text, cid } = typedIn(row, 'text', 'cid');
  const account = accountOf(cid);
  if (!text || !account) return;
  const key = wzKey('n');
  const takeOff = showMeanwhile((account.notes ??= []), { id: key, text, by: readerName(), at: nowText() }, 'unshift');
  redraw();
  if (!(await sendText(row, 'wz_note', { text, accountId: cid, key }))) takeOff();
}
