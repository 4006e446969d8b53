import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton, openDialog, select, textArea, type Choice } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { fieldsOf, isProtected, SUPERSEDED } from '#book/records/shared/columns.ts';
import type { QueryFilter } from '#ai/tools/shared/query.ts';
import type { Aggregation } from '../../shared/query.ts';
import type { SummaryCard, SummaryKind } from '../../shared/summary-page.ts';
import { _spAiSourceChange } from './ai.ts';
import { _spColLabel } from './cards.ts';
import { _spRenderPage } from './pages.ts';
import { _spActivePage, _spLoadFields, _spMeta, _spSavePage, newCard } from './state.ts';

/** The card in the dialog: a copy, until it is saved. */
export let _spDraft: (SummaryCard & { _isNew: boolean }) | undefined;

const operators: Readonly<Record<string, string>> = {
  eq: 'is',
  ne: 'is not',
  contains: 'contains',
  ncontains: 'doesn’t contain',
  in: 'is one of (with commas)',
  gt: 'is more than',
  gte: 'is at least',
  lt: 'is less than',
  lte: 'is at most',
  exists: 'has a value',
  empty: 'is empty',
};
const aggregationNames: Record<Aggregation, string> = {
  count: 'Number of records',
  sum: 'Sum',
  avg: 'Average',
  min: 'Lowest',
  max: 'Highest',
};

const find = <Type extends HTMLElement = HTMLElement>(id: string): Type | null => document.getElementById(id) as Type | null;
const choices = (names: Readonly<Record<string, string>>): Choice[] => Object.entries(names).map(([key, label]) => ({ value: key, label }));

function options(given: readonly Choice[], chosen: string | undefined): Html {
  return html`${given.map((one) => html`<option${attributes({ value: one.value, selected: one.value === (chosen ?? '') })}>${one.label}</option>`)}`;
}

export const _spOpOptsHtml = (op: string = 'eq'): Html => options(choices(operators), op);

/** The fields of the draft's records, and those that it names although the first records don't hold them: a save keeps these too. */
function fieldsWith(named: readonly string[]): Choice[] {
  const { type = '' } = _spDraft?.query ?? {};
  const held = _spMeta.fields[type] ?? [];
  // As in lists, neither what the app keeps for itself, such as what a name points at, nor older copies: two columns would say the same.
  const left = new Set([...(fieldsOf(SUPERSEDED, type) ?? []), ...held.map(({ key }) => `${key}Ref`)]);
  const known = held.flatMap(({ key, label }) => (isProtected(key) || left.has(key) ? [] : { value: key, label }));
  const others = named.filter((key) => key && !known.some(({ value }) => value === key));
  return [...known, ...others.map((key) => ({ value: key, label: _spColLabel(type, key) }))];
}

export function _spFieldOptsHtml(chosen: string = '', none = 'field…'): Html {
  return options([{ value: '', label: none }, ...fieldsWith([chosen])], chosen);
}

export function _spAddCard(kind: SummaryKind): void {
  openOn({ ...newCard(kind), _isNew: true });
}

export function _spEditCard(id: string): void {
  const card = _spActivePage()?.cards.find((one) => one.id === id);
  if (card) openOn({ ...structuredClone({ ...card, query: card.query ?? newCard('query').query }), _isNew: false });
}

function openOn(card: SummaryCard & { _isNew: boolean }): void {
  _spDraft = card;
  void _spCardModal();
}

function recordsPart({ query }: SummaryCard): Html {
  const types = [{ value: '', label: 'Choose…' }, ..._spMeta.types.map(({ type, label }) => ({ value: type, label }))];
  return html`${select({ label: 'Records', value: query?.type, choices: types, change: call('_spModalTypeChange'), more: { id: 'spcType' } })}
    <div class="section-head"><h3>Filters</h3><span class="grow"></span>
      ${button({ label: 'Add a filter', icon: 'plus', small: true, press: call('_spAddFilterRow') })}</div>
    <div id="spcFilters"></div>
    ${select({ label: 'Shows when', value: query?.match ?? 'all', choices: choices({ all: 'every filter fits', any: 'one filter fits' }), more: { id: 'spcMatch' } })}`;
}

