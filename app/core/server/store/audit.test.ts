import { expect, test, vi } from 'vitest';
import type { AuditRow } from '#core/shared/audit.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Store } from '../store.ts';
import { openTestStore } from './testing.ts';

const deal = tableName('deal');

/** The audit row of one write, without the stamps that every write sets. */
async function auditOf(store: Store, record: AnyRecord, options?: { actor?: string; reason?: string }): Promise<AuditRow | undefined> {
  const before = store.count('audit_log');
  await store.put(deal, record, options);
  const row = store.count('audit_log') > before ? store.getAll('audit_log').at(-1) : undefined;
  const stamps = ['createdAt', 'createdBy', 'updatedAt'];
  return row && { ...row, changes: row.changes.filter(({ k }) => !stamps.includes(k)) };
}

test('the log tells what changed, who did it and why', async () => {
  const store = openTestStore({ self: () => ({ installId: 'install-ann', name: 'Ann', email: '' }) });
  const created = await auditOf(store, { id: 'a', name: 'Harlow', phone: '', tags: [], amount: 0, team: [{ b: 1, a: 2 }] });
  expect(created).toMatchObject({
    action: 'create',
    actor: 'user',
    entityType: 'deal',
    entityId: 'a',
    entityName: 'Harlow',
    installId: 'install-ann',
  });
  expect(created?.id).toMatch(/^aud_[0-9a-z]+_[0-9a-f]{8}$/);
  expect(created).not.toHaveProperty('reason');
  expect(created?.changes.filter(({ k }) => !k.endsWith('InstallId'))).toEqual([
    { k: 'id', to: 'a' },
    { k: 'name', to: 'Harlow' },
    { k: 'amount', to: '0' },
    { k: 'team', to: '[{"a":2,"b":1}]' },
  ]);

  const same = { id: 'a', name: 'Harlow', phone: null, amount: 0, team: [{ a: 2, b: 1 }] };
  expect(await auditOf(store, same)).toBeUndefined();
  const changed = await auditOf(store, { id: 'a', amount: 5, logo: 'x'.repeat(5000) }, { actor: 'system', reason: 'r'.repeat(100) });
  expect(changed).toMatchObject({ action: 'update', actor: 'system', reason: 'r'.repeat(80) });
  expect(changed?.changes).toEqual([
    { k: 'amount', from: '0', to: '5' },
    { k: 'logo', from: '', to: `${'x'.repeat(2000)}…` },
    { k: 'name', from: 'Harlow', to: '' },
    { k: 'team', from: '[{"a":2,"b":1}]', to: '' },
  ]);
  const many = Object.fromEntries(Array.from({ length: 50 }, (_, i) => [`f${i}`, i]));
  expect((await auditOf(store, { id: 'a', ...many }))?.changes).toHaveLength(40);
});

test('no row of the log is written, changed or removed by hand', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a' });
  const [row] = store.getAll('audit_log');
  await expect(store.put('audit_log', { ...row!, actor: 'somebody else' })).rejects.toThrow('by the app alone');
  await expect(store.remove('audit_log', row!.id)).rejects.toThrow('by the app alone');
  expect(store.getAll('audit_log')).toEqual([row]);
});

test('a record is named by its name, its company, its person or its file', async () => {
  const store = openTestStore();
  const cases: [object, string][] = [
    [{ companyName: 'Harlow', firstName: 'Ann' }, 'Harlow'],
    [{ firstName: 'Ann', lastName: 'Lee' }, 'Ann Lee'],
    [{ lastName: 'Lee' }, 'Lee'],
    [{ filename: 'quote.pdf' }, 'quote.pdf'],
    [{ name: 'n'.repeat(200) }, 'n'.repeat(140)],
    [{}, ''],
  ];
  for (const [at, [fields, name]] of cases.entries()) expect((await auditOf(store, { id: `r${at}`, ...fields }))?.entityName).toBe(name);
});

test('rows older than 180 days go soon after the next write', async () => {
  const store = openTestStore();
  const days = (ago: number): string => new Date(Date.now() - ago * 24 * 60 * 60 * 1000).toISOString();
  const rows = { old: days(181), kept: days(179) };
  for (const [id, t] of Object.entries(rows))
    store.rawRun('INSERT INTO audit_log (id, data) VALUES (?, ?)', [id, JSON.stringify({ id, t })]);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    await store.put(deal, { id: 'a' });
    const version = store.tableVersion('audit_log');
    vi.advanceTimersByTime(5000);
    await vi.waitFor(() => expect(store.tableVersion('audit_log')).toBeGreaterThan(version));
  } finally {
    vi.useRealTimers();
  }
  expect(store.getAll('audit_log').map((row) => row.id)).toEqual(['kept', expect.stringMatching(/^aud_/)]);
});

test('a clock that leaps ahead does not clear the log', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a' });
  const now = Date.now();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: now + 400 * 24 * 60 * 60 * 1000 });
  try {
    await store.put(deal, { id: 'b' });
    vi.advanceTimersByTime(5000);
  } finally {
    vi.useRealTimers();
  }
  // The clearing works in steps; a write after it comes last.
  await store.put(deal, { id: 'c' });
  expect(store.count('audit_log')).toBe(3);
});
