import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import type { SearchHit } from '../shared/search-all.ts';
import { _makeFtsSync } from './fts-sync.ts';
import { _ftsDocFor } from './search-text.ts';
import { makeSearch } from './search.ts';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp(features);
});
afterEach(() => app.close());

const put = (table: string, record: { id: string; [field: string]: unknown }): Promise<unknown> => app.store.put(tableName(table), record);
async function find(term: string): Promise<SearchHit[]> {
  const answer = await app.request(`/api/search-all?q=${encodeURIComponent(term)}`);
  return ((await answer.json()) as { results: SearchHit[] }).results;
}
const ids = async (term: string): Promise<string[]> => (await find(term)).map(({ id }) => id);

test('finds words in every kind of text, by their beginnings, titles first', async () => {
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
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
    entityName: 'Marsvik Seafood',
    snippet: 'The probe in cold room 2 drifts',
  });
});

test('a word is found in each way that people spell it', async () => {
  await put('note', { id: 'n1', text: 'Frau Müller, Hafenstraße 4, fragt nach Sørensen' });
  await put('note', { id: 'n2', text: 'Frau Mueller, Hafenstrasse 4, fragt nach Soerensen' });
  await expect.poll(() => ids('frau')).toHaveLength(2);
  for (const typed of ['Müller', 'mueller', 'hafenstrasse 4', 'Hafenstraße', 'sørensen', 'soerensen'])
    expect([typed, (await ids(typed)).toSorted()]).toEqual([typed, ['n1', 'n2']]);
  // What is due begins with no other word.
  await put('note', { id: 'n3', text: 'During the call' });
  await expect.poll(() => ids('during')).toEqual(['n3']);
  expect(await ids('due')).toEqual([]);
});

test('an amount is found without its commas, and a mail by the subject of its answer', async () => {
  await put('email', { id: 'm1', subject: 'Cold room quote', body: 'It comes to $12,500.00' });
  await expect.poll(() => ids('12500')).toEqual(['m1']);
  expect(await ids('Fwd: AW: Cold room quote')).toEqual(['m1']);
});

test('a mail is found by the name of a file that it brought, and not by the pictures in its text', async () => {
  const file = (name: string, inline: boolean): object => ({ name, inline, mime: '', size: 1 });
  const attMeta = [file('image001.png', true), file('Angebot Kühlung.pdf', false)];
  await put('email', { id: 'm1', subject: 'As promised', body: 'See below', attMeta });
  await put('email_send', { id: 's1', subject: 'Re: As promised', bodyText: 'Thank you', attMeta });
  await expect.poll(async () => (await ids('angebot kuehlung')).toSorted()).toEqual(['m1', 's1']);
  expect([(await find('Angebot'))[0]?.snippet, await ids('image001')]).toEqual([expect.stringContaining('Angebot Kühlung.pdf'), []]);
});

test('what has a word behind a minus is left out, and takes no place', async () => {
  await put('note', { id: 'n1', text: 'Harlow wants the quote' });
  for (let at = 0; at < 25; at++) await put('note', { id: `x${at}`, title: 'Harlow', text: 'Rang Ann' });
  await expect.poll(() => ids('harlow -ann')).toEqual(['n1']);
});

test('a draft to a person at work is not found in life mode', async () => {
  await put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await put('contact', { id: 'p1', firstName: 'Dana', email: 'dana@marsvik.example', companyId: 'c1' });
  await put('email_send', { id: 's1', subject: 'The second site', to: 'dana@marsvik.example', contactId: 'p1', status: 'generated' });
  await expect.poll(() => ids('second')).toEqual(['s1']);
  const answer = await app.request('/api/search-all?q=second&mode=life');
  expect(await answer.json()).toMatchObject({ results: [] });
});

test('a document leads to its record while that is there', async () => {
  await put('partner', { id: 'p1', name: 'Fitter' });
  for (const [id, entityId] of [
    ['d1', 'p1'],
    ['d2', 'gone'],
  ] as const)
    await put('document', { id, entityType: 'company', entityId, filename: 'Floor plan.pdf' });
  await expect.poll(async () => (await find('floor')).map(({ entityId }) => entityId).toSorted()).toEqual(['', 'p1']);
});

test('a note on a deleted person is found at their company, and no more once that is deleted, too', async () => {
  const { store } = app;
  await store.put('company', { id: 'c9', companyName: 'Skerry' });
  await store.put('contact', { id: 'p9', firstName: 'Ida', companyId: 'c9' });
  await put('note', { id: 'n9', entityType: 'contact', entityId: 'p9', contactId: 'p9', companyId: 'c9', text: 'Wants a mooring' });
  const places = async (): Promise<string[]> => (await find('mooring')).map(({ entityId }) => entityId);
  await expect.poll(places).toEqual(['p9']);
  await store.remove('contact', 'p9');
  expect(await places()).toEqual(['c9']);
  await store.remove('company', 'c9');
  expect(await places()).toEqual([]);
});

test('a mail that the user deleted is found no more', async () => {
  await put('email', { id: 'm1', subject: 'Harbour fees' });
  await expect.poll(() => ids('harbour')).toEqual(['m1']);
  await put('email', { id: 'm1', subject: 'Harbour fees', inboxHidden: true, deletedAt: '2026-01-02' });
  expect(await ids('harbour')).toEqual([]);
});

