/** A record's fields are changed from one screen, which says what will happen before it does. */
import { ask } from '#core/page/ask.ts';
import { call, checked, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, chip, empty, field, iconButton, toggle } from '#core/page/kit.ts';
import { closesDeal } from '#book/deals/shared/stages.ts';
import { shownForm } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import type { Table } from '#core/shared/records.ts';
import type { UpdateHint } from '../../shared/ask.ts';
import {
  afterUpdate,
  type FieldRow,
  type PlannedChange,
  planUpdate,
  type RecordFields,
  startFields,
  type UpdatePlan,
} from '../../shared/records.ts';
import { holdsWords, wordsIn } from '../../shared/holds-words.ts';
import type { ViewState } from '../../shared/view.ts';
import { band } from '../home/pieces.ts';
import { openRec, updating } from './records.ts';
import { done, render, setBusy, show } from './stage.ts';
import { addView, ST } from './state.ts';

interface Chosen {
  key: string;
  /** As typed. */
  to: string;
}
type Plan = UpdatePlan | { ok: false; error: string };
interface UpdateView extends ViewState {
  view: 'update';
  F: RecordFields;
  sel: Chosen[];
  plan?: Plan | undefined;
  /** The notice that the plan offers is to be written. */
  notifyOn: boolean;
  saving: boolean;
}
interface UpdatedView extends ViewState {
  view: 'updated';
  P: UpdatePlan;
  fields: readonly FieldRow[];
  notified: boolean;
}

const planAfter = 250;
const mostOffered = 12;
const current = (): UpdateView | undefined => (ST.cur?.view === 'update' ? (ST.cur as UpdateView) : undefined);
const bare = (word: string): string => word.toLowerCase().replace(/[^\p{L}\p{M}\p{N}]/gu, '');

/** The field that a request named, by its own words or by a value that only one field takes. */
export function fieldNamed(
  { fields, hints }: Pick<RecordFields, 'fields' | 'hints'>,
  { field: said, value: to }: UpdateHint,
): Chosen | undefined {
  const word = bare(said ?? '');
  const isNamed = ({ key, label }: FieldRow): boolean => {
    const name = bare(label);
    return name === word || key.toLowerCase() === word || (word.length >= 4 && name !== '' && (name.includes(word) || word.includes(name)));
  };
  const key = said && (hints[said.toLowerCase()] ?? (word && fields.find(isNamed)?.key));
  if (key) return { key, to: to ?? '' };
  if (said || !to) return undefined;
  for (const { key: of, options = [] } of fields) {
    // "Won" names "Closed Won" when nothing else has that word.
    const near = options.filter((each) => holdsWords(each, wordsIn(to)));
    const option = options.find((each) => each.toLowerCase() === to.toLowerCase()) ?? (near.length === 1 ? near[0] : undefined);
    if (option) return { key: of, to: option };
  }
  const [money, other] = fields.filter(({ kind }) => kind === 'currency');
  return money && !other && readAmount(to) !== undefined ? { key: money.key, to } : undefined;
}

export async function openUpdate(type: string, id: string, hint: UpdateHint & { said?: string } = {}): Promise<void> {
  setBusy(true);
  if (ST.cur?.view !== 'loading') show({ view: 'loading', ...(hint.said && { said: hint.said }) });
  const waiting = ST.cur;
  const answer = await ask(startFields, { type: type as Table, id, field: hint.field });
  if (ST.cur !== waiting) return;
  if (!answer.ok) return openRec(type, id);
  const chosen = fieldNamed(answer, hint);
  const { said } = hint;
  done({ view: 'update', ...(said && { said }), F: answer, sel: chosen ? [chosen] : [], notifyOn: false, saving: false } as UpdateView);
  if (chosen?.to) replanUpd();
  setTimeout(() => document.querySelector<HTMLInputElement>('#zvStartStage .zvs-upd input')?.focus(), 30);
}
updating.open = openUpdate;

const changesOf = ({ sel }: UpdateView): { [field: string]: string } =>
  Object.fromEntries(sel.filter(({ to }) => to.trim()).map(({ key, to }) => [key, to]));

