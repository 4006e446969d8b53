import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { capital } from '#core/shared/capital.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { ownNames } from '#core/shared/self.ts';
import { isLost, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { customers, wall } from '#mail/filing/server/door.ts';
import { cellTest, type ColumnFilter } from '../../shared/column-filter.ts';
import { quickFilters, type QuickFilter, type QuickFilters } from '../../shared/quick-filters.ts';
import { columns, customTypes, rows } from '../door.ts';
import { recordType } from '../record-type.ts';

/** Who carries a record. */
const carriers = ['agent', 'owner', 'nam', 'accountOwner', 'assignedTo', 'rep'];
const icons: { readonly [type: string]: string } = { company: 'building', contact: 'users', opportunity: 'target', lead: 'users' };
const mostStatuses = 5;

export const answerQuickFilters: Answered = answer(
  quickFilters,
  { type: recordType as z.ZodType<string>, mode: z.string().optional() },
  async ({ type, mode }, app) => ({
    ok: true,
    ...(await filtersFor(app, type as Table, mode)),
  }),
);

async function filtersFor(app: App, type: Table, mode: string | undefined): Promise<QuickFilters> {
  const fields = app.use(columns).getEntityAvailableFields(type);
  // The types of a pack say whose status it is: `listingStatus`, `listingAgent`.
  const own = app.use(customTypes).all().has(type) ? fields : [];
  const bearers = [...carriers.filter((field) => fields.includes(field)), ...own.filter((field) => /agent$/i.test(field))];
  const status = ['stage', 'status'].find((field) => fields.includes(field)) ?? own.find((field) => /status$/i.test(field));
  const all = await app.use(rows).read(
    type,
    [...bearers, status, 'companyId'].filter((field) => field !== undefined),
  );
  const records = await app.use(wall)._wallFilter(type, all, mode || 'both');
  const names = ownNames(app.loadConfig());
  const chips: QuickFilter[] = [];
  // A type may have several such fields; an import fills one, the app another.
  let carrier: string | undefined;
  for (const field of names.length ? bearers : []) {
    const filter = names.length > 1 ? { vals: names } : { op: 'eq', val: names[0]! };
    const n = await countOf(records, field, filter);
    if (!n) continue;
    carrier = field;
    const icon = icons[type] ?? app.use(customTypes).all().get(type)?.icon ?? 'grid';
    chips.push({ key: field, label: 'Mine', n, ...('vals' in filter ? filter : { value: filter.val }), mine: true, icon });
    break;
  }
  if (status) {
    const sets = statusSets(
      status,
      records.map((record) => String(record[status] ?? '').trim()),
    );
    for (const set of sets) chips.push({ ...set, key: status, status: true, n: await countOf(records, status, set) });
  }
  if (type === 'company') chips.push(...(await accountTypes(app, records)));
  const matching = chips.filter(({ n }) => n > 0);
  return { chips: matching, total: records.length, defaultMine: carrier === 'agent' && matching.some(({ mine }) => mine) };
}

/** A book without customers has nothing to tell apart. */
async function accountTypes(app: App, records: readonly AnyRecord[]): Promise<QuickFilter[]> {
  const ids = await app.use(customers).ids();
  const size = (await keepInSteps(records, ({ id }) => ids.has(id))).length;
  if (!size) return [];
  return [
    { key: 'accountType', label: 'Customers', n: size, value: 'customer', status: true },
    { key: 'accountType', label: 'Prospects', n: records.length - size, value: 'prospect', status: true },
  ];
}

async function countOf(records: readonly AnyRecord[], field: string, filter: ColumnFilter): Promise<number> {
  const passes = cellTest(filter);
  return (await keepInSteps(records, (record) => passes(record[field]))).length;
}

async function keepInSteps(records: readonly AnyRecord[], passes: (record: AnyRecord) => boolean): Promise<AnyRecord[]> {
  const kept: AnyRecord[] = [];
  await eachInSteps(records, (record) => void (passes(record) && kept.push(record)));
  return kept;
}

/** What has stages is open, won or lost; other records have the statuses that most of them carry. */
function statusSets(field: string, statuses: readonly string[]): { label: string; vals: string[] }[] {
  // An import may write a status with other capitals than the app.
  const counted = [...Map.groupBy(statuses.filter(Boolean), (status) => status.toLowerCase()).values()]
    .sort((a, b) => b.length - a.length)
    .map((same) => [...new Set(same)]);
  if (field !== 'stage') return counted.slice(0, mostStatuses).map((vals) => ({ label: capital(vals[0] ?? ''), vals }));
  return Object.entries({ Open: isOpen, Won: isWon, Lost: isLost }).map(([label, test]) => ({
    label,
    vals: counted.flat().filter((stage) => test({ stage })),
  }));
}
