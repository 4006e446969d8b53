import { afterAll, beforeAll, expect, test } from 'vitest';
import { askSelf } from '#core/server/own-route.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { wipeAll } from '#frame/settings/shared/storage.ts';
import { features } from '#features.server.ts';
import { fails, scriptAi, type AiStandIn } from '../../../../services/stand-ins/ai.ts';
import { buildMemory, memoryAsk, memorySearch, memoryStatus, type MemoryJob } from '../shared/memory.ts';
import { memoryBuilds, type BuildOptions } from './build.ts';
import { memRoute } from './embedding.ts';
import { _draftShelf, _recall, transcriptJobs } from './door.ts';
import { accountOf } from './draft-shelf.ts';
import { teamRows } from './sources.ts';

let app: TestApp;
let model: AiStandIn;
const told: string[] = [];
const sentences = (count: number): string =>
  Array.from({ length: count }, (_, at) => `Dock number ${at} needs a quiet compressor.`).join(' ');
beforeAll(async () => {
  const calls = {
    _txFileTranscriptNote: () => told.push('note'),
    _briefFold: () => told.push('fold'),
    _tsJournalCall: () => told.push('team'),
  };
  app = await startTestApp([...features, { calls }]);
  model = await scriptAi(app, 'They want halibut [1].');
  await app.store.put('company', { id: 'co-1', companyName: 'Marsvik' });
  await app.store.put('company', { id: 'co-2', companyName: 'Bakery', space: 'life' });
  await app.store.put('email', {
    id: 'm1',
    companyId: 'co-1',
    subject: 'Fish',
    date: '2026-03-02',
    body: 'We want halibut, frozen halibut.',
  });
  await app.store.put('note', { id: 'n1', companyId: 'co-1', title: 'Docks', text: sentences(70) });
  await app.store.put('note', { id: 'n2', companyId: 'co-2', text: 'Frozen halibut for the birthday.' });
  await app.store.put('document', {
    id: 'd1',
    entityType: 'org_resource',
    entityId: 'org',
    filename: 'Prices.md',
    extractedText: 'Our pricing for cold rooms.',
  });
});
afterAll(() => app.close());

async function build(options: BuildOptions = {}): Promise<MemoryJob> {
  app.use(memoryBuilds).start(options);
  await app.use(memoryBuilds).done();
  return app.use(memoryBuilds).job();
}
const found = async (q: string, mode = 'work', k = 10): Promise<string[]> =>
  (await askSelf(app, memorySearch, { q, mode, k })).hits.map(({ refId }) => refId);

test('only what changed is embedded, and what is gone is removed', async () => {
  expect(await app.api(memorySearch, { q: 'halibut' })).toMatchObject({ hits: [], note: expect.stringContaining('Nothing is indexed') });
  const first = build();
  expect(await app.api(buildMemory, {})).toMatchObject({ ok: true });
  await first;
  await app.use(memoryBuilds).done();
  expect((await askSelf(app, memoryStatus, {})).counts).toEqual({ email: 1, note: 4, document: 1, company: 2 });
  const requests = model.received.length;
  await app.store.patch('note', 'n1', { title: 'Quays' });
  expect([(await build()).result, model.received.length]).toEqual([
    expect.objectContaining({ embedded: 0, skipped: 8, removed: 0 }),
    requests,
  ]);
  expect((await askSelf(app, memorySearch, { q: 'quiet compressor' })).hits[0]).toMatchObject({ title: 'Quays', company: 'Marsvik' });

  await app.store.patch('note', 'n1', { text: sentences(40) });
  expect((await build({ kinds: ['document'] })).result).toMatchObject({ embedded: 0, removed: 0 });
  expect((await build({ auto: true })).result).toMatchObject({ embedded: 1, removed: 1 });
  expect((await build({ full: true })).result).toMatchObject({ embedded: 7 });
});

