import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { comparePlaces, placeOf, type Place } from '#book/records/shared/cell-order.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { sizeIn } from '#book/records/shared/typed-field.ts';
import { asListed, firstSpelling } from '../../shared/report-values.ts';
import { _repDisplay, _repGroupKeys, _repResolve, specTest, type ReportSpec, type SpecReport } from '../../shared/report-spec.ts';

interface Group {
  count: number;
  /** The numbers of the field that is worked out. */
  sum: number;
  numbers: number;
  min: number;
  max: number;
}
type Worth = (group: Group) => number;
const worths: { readonly [op: string]: Worth } = {
  sum: ({ sum }) => sum,
  avg: ({ sum, numbers }) => (numbers ? sum / numbers : 0),
  min: ({ min, numbers }) => (numbers ? min : 0),
  max: ({ max, numbers }) => (numbers ? max : 0),
};
const countOf: Worth = ({ count }) => count;

/** Runs a spec over the rows of its record type, and the companies that its `company.` fields need. */
export async function _reportRun(
  { fields, filters, groupBy, agg, sort, limit }: ReportSpec,
  rows: readonly AnyRecord[],
  companyById: ReadonlyMap<string, AnyRecord>,
): Promise<Omit<SpecReport, 'money'>> {
  const tests = filters.map((filter) => ({ field: filter.field, passes: specTest(filter) }));
  const [groups, spelled] = [new Map<string, Group>(), firstSpelling()];
  const found: { row: AnyRecord; place: Place }[] = [];
  await eachInSteps(rows, (row) => {
    if (!tests.every(({ field, passes }) => passes(_repResolve(row, field, companyById)))) return;
    found.push({ row, place: placeOf(sort?.field && sizeIn(sort.field, _repResolve(row, sort.field, companyById))) });
    const counted = agg.field && _repResolve(row, agg.field, companyById);
    const number = readAmount(typeof counted === 'boolean' ? Number(counted) : counted, '.');
    const keys = groupBy ? _repGroupKeys(_repResolve(row, groupBy, companyById)) : [];
    for (const key of new Set(keys.map(spelled))) {
      const group = groups.get(key) ?? { count: 0, sum: 0, numbers: 0, min: Infinity, max: -Infinity };
      groups.set(key, group);
      group.count += 1;
      if (number === undefined) continue;
      group.numbers += 1;
      group.sum += number;
      group.min = Math.min(group.min, number);
      group.max = Math.max(group.max, number);
    }
  });
  const isDown = /^desc/i.test(sort?.dir ?? '');
  const inOrder = sort?.field ? await sortInSteps(found, (a, b) => comparePlaces(a.place, b.place, isDown)) : found;
  const worth = (Object.hasOwn(worths, agg.op) && worths[agg.op]) || countOf;
  return {
    total: found.length,
    rows: inOrder.slice(0, limit).map(({ row }) => {
      const shown: AnyRecord = { id: row.id };
      for (const field of fields) shown[field] = _repDisplay(asListed(_repResolve(row, field, companyById)));
      return shown;
    }),
    groups: [...groups]
      .map(([key, group]) => ({ key, count: group.count, numbers: group.numbers, value: worth(group) }))
      .toSorted((a, b) => b.value - a.value),
  };
}
