import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import type { SearchHit } from '../shared/search-all.ts';
import { search } from './index.ts';
import { makeSearch } from './search.ts';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp([search]);
});
afterEach(() => app.close());

const put = (table: string, record: { id: string; [field: string]: unknown }): Promise<unknown> => app.store.put(tableName(table), record);
async function find(term: string): Promise<SearchHit[]> {
  const answer = await app.request(`/api/search-all?q=${encodeURIComponent(term)}`);
  return ((await answer.json()) as { results: SearchHit[] }).results;
}
const ids = async (term: string): Promise<string[]> => (await find(term)).map(({ id }) => id);

test('finds words in every kind of text, by their beginnings, titles first', async () => {
  await put('note', { id: 'n1', text: 'The probe in cold room 2 drifts', companyId: 'c1' });
  await put('email', { id: 'm1', subject: 'Audit', from: 'dana@marsvik.example', snippet: 'dates for the cold chain' });
  await put('email_send', { id: 's1', subject: 'Cold chain audit, dates in November', contactEmail: 'dana@marsvik.example' });
  await put('document', { id: 'd1', filename: 'plan.pdf', extractedText: 'coldroom layout' });
  await put('activity', { id: 'a1', title: 'Call Dana' });
  await expect.poll(() => ids('cold')).toEqual(['s1', 'd1', 'm1', 'n1']);
  await expect.poll(() => ids('dana mars')).toEqual(['s1', 'm1']);
  expect((await find('probe'))[0]).toMatchObject({
    type: 'note',
    title: 'Note',
    entityType: 'company',
    entityId: 'c1',
    snippet: 'The probe in cold room 2 drifts',
  });
});

test('a mail that the user deleted is found no more', async () => {
  await put('email', { id: 'm1', subject: 'Harbour fees' });
  await expect.poll(() => ids('harbour')).toEqual(['m1']);
  await put('email', { id: 'm1', subject: 'Harbour fees', inboxHidden: true, deletedAt: '2026-01-02' });
  expect(await ids('harbour')).toEqual([]);
});

test('takes in changes and deletions at once, and keeps one text a record', async () => {
  await put('note', { id: 'n1', text: 'harbour' });
  await expect.poll(() => ids('harbour')).toEqual(['n1']);
  await put('note', { id: 'n1', text: 'quayside' });
  await expect.poll(() => ids('harbour')).toEqual([]);
  await expect.poll(() => ids('quayside')).toEqual(['n1']);
  expect(app.store.rawAll('SELECT rowid FROM search_fts')).toHaveLength(1);
  await app.store.remove(tableName('note'), 'n1');
  expect(app.store.rawAll('SELECT rowid FROM search_fts')).toHaveLength(0);
});

test('a record that can not be read holds up no other', async () => {
  for (let at = 0; at < 250; at++) await put('note', { id: `n${at}`, text: `berth ${at}` });
  app.store.rawExec("UPDATE note SET data = '{broken' WHERE id = 'n99'");
  await makeSearch(app)._ftsSync();
  expect(app.store.rawAll('SELECT rowid FROM search_fts')).toHaveLength(249);
});

test('goes on after a restart from where it was', async () => {
  await put('note', { id: 'n1', text: 'harbour' });
  app.store.rawExec("UPDATE note SET updated_at = '2026-01-01 00:00:00'");
  await expect.poll(() => ids('harbour')).toEqual(['n1']);
  await put('note', { id: 'n2', text: 'harbour' });
  const fresh = makeSearch(app);
  expect(await fresh._ftsSync()).toBe(1);
  expect(await fresh._ftsSync(true)).toBe(2);
  expect((await fresh.find('harbour')).map(({ id }) => id)).toEqual(['n2', 'n1']);
});

test('finds what is written after a clock that was ahead was set right', async () => {
  await put('note', { id: 'n1', text: 'harbour' });
  app.store.rawExec("UPDATE note SET updated_at = datetime('now', '+1 year')");
  await expect.poll(() => ids('harbour')).toEqual(['n1']);
  await put('note', { id: 'n2', text: 'harbour' });
  await expect.poll(() => ids('harbour')).toEqual(['n2', 'n1']);
  expect(await makeSearch(app)._ftsSync()).toBeLessThanOrEqual(2);
});

test.each(['"', 'title:', 'a OR b*', "x' AND", '-cold', '(', 'c', '', 'NEAR(a b)'])('takes %j as words, not as a query', async (term) => {
  await put('note', { id: 'n1', text: 'nothing of the kind' });
  await expect.poll(() => ids(term)).toEqual([]);
});

test('shows the words of an HTML mail, not its marks', async () => {
  await put('email', {
    id: 'm1',
    subject: 'Prices',
    body: `<div style="x">${'lorem ipsum '.repeat(60)}<b>truck</b>&nbsp;sensors<br>by\n Friday</div>`,
  });
  expect((await find('sensors'))[0]?.snippet).toMatch(/ipsum truck sensors by Friday$/);
});