test('a question is answered from its side of the wall, with its sources', async () => {
  expect([(await found('frozen halibut'))[0], await found('frozen halibut', 'life')]).toEqual(['m1', expect.not.arrayContaining(['m1'])]);
  expect(await found('frozen halibut')).not.toContain('n2');
  const { answer, cited } = await askSelf(app, memoryAsk, { q: 'frozen halibut' });
  expect([answer, cited[0]?.refId, model.asked[0]?.prompt]).toEqual([
    'They want halibut [1].',
    'm1',
    expect.stringContaining('[1] email · 2026-03-02 · Marsvik · Fish\n'),
  ]);
  await app.store.remove('note', 'n2');
  expect(await found('frozen halibut', 'life')).not.toContain('n2');
});

test('a question that names an account, or somebody there, finds what is on file of it among closer passages of others', async () => {
  const { store } = app;
  const others = Array.from({ length: 6 }, (_, at) => `f${at}`);
  await store.put('company', { id: 'co-6', companyName: 'Fulmar Foods' });
  await store.put('contact', { id: 'ct-6', firstName: 'Runa', lastName: 'Holt', companyId: 'co-6' });
  await store.put('note', { id: 'n6', companyId: 'co-6', text: 'The gate was late, they say.' });
  for (const id of others) await store.put('note', { id, companyId: 'co-1', text: `What did they say about the gate? ${id}` });
  await build();
  for (const who of ['Fulmar', 'fulmar foods', 'Runa'])
    expect(await found(`What did ${who} say about the gate?`, 'work', 3)).toContain('n6');
  expect(await found('What did they say about the gate?', 'work', 3)).not.toContain('n6');
  for (const id of [...others, 'n6']) await store.remove('note', id);
  await Promise.all([store.remove('contact', 'ct-6'), store.remove('company', 'co-6')]);
});

test('recall keeps the account, the others and the organization apart', async () => {
  const { thisAccount, similar, org } = await app.use(_recall)({ question: 'halibut pricing', companyId: 'co-1', similar: true });
  expect([thisAccount?.[0]?.refId, similar, org?.map(({ refId }) => refId)]).toEqual(['m1', [], ['d1']]);
  expect(await app.use(_draftShelf).forDraft({ entityType: 'company', entityId: 'co-1', intent: 'pricing' })).toMatchObject({
    sources: ['Prices.md'],
  });
  await app.store.put('partner', { id: 'ally', name: 'Ally', industry: 'Fishing' });
  await app.store.put('contact', { id: 'at-ally', name: 'Dee', partnerId: 'ally' });
  expect(accountOf(app, 'contact', 'at-ally')).toEqual({ name: 'Ally', industry: 'Fishing' });
  await app.store.remove('contact', 'at-ally');
  await app.store.remove('partner', 'ally');
});

test('what was deleted, or put on another account, is recalled no more before the next build', async () => {
  const recalled = async (): Promise<string[]> => {
    const { thisAccount = [] } = await app.use(_recall)({ question: 'turbot', companyId: 'co-3' });
    return thisAccount.map(({ refId, company }) => `${refId} ${company}`).toSorted();
  };
  await app.store.put('company', { id: 'co-3', companyName: 'Tern' });
  await app.store.put('email', { id: 'm3', companyId: 'co-3', subject: 'Turbot', body: 'Ten turbot.' });
  await app.store.put('email_send', { id: 's4', companyId: 'co-3', messageId: 'a@x', subject: 'Our turbot', body: 'Ten turbot.' });
  await app.store.put('email', { id: 'm4', companyId: 'co-3', messageId: '<a@x>', subject: 'Our turbot', body: 'Ten turbot.' });
  await app.store.put('note', { id: 'n3', companyId: 'co-3', text: 'Turbot on Monday.' });
  await build();
  await app.store.patch('company', 'co-3', { companyName: 'Gull' });
  expect(await recalled()).toEqual(['m3 Gull', 'n3 Gull', 's4 Gull']);
  await app.store.patch('email', 'm3', { inboxHidden: true, deletedAt: '2026-03-03' });
  await app.store.patch('note', 'n3', { companyId: 'co-1' });
  expect(await recalled()).toEqual(['s4 Gull']);
  await Promise.all(['m4', 's4'].map((id) => app.store.remove(id === 's4' ? 'email_send' : 'email', id)));
  await Promise.all([app.store.remove('email', 'm3'), app.store.remove('note', 'n3'), app.store.remove('company', 'co-3')]);
});

