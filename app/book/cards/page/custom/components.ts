import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox } from '#core/page/kit.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { isProtected, labelOf } from '#book/records/shared/columns.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { queryMeta, queryRecords } from '#insight/dashboards/shared/query.ts';
import { listComponents, type Component } from '#zones/hub/shared/component.ts';
import { blocksOf, type Block } from '../../shared/custom-card.ts';
import { _ccFieldBadgeHtml, _ccSplitVals } from './badges.ts';
import { _CC_RELATIONS } from './bindings.ts';
import { isFile } from './field-defs.ts';
import { readable } from './flatten.ts';

export interface ComponentItem {
  label: string;
  title?: string;
  record: AnyRecord;
}
interface Source {
  label: string;
  /** Where its items come from: when one of these changes, the card is drawn anew. */
  tables: readonly string[];
  /** The record types on whose cards it is offered; every type when absent. */
  fits?: readonly string[];
  resolve(type: string, id: string, record: AnyRecord): Promise<ComponentItem[]>;
  enrich?(items: ComponentItem[], type: string, id: string, record: AnyRecord): Promise<void>;
  /** The fields that only `enrich` brings: it runs when a card shows one of them. */
  enrichKeys?: readonly string[];
  enrichFields?: readonly { key: string; label: string }[];
  /** The record type of the items. */
  entityType?: string;
  /** It has a look of its own, and no fields to choose. */
  richOnly?: true;
}

/** The people who work at an account. */
async function people(type: string, id: string): Promise<ComponentItem[]> {
  const filters = [{ field: `${type}Id`, op: 'eq', value: id }];
  const answer = id ? await ask(queryRecords, { type: 'contact', filters, limit: 100 }) : undefined;
  return answer?.ok ? answer.rows.map((record) => ({ label: displayName('contact', record), record })) : [];
}

/** The same deals as in the page's own card of them. */
async function dealsOf(type: string, id: string): Promise<ComponentItem[]> {
  const answer = id ? await ask(recordDeals, { id, type: tableName(type) }) : undefined;
  return answer?.ok ? answer.links.map(({ name, record }) => ({ label: name, record })) : [];
}

async function countDeals(items: ComponentItem[], type: string, id: string): Promise<void> {
  const deals = (await dealsOf(type, id)).map(({ record }) => record['contactId']);
  for (const { record } of items) record['deals'] = deals.filter((contactId) => contactId === record.id).length;
}

export const _CC_COMPONENTS: Readonly<Record<string, Source>> = {
  contacts: {
    label: 'People at the account',
    tables: ['contact', 'opportunity'],
    fits: ['company', 'partner'],
    entityType: 'contact',
    resolve: people,
    enrich: countDeals,
    enrichKeys: ['deals'],
    enrichFields: [{ key: 'deals', label: 'Deals' }],
  },
  deals: {
    label: 'Deals',
    tables: ['opportunity'],
    fits: ['company', 'partner', 'contact'],
    entityType: 'opportunity',
    resolve: dealsOf,
  },
  account_data: {
    label: 'Stored data (scorecards, tables, summaries)',
    tables: ['component'],
    richOnly: true,
    async resolve(entityType, entityId) {
      const answer = await ask(listComponents, { entityType, entityId });
      return answer.ok ? answer.components.map((one) => ({ label: one.title, record: { ...one, __cc: 'account_data' } })) : [];
    },
  },
};
const sourceOf = (id: string): Source | undefined => (Object.hasOwn(_CC_COMPONENTS, id) ? _CC_COMPONENTS[id] : undefined);

/** The tables that a line of a card reads beside its own record. */
export function tablesOf({ component = '', binding }: Block): readonly string[] {
  if (component) return sourceOf(component)?.tables ?? [];
  const relation = binding?.relation ?? '';
  return Object.hasOwn(_CC_RELATIONS, relation) ? [_CC_RELATIONS[relation]!.targetType] : [];
}

export function _ccComponentsFor(type: string): { id: string; label: string }[] {
  return Object.entries(_CC_COMPONENTS).flatMap(([id, { label, fits }]) => (!fits || fits.includes(type) ? { id, label } : []));
}