async function planOf(view: UpdateView): Promise<Plan> {
  const { type, id } = view.F;
  return ask(planUpdate, { type: type as Table, id, changes: changesOf(view) });
}

let planTimer: ReturnType<typeof setTimeout> | undefined;

/** Plans anew once the typing pauses. Only the box with the plan is drawn, so the caret stays where it is. */
function replanUpd(): void {
  const view = current();
  if (!view) return;
  clearTimeout(planTimer);
  planTimer = setTimeout(async () => {
    const sent = JSON.stringify(changesOf(view));
    const plan = sent === '{}' ? undefined : await planOf(view);
    // What was typed since is planned by itself.
    if (current() !== view || view.saving || JSON.stringify(changesOf(view)) !== sent) return;
    view.plan = plan;
    const place = document.getElementById('zvsWhat');
    if (place) place.innerHTML = whatHappens(view).text;
  }, planAfter);
}

export function _zvsUpdIn(at: number, typed: string): void {
  const chosen = current()?.sel[at];
  if (!chosen) return;
  chosen.to = typed;
  replanUpd();
}

/** Chooses another field to change, or leaves one as it is. */
export function _zvsUpdPick(key: string, isChosen: boolean): void {
  const view = current();
  if (!view || view.saving) return;
  view.sel = view.sel.filter((one) => one.key !== key);
  if (isChosen) view.sel.push({ key, to: '' });
  render();
  if (isChosen) document.querySelector<HTMLInputElement>(`#zvsUpd_${view.sel.length - 1}`)?.focus();
  replanUpd();
}

export function _zvsUpdNotify(isOn: boolean): void {
  const view = current();
  if (view) view.notifyOn = isOn;
}

/** Writes the planned fields one after another, up to the first that is refused, and gives the words for that; null where the user thought better of closing a deal. */
async function write({ type, id, changes }: UpdatePlan): Promise<string | null> {
  for (const [key, { label, from, to }] of Object.entries(changes)) {
    if (closesDeal(type, key, from, to)) {
      if (await on._oppMove(id, String(to))) continue;
      return null;
    }
    const answer = await ask(saveFieldValue, { entityType: type as Table, entityId: id, key, value: to });
    if (!answer.ok) return `${label}: ${answer.error || 'not saved'}`;
  }
  return '';
}

export async function _zvsUpdGo(): Promise<void> {
  const view = current();
  if (!view || view.saving) return;
  clearTimeout(planTimer);
  view.saving = true;
  render();
  const stop = (plan: Plan): void => {
    Object.assign(view, { saving: false, plan });
    if (current() === view) render();
  };
  const plan = await planOf(view);
  if ('error' in plan || plan.nothing) return stop(plan);
  const error = await write(plan);
  if (error === null) return stop(await planOf(view));
  if (error) return stop({ ok: false, error });
  const { type, id, changes, notify } = plan;
  await ask(afterUpdate, { type: type as Table, id, changes });
  const notified = view.notifyOn && notify !== undefined;
  if (current() === view)
    done({ view: 'updated', ...(view.said && { said: view.said }), P: plan, fields: view.F.fields, notified } as UpdatedView);
  if (!notified) return;
  const { emails, subject, body } = notify;
  await Promise.resolve(
    on._mailCompose({ mode: 'new', to: emails.join(', '), subject, body, kind: 'oneoff', source: 'start-update' }),
  ).catch((trouble: unknown) => console.warn('[start] the notice', trouble));
}

function shownValue(change: unknown, isAmount: boolean): string {
  const said = String(change ?? '');
  if (isAmount && typeof change === 'number') return fullMoney(change);
  return /^\d{4}-\d\d-\d\d$/.test(said) ? shownForm(said) : said;
}

const isMoney = (key: string, fields: readonly FieldRow[]): boolean => fields.some((one) => one.key === key && one.kind === 'currency');

function changeLines(changes: UpdatePlan['changes'], fields: readonly FieldRow[] = []): Html[] {
  return Object.entries(changes).map(([key, { label, from, to }]: [string, PlannedChange]) => {
    const [was, now] = [from, to].map((one) => shownValue(one, isMoney(key, fields)));
    return html`<li><b>${label}</b> ${was ? html`goes from ${was} to <b>${now}</b>` : html`becomes <b>${now}</b>`}.</li>`;
  });
}

