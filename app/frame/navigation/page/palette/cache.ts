import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { request } from '#core/shared/route.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { companyList, type CompanyRow } from '#book/companies/shared/company-list.ts';
import { dealList } from '#book/deals/shared/deal-routes.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { numberFields } from '#book/records/shared/number-fields.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { namedBeside } from '#book/records/shared/ref-routes.ts';
import { recordList } from '#book/records/shared/record-routes.ts';
import { savedViews, type SavedView } from '#book/records/shared/saved-view.ts';
import { showsIn } from '#mail/filing/shared/sides.ts';
import { companySides, sideAmong } from '#mail/filing/shared/wall.ts';
import { type Finder, finder } from '../../shared/rank.ts';
import { _navItems } from '../items.ts';
import { _zvUiMode, hasPage } from '../mode.ts';
import { inSteps, readRows } from './read-rows.ts';

export interface CustomRecord {
  type: string;
  rec: AnyRecord & { name?: string; company?: string; sku?: string };
  /** Its fields that hold a number by which people call for it. */
  numbers: readonly string[];
}
interface Cache {
  companies: CompanyRow[];
  opps: Opportunity[];
  /** Those who are no contact yet. */
  leads: Lead[];
  custom: CustomRecord[];
}
/** The views that the user saved of their lists. */
export let views: readonly SavedView[] = [];
type Finders = { [Key in keyof Cache]: Finder<Cache[Key][number]> };

/** The records that the palette answers from on the very key pressed. */
export let _cmdkCache: Cache = { companies: [], opps: [], leads: [], custom: [] };
export let finders: Finders = {
  companies: finder(
    (company) => company.name,
    (company) => company.domain || company.url,
  ),
  opps: finder(
    (deal) => deal.name,
    (deal) => deal.company || deal.partnerName,
  ),
  leads: finder(
    (lead) => displayName('lead', lead),
    (lead) => `${lead.company ?? ''} ${lead.email ?? ''}`,
  ),
  custom: finder(
    ({ rec }) => rec.name,
    // A product is asked for by its article number, too, and a machine by its own.
    ({ rec, numbers }) =>
      [rec.company || namedBeside(rec), rec.sku, ...numbers.map((key) => (rec as Fields)[key])].filter(Boolean).join(' '),
  ),
};

async function refilled<Item>(before: Finder<Item>, was: Item[], items: Item[]): Promise<Finder<Item>> {
  if (was === items) return before;
  const next = before.empty();
  await inSteps(items, 500, (some) => next.add(some));
  return next;
}

let running: Promise<void> | undefined;

/** Reads all lists again at once; until the last one is in, the earlier ones answer. */
export function refill(): Promise<void> {
  return (running ??= readAll().finally(() => (running = undefined)));
}

/** Leads stand on the side of their account, and on both without one. */
async function makeSideTest(): Promise<(row: { companyId?: string }) => boolean> {
  const [mode, sides] = [_zvUiMode(), await ask(companySides, {})];
  if (!sides.ok) return () => true;
  const sideOf = sideAmong(sides);
  return ({ companyId }) => !companyId || showsIn(sideOf(companyId), mode);
}

async function readAll(): Promise<void> {
  const inMenus = _navItems.flatMap(({ id }) => (id.startsWith('custom:') ? id.slice(7) : []));
  // Lists have a page of their own in the menus.
  const types = [...new Set([...inMenus, 'list'])].filter((type) => type && type !== 'lead' && hasPage(`custom:${type}`));
  const [isOnSide, saved, companies, opps, leads, ...records] = await Promise.all([
    makeSideTest(),
    ask(savedViews, {}),
    readRows<CompanyRow>(request(companyList, { mode: _zvUiMode() }).path, 'companies'),
    readRows<Opportunity>(request(dealList, { mode: _zvUiMode() }).path, 'opps'),
    readRows<Lead>(request(recordList, { type: 'lead' }).path, 'records'),
    ...types.map((type) => readRows(request(recordList, { type }).path, 'records')),
  ]);
  if (saved.ok) ({ views } = saved);
  const next: Cache = {
    companies,
    opps,
    leads: leads.filter((lead) => !lead.converted && !lead.contactId && isOnSide(lead)),
    custom: records.flatMap((some, at) => {
      const type = types[at] ?? '';
      const numbers = numberFields(on._edtDef(type) ?? undefined);
      return some.map((rec) => ({ type, rec, numbers }));
    }),
  };
  finders = {
    companies: await refilled(finders.companies, _cmdkCache.companies, next.companies),
    opps: await refilled(finders.opps, _cmdkCache.opps, next.opps),
    leads: await refilled(finders.leads, _cmdkCache.leads, next.leads),
    custom: await refilled(finders.custom, _cmdkCache.custom, next.custom),
  };
  _cmdkCache = next;
}