test('what was rewritten is told as it now reads, before the next build', async () => {
  const told = async (q: string): Promise<string[]> => (await askSelf(app, memorySearch, { q })).hits.map(({ text }) => text);
  await app.store.put('note', { id: 'n7', companyId: 'co-1', text: `We promised 40 pikes. ${sentences(40)}` });
  await build();
  await app.store.patch('note', 'n7', { text: 'We promised 12 pikes.' });
  const now = await told('promised pikes');
  expect([now[0], now.join()]).toEqual(['We promised 12 pikes.', expect.not.stringContaining('40 pikes')]);
  await app.store.remove('note', 'n7');
});

test('the notes on a deleted company are remembered no more', async () => {
  await app.store.put('company', { id: 'co-7', companyName: 'Petrel' });
  await app.store.put('note', { id: 'n8', entityType: 'company', entityId: 'co-7', companyId: 'co-7', text: 'Dabs on Friday.' });
  await build();
  expect(await found('dabs friday')).toContain('n8');
  await app.store.remove('company', 'co-7');
  expect(await found('dabs friday')).not.toContain('n8');
  await app.store.remove('note', 'n8');
});

test('mail from before its account was known is recalled for it after the next build', async () => {
  await app.store.put('email', { id: 'm5', from: 'Ida <ida@skua.example>', subject: 'Saithe', body: 'Ten saithe.' });
  await build({ auto: true });
  app.store.rawExec(`UPDATE email SET updated_at = datetime('now', '-1 hour') WHERE id = 'm5'`);
  await app.store.put('company', { id: 'co-5', companyName: 'Skua', companyUrl: 'skua.example' });
  await build({ auto: true });
  const { thisAccount } = await app.use(_recall)({ question: 'saithe', companyId: 'co-5' });
  expect(thisAccount).toMatchObject([{ refId: 'm5', company: 'Skua' }]);
  await Promise.all([app.store.remove('email', 'm5'), app.store.remove('company', 'co-5')]);
});

test('memory names a key only where there is one', () => {
  const whys = [{ aiProvider: 'anthropic' }, { aiProvider: 'openai', aiApiKey: 'k' }].map((config) => memRoute(config).why);
  expect(whys).toEqual([expect.stringContaining('needs an OpenAI key'), expect.stringContaining('with your key')]);
});

test('in local mode nothing leaves, and the index outlives a model that is stopped', async () => {
  await app.saveConfig({ ...model.config('openai'), aiMode: 'local', ollamaUrl: 'http://127.0.0.1:9' });
  const requests = model.received.length;
  expect((await build()).error).toMatch(/^Local embedding failed and AI mode is LOCAL, so nothing was sent to the cloud\. /);
  expect([model.received.length, (await askSelf(app, memoryStatus, {})).counts['email']]).toEqual([requests, 1]);

  await app.saveConfig({ ollamaUrl: model.url });
  model.ollama.isOld = true;
  expect(await app.api(memorySearch, { q: 'halibut' })).toMatchObject({ hits: [], note: expect.stringContaining('another model') });
  expect((await build()).result).toMatchObject({ rebuilt: true, embedded: 6, model: 'nomic-embed-text' });
  await app.saveConfig({ ...model.config('managed'), aiMode: 'cloud' });
  expect([(await build()).result?.rebuilt, (await found('frozen halibut'))[0]]).toEqual([true, 'm1']);
  await app.saveConfig({ ...model.config('custom'), aiProxyUrl: '' });
});

test('a kind that can’t be read keeps its passages', async () => {
  app.store.rawExec('DROP INDEX _fts_note; ALTER TABLE note RENAME COLUMN updated_at TO lost');
  expect((await build()).result).toMatchObject({ removed: 0 });
  app.store.rawExec('ALTER TABLE note RENAME COLUMN lost TO updated_at');
  expect([await found('quiet compressor'), app.lines.join()]).toEqual([
    expect.arrayContaining(['n1']),
    expect.stringContaining('note could not be read'),
  ]);
});

