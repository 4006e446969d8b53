import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, filterInSteps } from '#core/server/pause.ts';
import { capital } from '#core/shared/capital.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { ownNames } from '#core/shared/self.ts';
import { optedOutElsewhere, optOutFlags } from '#book/contacts/shared/contact-status.ts';
import { isLost, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { customers, wall } from '#mail/filing/server/door.ts';
import { cellTest, type ColumnFilter } from '../../shared/column-filter.ts';
import { plainField } from '../../shared/field-key.ts';
import { quickFilters, type QuickFilter, type QuickFilters } from '../../shared/quick-filters.ts';
import { columns, customTypes, rows } from '../door.ts';
import { recordType } from '../record-type.ts';

/** Who carries a record. Only some accounts have a `nam`, and theirs is their owner. */
const carriers = ['agent', 'owner', 'accountOwner', 'nam', 'assignedTo', 'rep'];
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
  const definition = app.use(customTypes).all().get(type);
  const own = definition ? fields : [];
  // People call the fields of their types "Owner" and "Assigned to".
  const called = (name: string): string[] =>
    fields.includes(name) ? [name] : own.filter((field) => plainField(field) === plainField(name)).slice(0, 1);
  const bearers = [...carriers.flatMap(called), ...own.filter((field) => /agent$/i.test(field))];
  const status =
    ['stage', 'status'].flatMap(called)[0] ??
    own.find((field) => /status$/i.test(field)) ??
    // In any language, what the user made a label tells how far a record is.
    own.find((field) => definition?.fieldTypes?.[field] === 'pill');
  const all = await app.use(rows).read(
    type,
    [...bearers, status, 'companyId', ...(type === 'contact' ? ['partnerId', ...optOutFlags] : [])].filter((field) => field !== undefined),
  );
  const onSide = await app.use(wall)._wallFilter(type, all, mode || 'both');
  // The people of partners stand with their partner, and not in the list.
  const records = type === 'contact' ? await filterInSteps(onSide, ({ partnerId }) => !partnerId) : onSide;
  const names = ownNames(app.loadConfig());
  const chips: QuickFilter[] = [];
  // A type may have several such fields; an import fills one, the app another.
  let carrier: string | undefined;
  for (const field of names.length ? bearers : []) {
    const filter = names.length > 1 ? { vals: names } : { op: 'eq', val: names[0]! };
    const n = countOf(await valuesIn(records, (record) => [record[field]]), filter);
    if (!n) continue;
    carrier = field;
    const icon = icons[type] ?? definition?.icon ?? 'grid';
    chips.push({ key: field, label: 'Mine', n, ...('vals' in filter ? filter : { value: filter.val }), mine: true, icon });
    break;
  }
  if (status) {
    // The list finds who opted out elsewhere by that, and by their status.
    const isOut = (record: AnyRecord): boolean => type === 'contact' && optedOutElsewhere(record);
    const values = await valuesIn(records, (record) => [record[status], ...(isOut(record) ? ['opt-out'] : [])]);
    for (const set of statusSets(status, values)) chips.push({ ...set, key: status, status: true, n: countOf(values, set) });
  }
  if (type === 'company') chips.push(...(await accountTypes(app, records)));
  const matching = chips.filter(({ n }) => n > 0);
  return { chips: matching, total: records.length, defaultMine: carrier === 'agent' && matching.some(({ mine }) => mine) };
}

/** A book without customers has nothing to tell apart. */
async function accountTypes(app: App, records: readonly AnyRecord[]): Promise<QuickFilter[]> {
  const ids = await app.use(customers).ids();
  const size = ids.size && (await filterInSteps(records, ({ id }) => ids.has(id))).length;
  if (!size) return [];
  return [
    { key: 'accountType', label: 'Customers', n: size, value: 'customer', status: true },
    { key: 'accountType', label: 'Prospects', n: records.length - size, value: 'prospect', status: true },
  ];
}

/** What records hold, and how many of them: a large book has few statuses and owners. */
type Values = ReadonlyMap<unknown, number>;

async function valuesIn(records: readonly AnyRecord[], valuesOf: (record: AnyRecord) => unknown[]): Promise<Values> {
  const found = new Map<unknown, number>();
  await eachInSteps(records, (record) => {
    for (const value of valuesOf(record)) found.set(value, (found.get(value) ?? 0) + 1);
  });
  return found;
}

function countOf(values: Values, filter: ColumnFilter): number {
  const passes = cellTest(filter);
  return [...values].reduce((sum, [value, n]) => sum + (passes(value) ? n : 0), 0);
}

/** What has stages is open, won or lost; other records have the statuses that most of them carry. */
function statusSets(field: string, values: Values): { label: string; vals: string[] }[] {
  const texts = [...values].map(([value, n]) => ({ text: String(value ?? '').trim(), n })).filter(({ text }) => text);
  // An import may write a status with other capitals than the app.
  const counted = [...Map.groupBy(texts, ({ text }) => text.toLowerCase()).values()]
    .map((same) => ({ vals: [...new Set(same.map(({ text }) => text))], n: same.reduce((sum, { n }) => sum + n, 0) }))
    .toSorted((a, b) => b.n - a.n)
    .map(({ vals }) => vals);
  if (field !== 'stage') return counted.slice(0, mostStatuses).map((vals) => ({ label: capital(vals[0] ?? ''), vals }));
  return Object.entries({ Open: isOpen, Won: isWon, Lost: isLost }).map(([label, test]) => ({
    label,
    vals: counted.flat().filter((stage) => test({ stage })),
  }));
}
