import { mkdtempSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import type { AnyRecord } from '#core/shared/records.ts';
import { homeFolder } from '#core/server/home-folder.ts';
import { openStore } from '#core/server/store/open.ts';
import { orgShelf } from '#book/documents/shared/document.ts';
import { makeBook, sizeFor, type Row } from './book.ts';
import { writeBook } from './write.ts';

const now = new Date(2026, 9, 22, 17, 30);
const size = sizeFor(40);
const folder = mkdtempSync(join(tmpdir(), 'zovira-book-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('a book is the same for the same size and moment, and hangs together', () => {
  const entries = [...makeBook(size, now)];
  expect([...makeBook(size, now)]).toEqual(entries);
  const rows = entries.filter((entry): entry is Row => 'record' in entry);
  const ids = new Set(rows.map(({ record }) => record.id));
  expect(ids.size).toBe(rows.length);
  const messages = new Set(rows.map(({ record }) => (record as AnyRecord)['messageId']));
  for (const { table, record } of rows as { table: string; record: AnyRecord }[]) {
    for (const key of ['companyId', 'contactId', 'entityId'])
      if (record[key] && record[key] !== orgShelf.entityId) expect(ids, `${record.id} ${key}`).toContain(record[key]);
    if (record['inReplyTo']) expect(messages).toContain(record['inReplyTo']);
    if (table === 'email') expect(record['date'], record.id).toSatisfy((date: string) => date <= now.toISOString());
    for (const [key, value] of Object.entries(record)) {
      if (typeof value === 'string' && !value.startsWith('data:')) expect(value, key).not.toMatch(/(?<!\{)\{\w+\}|undefined|NaN/);
    }
  }
});

test('what is written many at a time is what the store itself would have written', async () => {
  await writeBook(folder, size, now);
  const store = openStore(folder);
  for (const type of ['company', 'contact', 'opportunity'] as const) {
    const stored = store.getAll(type);
    expect(stored).toHaveLength(size[({ company: 'companies', contact: 'contacts', opportunity: 'deals' } as const)[type]]);
    for (const record of stored) expect(await store.put(type, record)).toMatchObject({ ...record, updatedAt: expect.any(String) });
  }
  expect(store.getLinked('list-1').length).toBeGreaterThan(0);
  await expect(writeBook(folder, size, now)).rejects.toThrow('holds a book already');
  store.close();
});

test('an invented book leaves the user’s own folders alone, wherever it lies', () => {
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) vi.stubEnv(name, join(folder, 'elsewhere'));
  expect(homeFolder({ dataDir: folder })).toBe(join(folder, 'home'));
  expect(homeFolder({ dataDir: join(folder, 'documents') })).toBe(homedir());
  vi.unstubAllEnvs();
});
