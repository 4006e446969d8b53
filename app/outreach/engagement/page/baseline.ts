/** The walkthrough in which the user says what a normal deal of theirs looks like, for each product. */
import { ask, noServer } from '#core/page/ask.ts';
import { call, checked, on, value, type Handlers } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { WalkState } from '#day/start/shared/walkthrough.ts';
import { allAccounts, readBaselines, saveBaselines, type BaselineData, type NamedReading } from '../shared/account-routes.ts';
import { cleanBaseline, existingFrom, type Baselines, type Numbers } from '../shared/baseline.ts';
import { accountsHtml, mostRows } from './accounts.ts';

const key = 'engagement_baseline';
const steps = ['Your kind of sale', 'A normal deal', 'Done'];
const labels: Record<keyof Numbers, string> = {
  cycleDays: 'Days to close',
  meetings: 'Meetings',
  contacts: 'Their people',
  replyDays: 'Days to answer',
};
const fields = Object.keys(labels) as (keyof Numbers)[];
/** In the place of a product's id, where the user has no products. */
const overallId = '';

interface Row {
  name: string;
  /** The numbers for new business, and for a customer who has bought before. */
  nw: Numbers;
  ex: Numbers | null;
  /** The product whose answers this one shares. */
  wth: string;
}
interface State extends WalkState {
  data: BaselineData | null;
  preset: string;
  main: string;
  rows: { [productId: string]: Row };
  /** Answers for products had been saved before. */
  had: boolean;
  overall: Partial<Numbers>;
  list: NamedReading[];
  /** How many accounts are scored, of which the list holds the first. */
  scored: number;
}

function current(): State | undefined {
  const state = on._zvsWizCtx().ST.cur;
  return state?.wiz === key ? (state as State) : undefined;
}

function change(edit: (state: State) => unknown): void {
  const state = current();
  if (!state || state.busy) return;
  edit(state);
  on._zvsWizCtx().render();
}

const presetOf = ({ data, preset }: State): Numbers => cleanBaseline(data?.presets[preset]);

async function open(context: ReturnType<Handlers['_zvsWizCtx']>): Promise<void> {
  const start = { data: null, preset: 'mid', main: '', rows: {}, had: false, overall: {}, list: [], scored: 0 };
  const state: State = { view: 'wiz', wiz: key, step: 1, said: 'set my engagement baseline', error: '', ...start };
  context.done(state);
  const data = await ask(readBaselines, {});
  if (current() !== state) return;
  if (data.ok) {
    const { preset = '', main = '', products = {}, overall } = data.baselines;
    const isOnFile = (product: string): boolean => data.products.some(({ id }) => id === product);
    Object.assign(state, {
      data,
      had: Object.keys(products).length > 0,
      overall: { ...overall?.new },
      main: isOnFile(main) ? main : (data.products[0]?.id ?? ''),
    });
    if (Object.hasOwn(data.presets, preset)) state.preset = preset;
    for (const { id, name } of data.products) {
      const saved = products[id] ?? {};
      // The numbers of a product that is gone are its own now.
      const isLeft = saved.with && !isOnFile(saved.with);
      const { new: nw, existing: ex, with: wth = '' } = isLeft ? { ...products[saved.with!], with: '' } : saved;
      state.rows[id] = { name, nw: { ...presetOf(state), ...nw }, ex: ex ? { ...presetOf(state), ...ex } : null, wth };
    }
  } else state.error = on._zvsWizKit.err(data, 'Your baseline could not be read.');
  context.render();
}

export function _zvEngBaseline(): Promise<void> {
  return on._zvsWizOpen(key);
}

export function _zvEbStep(step: number): void {
  change((state) => Object.assign(state, { step, error: '' }));
  on._zvsWizCtx().stage()?.scrollTo(0, 0);
}

/** Numbers that still are the old preset's follow the new one; those that the user gave stay. */
export function _zvEbPreset(preset: string): void {
  change((state) => {
    const before = presetOf(state);
    state.preset = preset;
    for (const row of Object.values(state.rows)) if (fields.every((name) => row.nw[name] === before[name])) row.nw = presetOf(state);
  });
}

export function _zvEbMain(id: string): void {
  change((state) => (state.main = id));
}

export function _zvEbWith(id: string, other: string): void {
  change(({ rows }) => rows[id] && (rows[id].wth = other));
}

export function _zvEbEx(id: string, isOn: boolean): void {
  change(({ rows }) => rows[id] && (rows[id].ex = isOn ? existingFrom(rows[id].nw) : null));
}

/** Draws nothing, so the caret stays where it is. */
export function _zvEbSet(id: string, which: 'nw' | 'ex', name: keyof Numbers, typed: string): void {
  const state = current();
  const numbers = id === overallId ? state?.overall : state?.rows[id]?.[which];
  if (numbers) numbers[name] = Number(typed) || 0;
}

/** What to save, or the sentence for the first number that is none. */
function answersOf(state: State): Baselines | string {
  const { preset, main, rows } = state;
  const overall = { ...presetOf(state), ...state.overall };
  const hasRows = Object.keys(rows).length > 0;
  for (const { name, nw, ex } of hasRows
    ? Object.values(rows).filter(({ wth }) => !wth)
    : [{ name: 'Your deals', nw: overall, ex: null }]) {
    const [wrong] = [nw, ex].flatMap((numbers) => fields.filter((one) => numbers && !(numbers[one] > 0)));
    if (wrong) return `${name}: “${labels[wrong]}” needs a number above zero.`;
  }
  const products = Object.entries(rows).map(([id, { nw, ex, wth }]) => [
    id,
    wth ? { with: wth } : { new: nw, ...(ex && { existing: ex }) },
  ]);
  return { preset, main, products: Object.fromEntries(products), ...(!hasRows && { overall: { new: overall } }) };
}

