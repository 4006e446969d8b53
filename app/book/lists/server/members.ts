import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { domOf } from '#core/shared/domain.ts';
import { tableName } from '#core/shared/records.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { ColumnFilter, ColumnFilters } from '#book/records/shared/column-filter.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { customTypes, rows } from '#book/records/server/door.ts';
import type { List, ListItem } from '../shared/list.ts';
import { addressOf } from '../shared/pasted-links.ts';

const mostLinks = 300;
const mostMatches = 300;
const linkable = ['company', 'partner', 'contact', 'opportunity'].map(tableName);
type CompanyOf = (id: string) => Fields | null;

export async function _listItemsFor(app: App, list: List, type?: string): Promise<ListItem[]> {
  const members: Members = new Map();
  if (type && list.id) for (const item of linkedItems(app, list.id)) take(members, item);
  for (const item of [list.listItems, list.items].find(Array.isArray) ?? []) take(members, item);
  for (const item of await _listResolveRules(app, list)) take(members, item);
  return [...members.values()];
}

/** The ids of the records that a list's filters match now, as the grid at work with the same filters shows them. */
export async function filteredIds(app: App, { entityType = '', colFilters = {} }: List): Promise<string[]> {
  if (!Object.keys(colFilters).length || !app.use(customTypes)._svTypeKnown(entityType)) return [];
  const type = tableName(entityType.trim());
  const found = await app.use(rows).select(type, { filters: gridFilters(colFilters) });
  const listed = await mayBeListed(
    app,
    type,
    found.map((id) => ({ id })),
  );
  return listed.map(({ id }) => id);
}

/** Those that a list may take by itself, for mail to many goes to lists: neither the user's dentist nor whoever waits for their review. */
export async function mayBeListed<Row extends { id: string }>({ store, use }: App, type: string, found: readonly Row[]): Promise<Row[]> {
  const waiting = new Set(
    (await store.findLiteSoon(tableName(type), ['_pendingConfirm'])).flatMap((row) => (isUnderReview(row) ? row.id : [])),
  );
  const ofWork = await use(wall).ofWork(type, found);
  return waiting.size ? ofWork.filter(({ id }) => !waiting.has(id)) : ofWork;
}

export async function _listResolveRules(app: App, list: List): Promise<ListItem[]> {
  const ids = await filteredIds(app, list);
  if (!ids.length) return [];
  const type = tableName((list.entityType ?? '').trim());
  const members: Members = new Map();
  for (const id of ids) {
    take(members, itemOf(type, app.store.get(type, id) ?? { id }, companyIn(app)));
    if (members.size === mostMatches) break;
    const due = pause();
    if (due) await due;
  }
  return [...members.values()];
}

type Members = Map<string, ListItem>;

/** Each site under each name once. */
function take(members: Members, item: ListItem | null): void {
  const key = `${item?.domain ?? ''}|${item?.name?.toLowerCase() ?? ''}`;
  if (item && key !== '|' && !members.has(key)) members.set(key, item);
}

/** Lists that were not made from a view hold bare values, or a condition's value as `value`. */
function gridFilters(filters: { [field: string]: unknown }): ColumnFilters {
  return Object.fromEntries(Object.entries(filters).map(([field, filter]) => [field, gridFilter(filter)]));
}

function gridFilter(filter: unknown): ColumnFilter {
  if (!filter || typeof filter !== 'object') return typeof filter === 'string' ? filter : { op: 'eq', val: String(filter ?? '') };
  const { op, value } = filter as { op?: string; value?: unknown };
  return value === undefined ? (filter as ColumnFilter) : { op: op || 'eq', val: String(value ?? '') };
}

function linkedItems(app: App, listId: string): ListItem[] {
  const companyOf = companyIn(app);
  return app.store
    .getLinked(listId)
    .slice(0, mostLinks)
    .flatMap((id) => {
      const type = linkable.find((one) => app.store.get(one, id));
      return (type && itemOf(type, app.store.get(type, id)!, companyOf)) || [];
    });
}

function itemOf(type: string, record: Fields & { id: string }, companyOf: CompanyOf): ListItem | null {
  const item = _listItemFromRecord(record, companyOf);
  return item && { ...item, record: { type, id: record.id } };
}

function companyIn({ store }: App): CompanyOf {
  return (id) => store.get(tableName('company'), id);
}

/** A record as a named link; its company's site, or the domain of its e-mail, stands in for one of its own. */
export function _listItemFromRecord(record: Fields, companyOf: CompanyOf): ListItem | null {
  const person = personName(record);
  const name = firstText(record, 'name', 'companyName') || person || firstText(record, 'title');
  const mailDomain = _domainFromEmail(firstText(record, 'email'));
  const ownDomain = isFreeMail(mailDomain) ? '' : mailDomain;
  const site = siteIn(record) || siteIn(companyOf(firstText(record, 'companyId')) ?? {}) || ownDomain;
  if (!site && !name) return null;
  const domain = domOf(site);
  return { name: name || domain, url: site && addressOf(site), domain, note: '' };
}

function siteIn(record: Fields): string {
  return firstText(record, 'website', 'companyUrl', 'url', 'domain');
}