test('the newest mail leads, whichever was stored first, and those that were deleted take no place', async () => {
  for (const day of [3, 1, 2]) await put('email', { id: `m${day}`, subject: 'Harbour fees', date: `2026-03-0${day}T08:00:00Z` });
  for (let at = 0; at < 30; at++) await put('email', { id: `x${at}`, subject: 'Harbour news', date: '2026-04-01', inboxHidden: true });
  await expect.poll(() => ids('harbour')).toEqual(['m3', 'm2', 'm1']);
  await put('email', { id: 'm1', subject: 'Harbour fees', date: '2026-03-09' });
  await expect.poll(() => ids('harbour')).toEqual(['m1', 'm3', 'm2']);
});

test('a mail that the app sent is found once, as the mailbox has it', async () => {
  await put('email_send', { id: 's1', subject: 'Harbour fees', messageId: 'a@x.example' });
  await put('email', { id: 'm1', subject: 'Harbour fees', messageId: '<a@x.example>', dir: 'out' });
  await put('email_send', { id: 's2', subject: 'Harbour news', status: 'draft' });
  await expect.poll(() => ids('harbour')).toEqual(['s2', 'm1']);
  expect((await find('harbour')).map(({ unsent }) => unsent)).toEqual([true, undefined]);
});

test('a draft that was dismissed, or whose mail has left, is found no more', async () => {
  const drafts = ['left', 'dismissed', 'waits'];
  for (const id of drafts) await put('email_send', { id, subject: 'Harbour fees', status: 'generated' });
  await expect.poll(async () => (await ids('harbour')).length).toBe(3);
  await put('email_send', { id: 'left', subject: 'Harbour fees', status: 'superseded' });
  await put('email_send', { id: 'dismissed', subject: 'Harbour fees', status: 'discarded' });
  expect(await ids('harbour')).toEqual(['waits']);
});

test('finds words within scripts that part none', async () => {
  await put('note', { id: 'n1', text: '株式会社日本製鋼の見積もり。森さんへ' });
  await put('note', { id: 'n2', title: '삼성전자 ABC방문', text: 'การประชุม' });
  await expect.poll(() => ids('日本')).toEqual(['n1']);
  expect([await ids('本日'), await ids('森'), await ids('전자'), await ids('abc')]).toEqual([[], ['n1'], ['n2'], ['n2']]);
  expect([(await find('見積'))[0]?.snippet, (await find('방문'))[0]?.title]).toEqual([
    '株式会社日本製鋼の見積もり。森さんへ',
    '삼성전자 ABC방문',
  ]);
});

test('what is written while a pass runs is taken in by the next one', async () => {
  const second = (): number => Math.floor(Date.now() / 1000);
  await put('note', { id: 'b', text: 'harbour' });
  let isFirst = true;
  const breathe = async (): Promise<void> => {
    if (!isFirst) return;
    isFirst = false;
    await put('note', { id: 'a', text: 'harbour' });
    const before = second();
    while (second() === before) await new Promise((next) => setTimeout(next, 20));
    await put('note', { id: 'c', text: 'harbour' });
  };
  const indexed = { name: 'search_fts', side: '_fts', sources: () => [tableName('note')], fieldsOf: () => ['text'], hasTable: () => true };
  makeSearch(app)._ftsEnsure();
  const { sync } = _makeFtsSync({ ...indexed, sql: app.store, docFor: _ftsDocFor, log: () => {}, breathe });
  await sync();
  await sync();
  expect(app.store.rawAll('SELECT id FROM _fts_rows ORDER BY id')).toEqual([{ id: 'a' }, { id: 'b' }, { id: 'c' }]);
});

test('an index that a full disk refused is used once there is room', () => {
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  vi.spyOn(app.store, 'rawExec').mockImplementationOnce(() => {
    throw full;
  });
  const { _ftsEnsure } = makeSearch(app);
  expect([_ftsEnsure(), _ftsEnsure()]).toEqual([false, true]);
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
    body: `<div style="x">${'lorem ipsum '.repeat(60)}<b>a truck</b>&nbsp;sensors<br>by\n Friday</div>`,
  });
  expect((await find('sensors'))[0]?.snippet).toMatch(/^(?:lorem|ipsum)\b.* ipsum a truck sensors by Friday$/i);
});

test('shows what was said in a transcript, not when', async () => {
  const cues = ['Dana>Good morning.', 'Elin>Does it pass concrete?', 'Dana>I will ask.'].map(
    (said, at) => `${at}\n00:00:0${at}.000 --> 00:00:0${at + 1}.000\n<v ${said}</v>`,
  );
  await put('note', { id: 'n1', text: `WEBVTT\n\n${cues.join('\n\n')}` });
  await expect.poll(() => ids('concrete')).toEqual(['n1']);
  expect((await find('concrete'))[0]?.snippet).toMatch(/Does it pass concrete\? I will ask\.$/);
});

test('shows the words of a presentation, not what stands between its slides', async () => {
  await put('document', { id: 'd1', filename: 'Pitch.pptx', extractedText: '--- Slide 1 ---\nFor halls\n\n--- Slide 2 ---\nNo corrosion' });
  expect((await find('corrosion'))[0]?.snippet).toBe('Slide 1 For halls Slide 2 No corrosion');
});