function whatHappens({ plan, F, notifyOn }: UpdateView): Html {
  if (!plan) return html`<p class="hint">Type a new value, and what will happen shows here.</p>`;
  if ('error' in plan) return html`<p class="zvs-why" role="alert">${plan.error}</p>`;
  if (plan.nothing) return html`<p class="hint">Nothing changes: that is what is on file.</p>`;
  const { notify, changes } = plan;
  const label = notify && `Write to ${notify.emails.join(', ')} about it. You read it over and send it`;
  return html`<ul class="zvs-lines">${changeLines(changes, F.fields)}</ul>
    ${label && toggle({ label, checked: notifyOn, change: call('_zvsUpdNotify', checked) })}`;
}

/** Enter in a field saves. */
export function _zvsUpdEnter(submitted: Event): void {
  submitted.preventDefault();
  void _zvsUpdGo();
}

const inputTypes: { readonly [kind: string]: string } = { email: 'email', phone: 'tel', url: 'url', date: 'date' };

function inputFor({ key, label, kind, display, options }: FieldRow, { to }: Chosen, at: number): Html {
  const list = options && `zvsDl${at}`;
  const placeholder = kind === 'currency' ? 'e.g. 1.04M or 875k' : kind === 'date' ? undefined : `New ${label.toLowerCase()}`;
  // A day in words, such as "friday", can't stand in a field for days.
  const type = kind === 'date' && to && !/^\d{4}-\d\d-\d\d$/.test(to) ? 'text' : (inputTypes[kind] ?? 'text');
  return html`${field({
    label,
    type,
    value: to,
    input: call('_zvsUpdIn', at, value),
    end: iconButton({ label: `Leave ${label} as it is`, icon: 'close', small: true, press: call('_zvsUpdPick', key, false) }),
    more: { id: `zvsUpd_${at}`, placeholder, list },
    ...(display && { hint: `Now ${display}` }),
  })}${options && html`<datalist id="${list}">${options.map((option) => html`<option${attributes({ value: option })}></option>`)}</datalist>`}`;
}

addView<UpdateView>('update', {
  draw(view) {
    const { F, sel, saving } = view;
    const inputs = sel.flatMap((chosen, at) => {
      const of = F.fields.find(({ key }) => key === chosen.key);
      return of ? inputFor(of, chosen, at) : [];
    });
    const others = F.fields.filter(({ key }) => !sel.some((one) => one.key === key));
    const offered = html`<p class="zvs-chips">${others
      .slice(0, sel.length > 0 ? mostOffered : others.length)
      .map(({ key, label }) => chip({ label, icon: 'plus', press: call('_zvsUpdPick', key, true) }))}</p>`;
    const save = button({
      label: saving ? 'Saving…' : 'Save',
      kind: 'primary',
      disabled: saving || !sel.length,
      more: { type: 'submit' },
    });
    return html`${band({ kicker: `Update ${F.label.toLowerCase()}`, name: F.name })}
      <form class="zvs-upd" novalidate onsubmit="${call('_zvsUpdEnter', event)}">${card({ title: 'New values', body: inputs.length > 0 ? inputs : empty({ text: 'What changes? Pick a field.' }) })}${offered}
      ${card({ title: 'Here’s what happens', body: html`<div id="zvsWhat" aria-live="polite">${whatHappens(view)}</div>` })}
      <p class="zvs-go">${save}</p></form>`;
  },
});

addView<UpdatedView>('updated', {
  draw({ P: { type, id, changes }, fields, notified }) {
    const lines = Object.entries(changes).map(
      ([key, { label, to }]) => html`<li><b>${label}</b> is now <b>${shownValue(to, isMoney(key, fields))}</b>.</li>`,
    );
    return html`${card({
      title: 'Updated',
      body: html`<ul class="zvs-lines">${lines}${notified && html`<li>The notice stands in the composer. Read it over and send it.</li>`}</ul>`,
    })}<p class="zvs-go">${button({ label: 'Open the record', kind: 'primary', press: call('_zvsRec', type, id) })}${button({ label: 'Back to Start', press: call('_zvsHome') })}</p>`;
  },
});
