import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { searchAll } from '#book/search/shared/search-all.ts';
import { waitingCount } from '#outreach/automations/shared/routes.ts';
import { features } from '#features.server.ts';
import { cleanupPlurals, migrateStorage, moveLegacyData, scrubFieldNames, storageReset, wipeAll } from '../../shared/storage.ts';

async function withBook(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'harlow.example', tech_stack: ['a', 'b'] });
  await app.store.put('note', { id: 'n1', text: 'The cold room', entityType: 'company', entityId: 'c1' });
  return app;
}

test('a wipe needs its word, leaves sequences and settings of columns, and nothing of the records is found after it', async () => {
  const app = await withBook();
  await app.store.put(tableName('sequence'), { id: 's1' });
  await app.store.put('entity_def', { id: 'columns' });
  await app.store.link('c1', 's1');
  // What was read in the mail goes with it, and what the user brought stays.
  const [inMail, receipt] = [['mail_order', 'mail_bill', 'mail_receipt'].map(tableName), tableName('mail_receipt')];
  for (const table of inMail) await app.store.put(table, { id: `${table}-1`, payee: 'Harlow', source: 'email' });
  await app.store.put(receipt, { id: 'photo', source: 'upload' });
  for (const table of ['psi_audit', 'account_brief', 'account_report'] as const)
    await app.store.put(tableName(table), { id: `${table}-1`, companyId: 'c1', companyName: 'Harlow' });
  const beside = [
    'transcript',
    'meeting_prep',
    'clip',
    'email_track',
    'engagement_signal',
    'thread_summary',
    'contact_photo',
    'close_review',
  ];
  for (const table of beside) await app.store.put(tableName(table), { id: `${table}-1`, title: 'Harlow' });
  const recording = join(app.dataDir, 'calls', 'transcript-1.webm');
  mkdirSync(join(app.dataDir, 'calls'), { recursive: true });
  writeFileSync(recording, 'What was said');
  const asked = { entityType: 'company', entityId: 'c1', status: 'pending' };
  await app.store.put(tableName('automation_pending'), { id: 'asked', ...asked });
  expect(await app.api(waitingCount, {})).toMatchObject({ pending: 1 });
  const offer = { entityType: 'company', entityId: 'c1', filename: 'Offer.txt', mimeType: 'text/plain' };
  const path = await app.use(documentFiling).pathOf((await app.use(documentFiling).file(offer, Buffer.from('To Harlow'))).id);
  expect(existsSync(path ?? '')).toBe(true);
  expect(await app.api(searchAll, { q: 'cold' })).toMatchObject({ results: [{ id: 'n1' }] });
  expect(await app.api(recordSearch, { q: 'harlow' })).toMatchObject({ results: [{ id: 'c1' }] });
  expect(await app.api(wipeAll, { confirm: 'wipe' })).toMatchObject({ ok: false });
  expect(await app.api(wipeAll, { confirm: 'WIPE' })).toMatchObject({ counts: { company: 1, note: 1 } });
  expect([await app.api(searchAll, { q: 'cold' }), await app.api(recordSearch, { q: 'harlow' })]).toMatchObject([
    { results: [] },
    { results: [] },
  ]);
  expect([app.store.get('sequence', 's1')?.id, app.store.get('entity_def', 'columns')?.id, app.store.getLinked('s1')]).toEqual([
    's1',
    'columns',
    [],
  ]);
  expect([path ?? '', recording].filter((file) => existsSync(file))).toEqual([]);
  expect(await app.api(waitingCount, {})).toMatchObject({ pending: 0 });
  expect(inMail.flatMap((table) => app.store.getAll(table).map(({ id }) => id))).toEqual(['photo']);
  const tables = app.store.rawAll<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
  expect(tables.filter(({ name }) => /Harlow|cold room/.test(JSON.stringify(app.store.rawAll(`SELECT * FROM "${name}"`))))).toEqual([]);
});

test.for(['json', 'xlsx', 'directory'] as const)('a copy as %s reads back into another book, and is never written over', async (form) => {
  const [app, other] = [await withBook(), await withBook()];
  const out = { fromType: 'sqlite', fromPath: '', toType: form, toPath: join(app.dataDir, 'copy') } as const;
  expect(await app.api(migrateStorage, out)).toMatchObject({ ok: true });
  expect(await app.api(migrateStorage, out)).toMatchObject({ error: expect.stringContaining('not written over') });
  await other.store.remove('company', 'c1');
  await other.store.patch('note', 'n1', { text: 'Newer' });
  expect(await other.api(migrateStorage, { fromType: form, fromPath: out.toPath, toType: 'sqlite', toPath: '' })).toMatchObject({
    ok: true,
  });
  expect([other.store.get('company', 'c1'), other.store.get('note', 'n1')]).toMatchObject([
    { companyName: 'Harlow', tech_stack: ['a', 'b'] },
    { text: 'Newer' },
  ]);
});

test('a text that no cell of a workbook holds is never cut: the user hears which form takes it', async () => {
  const app = await withBook();
  await app.store.patch('note', 'n1', { text: 'She called. '.repeat(3000) });
  const out = { fromType: 'sqlite', fromPath: '', toType: 'xlsx', toPath: join(app.dataDir, 'copy') } as const;
  expect(await app.api(migrateStorage, out)).toMatchObject({ ok: false, error: expect.stringContaining('Choose json.') });
});

test('older stores are merged or removed, and nothing else in their folder is touched', async () => {
  const app = await withBook();
  const folder = app.loadConfig().storagePath ?? '';
  mkdirSync(join(folder, 'contact'), { recursive: true });
  const files = {
    'companies.json': '[{"id":"c1"},{"id":"c2"}]',
    'note.json': '[]',
    'email_send.json': '[]',
    'taxes.json': '[]',
    'contact/1.json': '{}',
    'contact/photo.png': '',
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  const merged = await app.api(cleanupPlurals, {});
  expect(merged.ok && merged.report[0]).toEqual({ plural: 'companies', singular: 'company', merged: 1, skipped: 1 });
  expect(await app.api(storageReset, { confirm: 'WIPE' })).toMatchObject({ storageType: 'sqlite' });
  expect(Object.keys(files).filter((name) => existsSync(join(folder, name)))).toEqual([
    'email_send.json',
    'taxes.json',
    'contact/photo.png',
  ]);
  expect(app.store.get('company', 'c1')?.companyName).toBe('Harlow');
});

test('the legacy file moves in once and keeps what has no place; a heading becomes its field', async () => {
  const app = await withBook();
  const file = join(app.dataDir, 'contact_data.json');
  const unknown = { 'gone.example': { notes: ['Kept'] } };
  writeFileSync(
    file,
    JSON.stringify({
      'harlow.example': { companyCity: 'Astoria', notes: [{ text: 'Met' }], opportunities: [{ name: 'Loggers' }] },
      ...unknown,
    }),
  );
  expect(await app.api(moveLegacyData, {})).toMatchObject({
    companies: { fields_stripped: 1 },
    notes: { created: 1 },
    opportunities: { migrated: 1 },
  });
  expect(await app.api(moveLegacyData, {})).toMatchObject({ notes: { created: 0 } });
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(unknown);

  await app.store.put(tableName('contact'), { id: 'p1', 'Job Title': 'Cook', 'Shoe Size': 9 });
  expect(await app.api(scrubFieldNames, {})).toMatchObject({ fixed: 1 });
  expect(app.store.get('contact', 'p1')).toMatchObject({ jobTitle: 'Cook', 'Shoe Size': 9 });
});