function orderPart({ kind, query }: SummaryCard): Html {
  const most = { id: 'spcLimit', min: 1, max: 1000 };
  return html`${select({ label: 'Sort by', choices: [], more: { id: 'spcSortField' } })}
    ${select({ label: 'Order', value: query?.sort?.dir ?? 'asc', choices: choices({ asc: 'Rising', desc: 'Falling' }), more: { id: 'spcSortDir' } })}
    ${field({ label: kind === 'ai' ? 'Records to read' : 'Records to show', type: 'number', value: query?.limit ?? 50, more: most })}`;
}

function metricPart({ metric = {} }: SummaryCard): Html {
  return html`${select({ label: 'Figure', value: metric.agg ?? 'count', choices: choices(aggregationNames), change: call('_spMetricAggChange'), more: { id: 'spcAgg' } })}
    ${select({ label: 'Of', choices: [], more: { id: 'spcAggField' } })}
    ${select({ label: 'Shown as', value: metric.format || 'auto', choices: choices({ auto: 'By its name', currency: 'Money', number: 'Plain number' }), more: { id: 'spcFormat' } })}`;
}

function aiPart({ ai = {} }: SummaryCard): Html {
  const sources = choices({ custom: 'My own instruction', saved: 'A saved prompt' });
  return html`${select({ label: 'Instruction', value: ai.source ?? 'custom', choices: sources, change: call('_spAiSourceChange'), more: { id: 'spcAiSource' } })}
    ${textArea({ label: 'What to write', value: ai.prompt, rows: 4, more: { id: 'spcPrompt', placeholder: 'Three sentences on what needs attention' } })}
    ${select({ label: 'Prompt', choices: [], more: { id: 'spcPromptName', 'data-sel': ai.promptName } })}
    <p class="hint" id="spcAiSavedHint">Saved prompts stand in Settings → Integrations → AI.</p>`;
}

const titles: Record<SummaryKind, string> = { query: 'Query card', metric: 'Metric card', ai: 'AI summary' };

