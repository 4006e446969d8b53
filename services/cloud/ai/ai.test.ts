import { expect, onTestFinished, test } from 'vitest';
import { ai, managedAi } from '#ai/models/server/door.ts';
import { aiReady } from '#ai/models/shared/ready.ts';
import { features } from '#features.server.ts';
import { fails, startAi } from '../../stand-ins/ai.ts';
import { startStandIn } from '../../stand-ins/stand-in.ts';
import { startWorld } from '../testing.ts';

test('a verified install is answered on the cloud’s key, until its allowance is used up', async () => {
  const vendor = await startAi(fails.outOfCredit, 'Hello.');
  onTestFinished(() => vendor.close());
  const more = { AI_KEY: 'house-key', AI_URL: `${vendor.url}/v1`, AI_MONTHLY_TOKENS: '500' };
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example'], { more });
  const [ann, ben] = world.installs;
  const failure = (words: string) => ({ ok: false, error: expect.stringContaining(words) });
  const long = { task: 'draft', prompt: 'word '.repeat(500) };

  expect(await ann.use(ai)._aiGen(long)).toEqual(failure('not available right now'));
  expect(await ann.use(ai)._aiGen(long)).toMatchObject({ ok: true, text: 'Hello.' });
  expect(await ann.use(ai)._aiGen(long)).toMatchObject({ ...failure('allowance'), shutOut: true });
  expect(vendor.received.map(({ token }) => token)).toEqual(['house-key', 'house-key']);

  const body = { model: 'text-embedding-3-small', input: ['cold rooms'] };
  expect(await ben.use(managedAi).ask('embeddings', { body })).toMatchObject({ ok: true, data: { data: [{ index: 0 }] } });
  expect(await ben.use(managedAi).ask('embeddings', { body: { model: 'dearest' } })).toMatchObject(failure('does not offer dearest'));
  await ben.saveConfig({ appToken: 'guessed' });
  expect(await ben.use(ai)._aiGen(long)).toMatchObject({ ...failure('not verified'), shutOut: true });
});

test('a cloud without a key is taken for no AI once it has said so', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [ann] = world.installs;
  expect(aiReady(ann.loadConfig())).toBe(true);
  expect(await ann.use(ai)._aiGen({ task: 'draft', prompt: 'Hi' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('offers no AI'),
  });
  expect(aiReady(ann.loadConfig())).toBe(false);
});

test('a website is audited and an area looked up through the cloud, but not while AI is kept local', async () => {
  const lighthouseResult = {
    finalUrl: 'https://www.harlow.example/',
    categories: { performance: { score: 0.876 } },
    audits: { interactive: { numericValue: 2100 } },
  };
  const others = await startStandIn([
    [
      /^GET \/runPagespeed$/,
      ({ query }) => (query.get('url') === 'https://harlow.example' ? { json: { lighthouseResult } } : { status: 429 }),
    ],
    [/^GET \/2024\/acs\/acs5$/, () => ({ bytes: Buffer.from('<h1>Invalid Key</h1>') })],
  ]);
  onTestFinished(() => others.close());
  await using world = await startWorld(features, ['ann@quill.example'], { more: { PAGESPEED_URL: others.url, CENSUS_URL: others.url } });
  const [ann] = world.installs;
  const managed = ann.use(managedAi);

  expect(await managed._managedPsiAudit(' harlow\u200B.example ')).toMatchObject({
    url: 'https://www.harlow.example/',
    strategy: 'mobile',
    scores: { performance: 88, accessibility: null },
    vitals: { interactive: 2100, lcp: null },
  });
  expect(await managed._managedPsiAudit('busy.example')).toMatchObject({ error: expect.stringContaining('at its limit') });
  expect(await managed.ask('census', { year: 2024, zip: '97103', get: 'B01003_001E' })).toMatchObject({ keyProblem: true });

  await ann.saveConfig({ aiMode: 'local' });
  expect(await managed._managedPsiAudit('harlow.example')).toMatchObject({ error: expect.stringContaining('Blocked by AI mode') });
  await ann.saveConfig({ aiMode: 'cloud', aiApiKey: 'own' });
  expect(await managed._managedPsiAudit('harlow.example')).toEqual({ ok: false, error: 'not managed' });
  expect(others.received).toHaveLength(3);
});

test('a write of the owner console carries the request’s secret, and its refusal comes back whole', async () => {
  const proxy = await startStandIn([
    [
      /^POST \/$/,
      ({ body }) =>
        JSON.parse(body).ownerSecret === 'right' ? { json: { ok: true } } : { status: 403, json: { error: 'Not the owner.' } },
    ],
  ]);
  onTestFinished(() => proxy.close());
  await using world = await startWorld(features, ['ann@quill.example']);
  const write = (headers: object) =>
    world.installs[0].use(managedAi)._ownerSetViaProxy(proxy.url, { headers: { ...headers } }, { secret: 'wrong' }, 'messages/1', {});
  expect([await write({ 'x-owner-secret': 'right' }), await write({})]).toEqual([
    { ok: true },
    { ok: false, status: 403, error: 'Not the owner.' },
  ]);
});