export type ComponentData = { [component: string]: ComponentItem[] };

/** Reads every component that the cards of a page show, each once and all at the same time. One that fails is empty. */
export async function _ccResolveComponents(type: string, record: AnyRecord, layout: readonly LayoutEntry[]): Promise<ComponentData> {
  const shown = new Map<string, Set<string>>();
  for (const { component, display } of layout.flatMap(blocksOf))
    if (component) shown.set(component, new Set([...(shown.get(component) ?? []), ...(display?.fields ?? [])]));
  const found = [...shown].map(async ([id, fields]): Promise<[string, ComponentItem[]]> => {
    const source = sourceOf(id);
    const items = (await source?.resolve(type, record.id || '', record).catch(() => [])) ?? [];
    if (source?.enrichKeys?.some((key) => fields.has(key))) await source.enrich?.(items, type, record.id, record).catch(() => {});
    return [id, items];
  });
  return Object.fromEntries(await Promise.all(found));
}

export function _ccCompFieldVal({ record }: ComponentItem, key: string): string {
  const value = record[key];
  return Array.isArray(value)
    ? _ccSplitVals(value).join(', ')
    : readable(key, value && typeof value === 'object' ? cellText(value) : value);
}
const shownField = (item: ComponentItem, key: string): Html | string =>
  _ccFieldBadgeHtml(key, item.record[key]) || _ccCompFieldVal(item, key);

export function _ccPillsHtml(items: readonly ComponentItem[], fields: readonly string[]): Html {
  if (!items.length) return html`—`;
  const one = ({ label, title, record }: ComponentItem): Html =>
    html`<span class="cc-pill" title="${title ?? ''}">${label} ${fields.map((key) => _ccFieldBadgeHtml(key, record[key]))}</span>`;
  return html`<div class="cc-pills">${items.map(one)}</div>`;
}

export function _ccCompListHtml(items: readonly ComponentItem[], fields: readonly string[]): Html {
  return html`${items.map((item) => {
    const parts = fields.map((key) => shownField(item, key)).filter(String);
    return html`<div class="cc-item"><span><b>${item.label}</b>${parts.length > 0 && ' — '}${parts.map((part, at) => html`${at > 0 && ' · '}${part}`)}</span></div>`;
  })}`;
}

export function _ccCompTableHtml(items: readonly ComponentItem[], fields: readonly string[]): Html {
  const line = (item: ComponentItem): Html =>
    html`<tr><td><b>${item.label}</b></td>${fields.map((key) => html`<td>${shownField(item, key)}</td>`)}</tr>`;
  return html`<div class="cc-table"><table><thead><tr><th>Name</th>${fields.map((key) => html`<th>${labelOf(key)}</th>`)}</tr></thead><tbody>${items.map(line)}</tbody></table></div>`;
}

/** One piece of data that is stored on the record, in the look of its kind. */
export function _ccAccountDataHtml({ id, kind, title, summary, data = {} }: Component): Html {
  const metric = ({ label, value, score }: { label: string; value: string; score?: number | null }): Html | '' | false => {
    const badge = typeof score === 'number' && _ccFieldBadgeHtml('score', score);
    // Imported scores stand in both.
    const words = value && Number.parseFloat(value) !== score && value;
    return (words || badge) && html`<div><dt>${label}</dt><dd>${words} ${badge}</dd></div>`;
  };
  const looks: Record<Component['kind'], () => unknown> = {
    scorecard: () => data.groups?.map(({ label, metrics }) => html`<h4>${label}</h4><dl class="facts">${metrics.map(metric)}</dl>`),
    summary: () => html`<p class="cc-text">${data.text || summary}</p>`,
    table: () =>
      html`<div class="cc-table"><table><thead><tr>${data.columns?.map((name) => html`<th>${name}</th>`)}</tr></thead><tbody>${data.rows?.map((row) => html`<tr>${row.map((cell) => html`<td>${cell}</td>`)}</tr>`)}</tbody></table></div>`,
    listing: () =>
      data.items?.map(
        (item) =>
          html`<div class="cc-item"><span><b>${item.title}</b> ${[item.subtitle, ...(item.meta ?? [])].filter(Boolean).join(' · ')}</span></div>`,
      ),
  };
  return html`<section class="cc-data"><header><h4 class="cut">${title}</h4>${button({ label: 'Edit', small: true, press: call('_ccEditData', id) })}</header>${looks[kind]?.()}</section>`;
}