test('what a teammate told lies with the account that it names', async () => {
  const [id, t] = ['inst_a:000001', Date.UTC(2026, 2, 5, 12)];
  const entityRef = { name: 'Second dock', company: 'Marsvik' };
  const told = { id, eid: id, installId: 'inst_a', kind: 'stage_change', entityRef, payload: { to: 'Zander ordered' }, t };
  await app.store.put(tableName('corp_journal'), told);
  await build();
  const { hits } = await askSelf(app, memorySearch, { q: 'zander ordered' });
  expect(hits[0]).toMatchObject({
    refId: id,
    title: 'Second dock',
    companyId: 'co-1',
    company: 'Marsvik',
    date: '2026-03-05T12:00:00.000Z',
  });
  await app.store.remove(tableName('corp_journal'), id);
  expect((await build()).result).toMatchObject({ removed: 1 });
});

test('of the team’s journal only the work of others is kept, unless it was taken back', () => {
  const rows = [{ installId: 'me' }, {}, { side: 'life' }, { eid: 'x' }, { kind: 'note_retract', payload: { eids: ['x'] } }];
  expect(
    teamRows(
      rows.map((row, at) => ({ id: String(at), installId: 'other', ...row })),
      'me',
    ).map(({ id }) => id),
  ).toEqual(['1']);
});

test('a recording that is written out while the app is locked is read by the AI once it is unlocked', async () => {
  await app.store.put(tableName('transcript'), { id: 'late', companyId: 'co-1', audioPath: '/a.webm' });
  model.say(JSON.stringify({ summary: 'They want ten.' }));
  await app.config.setPassphrase('a long walk home');
  app.config.lock();
  await app.use(transcriptJobs).transcribe('late', async () => ({ text: 'Ten, please', segments: [] }));
  expect(told.splice(0)).toEqual(['note']);
  await app.config.unlock('a long walk home');
  await expect.poll(() => app.store.get('transcript', 'late')?.summary).toBe('They want ten.');
  await expect.poll(() => told.splice(0).length).toBe(2);
});

test('a recording keeps its words and gets its note, whatever the AI does', async () => {
  const segments = Array.from({ length: 5000 }, (_, at) => ({ from: at, to: at + 1, at: '', text: 'a' }));
  const run = async (id: string, speechToText = async () => ({ text: 'Hello', segments })) => {
    await app.store.put(tableName('transcript'), { id, companyId: 'co-1', audioPath: '/a.webm' });
    await app.use(transcriptJobs).transcribe(id, speechToText);
    return app.store.get('transcript', id)!;
  };
  model.say(`Here: ${JSON.stringify({ summary: 'x'.repeat(2000), commitments: Array(20).fill('do'), risks: 'none' })} Bye`, fails.down);
  const read = await run('t1');
  expect([read.segments?.length, read.durationMs, read.summary?.length, read.commitments?.length, read.risks, told.splice(0)]).toEqual([
    4000,
    5000,
    1200,
    12,
    [],
    ['note', 'fold', 'team', 'note'],
  ]);
  expect([await run('t2'), told]).toMatchObject([{ status: 'done', text: 'Hello', aiError: expect.stringMatching(/./) }, ['note']]);
  expect(app.use(transcriptJobs).job()).toMatchObject({ phase: 'done', unread: expect.stringMatching(/./) });
  expect(await run('t3', () => Promise.reject(new Error('No model.')))).toMatchObject({ status: 'failed', aiError: 'No model.' });
  await run('deleted', () => app.store.remove('transcript', 'deleted').then(() => Promise.reject(new Error('No file.'))));
  expect(app.use(transcriptJobs).job()).toEqual({ running: false, phase: '', pct: 0, error: '' });
});

test('a wipe takes the passages of what it deleted along', async () => {
  await askSelf(app, wipeAll, { confirm: 'WIPE' });
  expect([app.store.count('note'), (await askSelf(app, memoryStatus, {})).counts]).toEqual([0, {}]);
});