export async function _spCardModal(): Promise<void> {
  const card = _spDraft;
  if (!card) return;
  // The user may have given the records a new field since.
  await _spLoadFields(card.query?.type || 'company', true);
  if (_spDraft !== card) return;
  let isTyped = false;
  const dialog = openDialog({
    id: 'spCardModal',
    title: titles[card.kind],
    width: 560,
    body: html`${field({ label: 'Title', value: card.title, more: { id: 'spcTitle' } })}
      ${recordsPart(card)}${card.kind === 'metric' && metricPart(card)}${card.kind !== 'metric' && orderPart(card)}
      ${
        card.kind === 'query' &&
        html`${select({ label: 'Shown as', value: card.query?.mode ?? 'table', choices: choices({ table: 'Table', list: 'List' }), more: { id: 'spcMode' } })}
        <div class="section-head"><h3>Columns</h3></div><div id="spcCols"></div>`
      }
      ${card.kind === 'ai' && aiPart(card)}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', more: { type: 'submit', value: 'ok' } }),
    ],
    closed(how) {
      if (how === 'ok' && _spDraft === card) save(dialog, card);
      if (_spDraft === card) _spDraft = undefined;
    },
  });
  dialog.addEventListener('input', () => (isTyped = true));
  keepsTyped(dialog, () => isTyped);
  _spModalPopulate();
  if (card.kind === 'ai') _spAiSourceChange();
}

/** Another type has other fields: what named the old ones goes, the direction of the order stays. */
export async function _spModalTypeChange(): Promise<void> {
  const draft = _spDraft;
  const type = find<HTMLSelectElement>('spcType')?.value ?? '';
  if (!draft) return;
  draft.query = { ...draft.query, type, filters: [], fields: [], sort: { field: '', dir: draft.query?.sort?.dir ?? 'asc' } };
  await _spLoadFields(type);
  if (_spDraft === draft && draft.query.type === type) _spModalPopulate();
}

export function _spModalPopulate(): void {
  const { kind, query, metric } = _spDraft ?? {};
  if (!query) return;
  find('spcFilters')?.replaceChildren();
  for (const filter of query.filters ?? []) _spAddFilterRow(filter);
  const fill = (id: string, content: Html): void => {
    const place = find(id);
    if (place) place.innerHTML = content.text;
  };
  if (kind === 'metric') {
    fill('spcAggField', _spFieldOptsHtml(metric?.field));
    return _spMetricAggChange();
  }
  const fields = fieldsWith(query.fields ?? []);
  // Nobody knows a record by its id.
  const telling = fields.map(({ value }) => value).filter((key) => !/(^i|I)ds?$/.test(key));
  const chosen = query.fields?.length ? query.fields : telling.slice(0, 5);
  const ticks = fields.map((one) => checkbox({ ...one, name: 'column', checked: chosen.includes(one.value) }));
  fill('spcCols', fields.length ? html`${ticks}` : html`<p class="hint">Pick a type to choose columns.</p>`);
  fill('spcSortField', _spFieldOptsHtml(query.sort?.field, '(none)'));
}

export function _spAddFilterRow({ field: key = '', op = 'eq', value: wanted = '' }: Partial<QueryFilter> = {}): void {
  find('spcFilters')?.insertAdjacentHTML(
    'beforeend',
    html`<div class="sp-filter">
      <select aria-label="Field">${_spFieldOptsHtml(key)}</select>
      <select aria-label="Test">${_spOpOptsHtml(op)}</select>
      <input aria-label="Value" placeholder="value" value="${wanted}" autocomplete="off" />
      ${iconButton({ label: 'Remove this filter', icon: 'close', small: true, press: call('_spDropFilterRow', element) })}
    </div>`.text,
  );
}

export function _spDropFilterRow(control: Element): void {
  control.closest('.sp-filter')?.remove();
}

/** A count needs no field, and no format. */
export function _spMetricAggChange(): void {
  const isCount = find<HTMLSelectElement>('spcAgg')?.value === 'count';
  for (const id of ['spcAggField', 'spcFormat']) {
    const line = find(id)?.closest<HTMLElement>('.field');
    if (line) line.hidden = isCount;
  }
  // Of nothing, a sum is 0 whatever the records hold.
  const field = find<HTMLSelectElement>('spcAggField');
  if (field) field.required = !isCount;
}

/** What stands in the dialog, as the card that it makes. */
function cardFrom(dialog: HTMLElement, card: SummaryCard): SummaryCard {
  const typed = (id: string): string | undefined => dialog.querySelector<HTMLInputElement>(`#${id}`)?.value;
  const filters = [...dialog.querySelectorAll('.sp-filter')].map((line) => {
    const [key = '', op = 'eq', wanted = ''] = [...line.querySelectorAll<HTMLInputElement>('select, input')].map(
      (control) => control.value,
    );
    return { field: key, op, value: wanted };
  });
  const query = { ...card.query, type: typed('spcType') ?? '', filters: filters.filter((one) => one.field) };
  query.match = typed('spcMatch') === 'any' ? 'any' : 'all';
  if (card.kind === 'metric')
    card.metric = { agg: typed('spcAgg') as Aggregation, field: typed('spcAggField') ?? '', format: typed('spcFormat') ?? 'auto' };
  else {
    query.sort = { field: typed('spcSortField') ?? '', dir: typed('spcSortDir') === 'desc' ? 'desc' : 'asc' };
    query.limit = Math.max(1, Math.min(1000, Math.round(Number(typed('spcLimit'))) || 50));
  }
  if (card.kind === 'query') {
    query.mode = typed('spcMode') === 'list' ? 'list' : 'table';
    query.fields = [...dialog.querySelectorAll<HTMLInputElement>('#spcCols input:checked')].map((tick) => tick.value);
  }
  if (card.kind === 'ai') {
    const source = typed('spcAiSource') === 'saved' ? 'saved' : 'custom';
    card.ai = { ...card.ai, source, prompt: typed('spcPrompt') ?? '', promptName: typed('spcPromptName') || card.ai?.promptName || '' };
  }
  return { ...card, title: typed('spcTitle')?.trim() || titles[card.kind], query };
}

function save(dialog: HTMLElement, { _isNew, ...draft }: SummaryCard & { _isNew: boolean }): void {
  const page = _spActivePage();
  if (!page) return;
  // The AI may have written a summary since the dialog opened.
  const ai = page.cards.find(({ id }) => id === draft.id)?.ai ?? draft.ai;
  const card = cardFrom(dialog, { ...draft, ...(ai && { ai }) });
  page.cards = _isNew ? [...page.cards, card] : page.cards.map((one) => (one.id === card.id ? card : one));
  void _spSavePage(page);
  _spRenderPage();
}
