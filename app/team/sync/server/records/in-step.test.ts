// Whatever three colleagues do to their records, on the road or at their desks: once all are online again, their books are the same.
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import type { TestApp } from '#core/server/testing.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { exchange, startTeam } from '../../../../../services/cloud/testing-team.ts';
import { makeChance, type Chance } from '../../../../../tests/chaos/chance.ts';

const people = ['ann@quill.example', 'ben@quill.example', 'cal@quill.example'] as const;
/** What one types in each. */
const fields: { readonly [table: string]: readonly string[] } = {
  company: ['city', 'industry'],
  contact: ['title', 'phone'],
  opportunity: ['nextStep', 'description'],
  note: ['text'],
};
const tables = Object.keys(fields).map((table) => tableName(table));

interface Found {
  table: TableName;
  record: AnyRecord;
}
const allOf = ({ store }: TestApp): Found[] => tables.flatMap((table) => store.getAll(table).map((record) => ({ table, record })));

/** One of them does something, or some of them exchange; gives what was done, for whoever looks for the cause. */
async function act(apps: TestApp[], { below, pick }: Chance, step: number): Promise<string> {
  const at = below(apps.length);
  const { store, api } = apps[at]!;
  const [accounts, all, roll] = [store.getAll('company'), allOf(apps[at]!), below(100)];
  // Each write has a time of its own.
  await wait(2);
  if (roll < 25 || !accounts.length) {
    const table = accounts.length ? pick(tables) : tableName('company');
    const companyId = table === 'company' ? '' : pick(accounts).id;
    const named = { companyName: `Firm ${step}`, firstName: `Ada ${step}`, email: `a${step}@x${step}.example`, name: `No ${step}` };
    await store.put(table, { id: `${table}-${step}`, ...named, text: `Said ${step}`, companyId } as AnyRecord);
    return `${at} makes ${table}-${step} at ${companyId}`;
  }
  if (roll >= 75) {
    const online = apps.filter(() => below(2));
    await exchange(...online);
    return `${online.map((app) => apps.indexOf(app)).join()} exchange`;
  }
  const { table, record } = pick(all);
  const other = pick(all.filter((one) => one.table === table)).record;
  if (roll < 55) {
    const field = pick(fields[table]!);
    await store.patch(table, record.id, { [field]: `${field} ${step}` } as Partial<AnyRecord>);
    return `${at} writes the ${field} of ${record.id}`;
  }
  if (roll < 62 && table !== 'company') {
    await store.remove(table, record.id);
    return `${at} deletes ${record.id}`;
  }
  if (roll < 69 && table !== 'company') {
    const companyId = pick(accounts).id;
    await store.patch(table, record.id, { companyId } as Partial<AnyRecord>);
    return `${at} files ${record.id} under ${companyId}`;
  }
  // Two who merge one account into two others at once are left with what is filed under either.
  if (at || other.id === record.id || (table !== 'company' && table !== 'contact')) return '';
  await api(dupesMerge, { type: table, keepId: record.id, mergeIds: [other.id] });
  return `${at} merges ${other.id} into ${record.id}`;
}

/** What a record says, as everybody must read it. */
const told = ({ table, record }: Found): string =>
  [record.id, record['companyId'], ...fields[table]!.map((field) => record[field]), record['firstName'], record['name']].join(' · ');

test.each([3, 6, 21, 24, 29, 42, 50, 56])('three colleagues who work at the same records end with the same ones (%i)', async (seed) => {
  await using team = await startTeam(people);
  const apps: TestApp[] = [...team.installs];
  const chance = makeChance(seed);
  const done: string[] = [];
  for (let step = 0; step < 32; step += 1) done.push(await act(apps, chance, step));
  for (const _ of people) await exchange(...apps);
  const [first, ...others] = apps.map((app) => allOf(app).map(told).toSorted());
  for (const book of others) expect(book, done.filter(Boolean).join('\n')).toEqual(first);
});
