/** The first column: the records of a kind, filtered, ordered, and the starred ones on top. */
import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, openList, rowsOf, select, type RowsView } from '#core/page/kit.ts';
import { type HeldList, readAgain } from '#core/page/long-list.ts';
import { showToast } from '#core/page/toast.ts';
import { request } from '#core/shared/route.ts';
import { unaccented } from '#core/shared/searched.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { deepDiveList, type DeepDiveRow } from '../../shared/dd-list.ts';
import { _ddState, type ListFilter } from '../state.ts';

const filters: Record<ListFilter, string> = {
  active: 'Latest activity',
  opps: 'With opportunities',
  fav: 'Starred',
  mostcontacts: 'Most contacts',
  fewcontacts: 'Fewest contacts',
  all: 'A to Z',
};

const held = new Map<string, HeldList<DeepDiveRow>>();

/** Reads the records of the current kind; throws a sentence when they can't be had. */
export async function _ddLoadList(): Promise<void> {
  const { entityType: type } = _ddState;
  const { path } = request(deepDiveList, { type, mode: on._zvUiMode() });
  const read = await readAgain<DeepDiveRow, object, DeepDiveRow>(path, 'companies', (row) => row, held.get(type));
  held.clear();
  if (read.tag) held.set(type, read);
  // Another kind was chosen meanwhile.
  if (type === _ddState.entityType) _ddState.companies = read.rows;
}

const isStarred = ({ name }: DeepDiveRow): boolean => Object.hasOwn(_ddState.starred, name.toLowerCase());

function kept(rows: readonly DeepDiveRow[]): readonly DeepDiveRow[] {
  if (_ddState.filter === 'opps') return rows.filter(({ id }) => Object.hasOwn(_ddState.oppCids, id));
  return _ddState.filter === 'fav' ? rows.filter(isStarred) : rows;
}

function ordered(rows: readonly DeepDiveRow[]): readonly DeepDiveRow[] {
  const { filter } = _ddState;
  if (filter === 'fewcontacts') return rows.toSorted((a, b) => (a.count ?? 0) - (b.count ?? 0));
  if (filter === 'mostcontacts') return rows.toSorted((a, b) => (b.count ?? 0) - (a.count ?? 0));
  if (filter !== 'all') return rows;
  const keyed = rows.map((row) => ({ row, key: unaccented(row.name) }));
  return keyed.sort((a, b) => (a.key < b.key ? -1 : Number(a.key > b.key))).map(({ row }) => row);
}

/** The rows that show, the starred ones first. */
export function _ddFilteredCompanies(): DeepDiveRow[] {
  const rows = ordered(kept(_ddState.companies));
  return [...rows.filter(isStarred), ...rows.filter((row) => !isStarred(row))];
}

function star(row: DeepDiveRow): Html {
  const starred = isStarred(row);
  return html`<button type="button" class="dd-star" title="Star to keep on top" aria-label="Star ${row.name}" aria-pressed="${String(starred)}"
    onclick="${call('_ddToggleStar', row.name)}">${starred ? '★' : '☆'}</button>`;
}

function rowHtml(row: DeepDiveRow, isLastStar: boolean): Html {
  const { id, name, count, lastActivityAt } = row;
  const under = [count !== undefined && `${count}c`, on._coAgoLabel(lastActivityAt)].filter(Boolean).join(' · ');
  const chosen = id === _ddState.companyId;
  return html`<div class="li can-press dd-record${chosen && ' on'}${isLastStar && ' last-star'}" title="${name}">${star(row)}
    <i class="dd-dot" style="background:${on._inboxDomColor(id || name).c}"></i>
    <span class="two"><span><span class="cut">${name || '(unnamed)'}</span></span><span class="cut">${under}</span></span></div>`;
}

let view: RowsView<DeepDiveRow> | undefined;
let shown: DeepDiveRow[] = [];
let lastStar: DeepDiveRow | undefined;

/** The first column: what chooses and filters the records, and the place of the list. */
export function _ddCompaniesHtml(): Html {
  const kinds = [{ type: 'company', label: 'Companies' }, { type: 'contact', label: 'Contacts' }, ...(_ddState.types ?? [])];
  return html`<div class="dd-bar">
      ${select({ label: 'Records', bare: true, value: _ddState.entityType, choices: kinds.map(({ type, label }) => ({ value: type, label })), change: call('_ddSetEntityType', value) })}
      ${select({ label: 'Order and filter', bare: true, value: _ddState.filter, choices: Object.entries(filters).map(([key, label]) => ({ value: key, label })), change: call('_ddSetFilter', value) })}
    </div><div id="ddRecords"></div>`;
}

/** What the rows that show were made from. */
let arranged: unknown[] = [];

function arrange(): void {
  const { companies, oppCids, filter, starred } = _ddState;
  const from = [companies, oppCids, filter, JSON.stringify(starred)];
  if (from.every((one, at) => one === arranged[at])) return;
  arranged = from;
  shown = _ddFilteredCompanies();
  const stars = shown.findIndex((row) => !isStarred(row));
  lastStar = stars > 0 ? shown[stars - 1] : undefined;
}

function noneYet(): Html {
  const add = button({ label: 'Add one', small: true, press: call('_etNewRecord', _ddState.entityType) });
  return empty({ text: 'Nothing is on file yet.', action: add });
}

/** Draws the list anew, with its controls. */
export function drawCompanies(): void {
  const column = document.getElementById('ddCol1');
  if (!column) return;
  column.innerHTML = _ddCompaniesHtml().text;
  arrange();
  view = openList(column.querySelector<HTMLElement>('#ddRecords')!, {
    label: 'Records',
    rows: rowsOf(shown),
    write: (row) => rowHtml(row, row === lastStar),
    empty: _ddState.companies.length ? empty({ text: 'No companies match this filter.' }) : noneYet(),
    open: ({ id }) => on._ddSelectCompany(id),
  });
}

/** Shows the rows as they are now, where the list stands. */
export function showCompanies(): void {
  arrange();
  view?.show(rowsOf(shown));
}

/** Marks the chosen record among the rows in view. */
export function markChosen(): void {
  view?.redraw();
}

export function _ddSetFilter(filter: string): void {
  _ddState.filter = filter as ListFilter;
  showCompanies();
}

async function storeStar(name: string, isNew: boolean): Promise<void> {
  const config = await ask(readConfig, {});
  const others = 'ok' in config ? [] : (config.starredCompanies ?? []).filter((one) => one.toLowerCase() !== name.toLowerCase());
  const starredCompanies = isNew ? [...others, name] : others;
  const answer = 'ok' in config ? config : await ask(writeConfig, { starredCompanies });
  if (answer.ok) return void Object.assign(on._zvCfgCache ?? {}, { starredCompanies });
  showToast({ kind: 'error', title: 'The star was not saved', msg: answer.error });
}

/** Each star is added to the list that the one before has left. */
let starred: Promise<void> = Promise.resolve();

/** Stars a record by its name, or takes its star away; the inbox and the record's own page keep the same list. */
export async function _ddToggleStar(name: string): Promise<void> {
  const key = name.toLowerCase();
  if (!key) return;
  const isNew = !Object.hasOwn(_ddState.starred, key);
  if (isNew) _ddState.starred[key] = 1;
  else delete _ddState.starred[key];
  showCompanies();
  starred = starred.then(() => storeStar(name, isNew));
  await starred;
}