export async function _zvEbSave(): Promise<void> {
  const state = current();
  if (!state || state.busy) return;
  function show(fields: Partial<State>): void {
    Object.assign(state!, fields);
    if (current() === state) on._zvsWizCtx().render();
  }
  const answers = answersOf(state);
  if (typeof answers === 'string') return show({ error: answers });
  show({ error: '', busy: true, busyText: 'Saving, then scoring your accounts…' });
  const saved = await ask(saveBaselines, answers);
  if (!saved.ok)
    return show({ busy: false, error: on._zvsWizKit.err(saved.error === noServer ? null : saved, 'The baseline could not be saved.') });
  const answer = await ask(allAccounts, { fresh: '1', top: mostRows });
  const { accounts: list, scored } = answer.ok ? answer : { accounts: [], scored: 0 };
  const scoring = answer.ok ? `${counted(scored, 'account')} scored against it.` : `The accounts could not be scored: ${answer.error}`;
  show({ busy: false, step: 3, list, scored, parts: [{ text: 'Your baseline is saved.' }, { ok: answer.ok, text: scoring }] });
  if (current() === state) on._zvsWizCtx().stage()?.scrollTo(0, 0);
}

function numbersHtml(id: string, which: 'nw' | 'ex', numbers: Numbers): Html {
  const one = (name: keyof Numbers): Html =>
    field({
      label: labels[name],
      type: 'number',
      over: true,
      value: numbers[name] || '',
      input: call('_zvEbSet', id, which, name, value),
      more: { min: 0, step: 'any' },
    });
  return html`<div class="baseline-numbers">${fields.map(one)}</div>`;
}

function productHtml(id: string, { name, nw, ex, wth }: Row, rows: State['rows']): Html {
  // Sharing goes one step: not with one that shares itself, and not for one that others share.
  const isShared = Object.values(rows).some((row) => row.wth === id);
  const others = Object.entries(rows).filter(([other, row]) => other !== id && (other === wth || (!row.wth && !isShared)));
  const choices = [
    { value: '', label: 'Its own numbers' },
    ...others.map(([other, row]) => ({ value: other, label: `Same as ${row.name}` })),
  ];
  const existing = checkbox({
    label: 'A customer who has bought before is different',
    checked: ex !== null,
    change: call('_zvEbEx', id, checked),
  });
  return html`<div class="baseline-product">
    <div class="row"><b class="grow">${name}</b>${others.length > 0 && select({ label: `The numbers of ${name}`, bare: true, value: wth, choices, change: call('_zvEbWith', id, value) })}</div>
    ${!wth && html`${numbersHtml(id, 'nw', nw)}${existing}${ex && numbersHtml(id, 'ex', ex)}`}
  </div>`;
}

function view(given: WalkState, context: ReturnType<Handlers['_zvsWizCtx']>): Html {
  const [state, kit] = [given as State, on._zvsWizKit];
  const { step, data, preset, main, rows, overall, had, parts = [], list, scored } = state;
  const head = kit.head('Your engagement baseline', '', steps, step, '_zvEbStep');
  const products = Object.entries(rows);
  if (step === 3) {
    const buttons = [
      kit.btn(context, 'See account engagement', call('goPanel', 'engagement'), true),
      kit.btn(context, 'Back to Start', call('_zvsHome')),
    ];
    return html`${head}${kit.done(context, 'Your accounts are read against your own deals now', parts, buttons)}${kit.card(context, accountsHtml({ accounts: list, scored }), 'margin-top:12px;padding:0')}`;
  }
  if (step === 2) {
    const numbers = products.length
      ? products.map(([id, row]) => productHtml(id, row, rows))
      : numbersHtml(overallId, 'nw', { ...presetOf(state), ...overall });
    const help = kit.help(
      had ? 'These are the answers that you saved before.' : 'Rough numbers will do. An account that does just this scores a 5.',
    );
    return html`${head}${kit.card(context, html`${kit.h2(context, 'What does a normal deal look like?')}${help}${numbers}`)}${kit.nav(context, state, 1, call('_zvEbSave'), 'Save and score my accounts', '_zvEbStep')}`;
  }
  const tiles = Object.entries(data?.presets ?? {}).map(([k, { label, cycleDays, meetings, contacts }]) => ({
    k,
    t: label,
    sub: `${cycleDays} days, ${counted(meetings, 'meeting')}, ${counted(contacts, 'person', 'people')}`,
  }));
  const mainProduct =
    products.length > 1 &&
    html`${kit.lbl('A deal that names no product counts as')}<div class="baseline-chips">${products.map(([id, { name }]) => kit.chip(name, call('_zvEbMain', id), id === main))}</div>`;
  const choices = data
    ? html`${kit.tiles(context, tiles, preset, '_zvEbPreset')}${mainProduct}`
    : !state.error && kit.help('Reading your products…');
  return html`${head}${kit.card(context, html`${kit.h2(context, 'How long does a sale of yours take?')}${choices}`)}${kit.nav(context, state, 0, data ? call('_zvEbStep', 2) : '', '', '_zvEbStep')}`;
}

export const baselineWalkthrough: Parameters<Handlers['_zvsWizard']>[0] = { key, open, view };