export function _ccComponentRender(id: string, items: readonly ComponentItem[], display: Block['display'] = {}): Html {
  const isData = id === 'account_data' || items[0]?.record['__cc'] === 'account_data';
  const add = (label: string): Html => button({ label, small: true, press: call('_ccEditData', '') });
  if (!items.length) return isData ? html`<p class="muted">No data yet. ${add('Add data')} — shows here and in zones.</p>` : html`—`;
  if (isData) return html`${items.map(({ record }) => _ccAccountDataHtml(record as unknown as Component))}${add('+ Add data')}`;
  const { style, fields = [] } = display;
  return (style === 'table' ? _ccCompTableHtml : style === 'list' ? _ccCompListHtml : _ccPillsHtml)(items, fields);
}

/** Opens the form in which data is put on the open record, on a stored component or a new one. */
export function _ccEditData(componentId: string): void {
  const open = on._entityDetailState;
  if (!open) return;
  const { type, id, record } = open;
  void on.openAddData(type || 'company', record.id || id, displayName(type, record), componentId, () => on._entityDetailRefresh());
}

const _ccCompFieldsCache: { [component: string]: { key: string; label: string }[] } = {};

/** The fields that a card can show of a component's items. */
export async function _ccComponentFields(id: string): Promise<{ key: string; label: string }[]> {
  if (_ccCompFieldsCache[id]) return _ccCompFieldsCache[id];
  const [source, open] = [sourceOf(id), on._entityDetailState];
  if (!source || source.richOnly) return (_ccCompFieldsCache[id] = []);
  const [meta, items] = await Promise.all([
    source.entityType ? ask(queryMeta, { type: source.entityType }) : undefined,
    open ? source.resolve(open.type, open.id, open.record).catch(() => []) : [],
  ]);
  const some = items.slice(0, 20).map(({ record }) => record);
  const seen = some.flatMap((record) => Object.keys(record).map((key) => ({ key, label: labelOf(key) })));
  const tells = (key: string): boolean => key !== '' && key !== 'id' && !isProtected(key) && !some.some((record) => isFile(record[key]));
  const fields = new Map<string, string>();
  for (const { key, label } of [...(source.enrichFields ?? []), ...(meta?.ok ? meta.fields : []), ...seen])
    if (tells(key) && !fields.has(key)) fields.set(key, label || labelOf(key));
  return (_ccCompFieldsCache[id] = [...fields].map(([key, label]) => ({ key, label })));
}

/** The fields that the dialog ticks when it opens on a stored block. */
let _ccCompEditDisplay: readonly string[] = [];
export function preselect(fields: readonly string[] = []): void {
  _ccCompEditDisplay = fields;
}

/** Fills the choice of fields for the component that was picked. */
export async function _ccCompPickChange(): Promise<void> {
  const [picked, place, style] = ['ccbComponent', 'ccbCompFields', 'ccbCompStyleWrap'].map((id) => document.getElementById(id));
  const id = (picked as HTMLSelectElement | null)?.value ?? '';
  if (!place) return;
  place.replaceChildren();
  const isRich = sourceOf(id)?.richOnly === true;
  if (style) style.hidden = !id || isRich;
  if (!id) return;
  const chosen = _ccCompEditDisplay;
  _ccCompEditDisplay = [];
  if (isRich) {
    const text =
      'This component renders its own layout (scorecards, tables, summaries, listings). Nothing to configure — add data on the card once it’s placed.';
    return void (place.innerHTML = html`<p class="hint">${text}</p>`.text);
  }
  const fields = await _ccComponentFields(id);
  if ((picked as HTMLSelectElement).value !== id) return;
  const ticks = fields.map(({ key, label }) =>
    checkbox({ label, value: key, checked: chosen.includes(key), more: { class: 'chk ccb-cf' } }),
  );
  place.innerHTML = html`${ticks.length ? ticks : html`<p class="hint">No fields available for this component.</p>`}`.text;
}
