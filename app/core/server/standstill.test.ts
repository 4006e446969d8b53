import { readFileSync } from 'node:fs';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { standstill } from './standstill.ts';
import { startTestApp } from './testing.ts';

test('while all stands still nothing is written, every table is emptied to the last byte, and a failure lets the app go on', async () => {
  const app = await startTestApp([]);
  const still = app.use(standstill);
  const bytes = (): boolean => ['', '-wal'].some((part) => readFileSync(app.store.path + part).includes('Marsvik'));
  let runs = 0;
  app.every('count', 5, () => (runs += 1));
  app.store.rawExec(`CREATE VIRTUAL TABLE words USING fts5 (title); INSERT INTO words VALUES ('Marsvik');
    CREATE TABLE parent (id INTEGER PRIMARY KEY); CREATE TABLE child (parent REFERENCES parent); INSERT INTO parent VALUES (1); INSERT INTO child VALUES (1);
    CREATE TABLE heard (id); CREATE TRIGGER hear AFTER DELETE ON parent BEGIN INSERT INTO heard VALUES (old.id); END`);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  expect(bytes()).toBe(true);

  await still.begin();
  const before = runs;
  app.after('late', 1, () => (runs += 100));
  await expect(app.store.put('company', { id: 'Comp-2', companyName: 'Marsvik' })).rejects.toThrow();
  const reader = new Database(app.store.path);
  reader.exec('BEGIN; SELECT * FROM company');
  reader.prepare('SELECT * FROM company').all();
  await expect(still.emptyTables()).rejects.toThrow('the log of the database is still being read');
  expect(runs).toBe(before);
  still.end();
  await app.store.put('company', { id: 'Comp-3', companyName: 'Marsvik' });
  await expect.poll(() => runs).toBeGreaterThan(before + 100);

  reader.close();
  await still.begin();
  // The audit log's row comes along.
  expect(await still.emptyTables()).toBe(2);
  expect(bytes()).toBe(false);
  await app.close();
});
