import { afterEach, beforeEach, expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Config } from '#core/shared/config.ts';
import { outboundLog } from '#core/shared/outbound.ts';
import { features } from '#features.server.ts';
import { fails, scriptAi, type AiSetup, type AiStandIn, type Scripted } from '../../../../services/stand-ins/ai.ts';
import { startStandIn } from '../../../../services/stand-ins/stand-in.ts';
import { aiAuditLog, type AiAuditLine } from '../shared/audit-log.ts';
import type { AiCall } from '../shared/call.ts';
import { ai, aiAudit, providers } from './door.ts';
import { makeProviders } from './providers.ts';

let app: TestApp;
let model: AiStandIn;
let slept: number[];
beforeEach(async () => {
  slept = [];
  const sleep = async (ms: number): Promise<void> => void slept.push(ms);
  app = await startTestApp([...features, { services: [provide(providers, (app) => makeProviders(app, sleep))] }]);
  model = await scriptAi(app, ' Hello. ');
});
afterEach(() => app.close());

const use = (setup: AiSetup, more: Config = {}) => app.saveConfig({ ...model.config(setup), ...more });
const generate = (call: AiCall = {}) => app.use(ai)._aiGen({ task: 'draft', system: 'Be brief.', prompt: 'Say hello.', ...call });
async function logged(limit?: number): Promise<AiAuditLine[]> {
  const read = await app.api(aiAuditLog, { limit });
  return read.ok ? read.entries : [];
}

test.each<[AiSetup, string, string, string, object]>([
  ['anthropic', 'anthropic', 'claude-opus-4-6', 'claude-haiku-4-5-20251001', { 'x-api-key': 'anthropic-key' }],
  ['openai', 'openai', 'gpt-4o', 'gpt-4o-mini', { authorization: 'Bearer openai-key' }],
  ['gemini', 'gemini', 'gemini-2.5-flash-lite', 'gemini-2.5-flash-lite', {}],
  ['custom', 'openai', 'gpt-4o', 'gpt-4o', {}],
  ['managed', 'openai', 'gpt-4o', 'gpt-4o-mini', {}],
  ['ollama', 'ollama', 'qwen2.5:14b', 'qwen2.5:14b', {}],
])('%s is asked in its own dialect, and for routine work with its light model', async (setup, dialect, heavy, light, headers) => {
  await use(setup);
  expect(await generate({ maxTokens: 320 })).toMatchObject({ ok: true, text: 'Hello.' });
  model.say({ text: 'Hel', cut: true });
  expect(await generate({ tier: 'light', messages: [] })).toMatchObject({ text: 'Hel', cut: true });
  expect(model.asked).toMatchObject([{ dialect, model: heavy, managed: setup === 'managed' }, { model: light }]);
  expect(model.asked[0]?.all).toMatch(/Be brief\.\s+Say hello\./);
  expect(JSON.stringify(model.asked[0]?.body)).toContain(':1500');
  expect(model.received[0]?.headers).toMatchObject(headers);
});

test('a vendor sees tokens only, also after the user’s own server failed, and audit log and ledger name the same host', async () => {
  await use('custom', { aiOpenaiKey: 'spare' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Whitfield' });
  model.say(fails.down, 'Dear [PERSON_1], I will call [PHONE_1] or write to EMAIL_1. [PERSON_9]');
  const prompt = 'Dana Whitfield of 12 Harbor Street, dana@harlow.com, (415) 555-0134. Write to Dana at dana@harlow.com.';
  const answer = await generate({ prompt });

  expect(answer).toMatchObject({ text: 'Dear Dana Whitfield, I will call (415) 555-0134 or write to dana@harlow.com. [PERSON_9]' });
  expect(model.asked.map((asked) => asked.prompt)).toEqual([
    prompt,
    '[PERSON_1] of 12 Harbor Street, [EMAIL_1], [PHONE_1]. Write to [PERSON_2] at [EMAIL_1].',
  ]);
  const [vendor, own] = await logged();
  expect(own?.details).toMatchObject({ provider: 'custom', ok: false, leftTheMachine: true });
  expect(vendor?.details).toMatchObject({ provider: 'openai', ok: true, feature: 'ai/models', leftTheMachine: true });
  expect(await app.api(outboundLog, {})).toMatchObject({ entries: [{ host: vendor?.details.host, status: 200 }, { status: 500 }] });
});

test.each([
  ['Account owner: Idris Kaya, with Zoë Ångström <zoë@firma.example>', 'Account owner: [PERSON_1], with [PERSON_2] <[EMAIL_1]>'],
  [
    'Will Price will name a price at Harlow Foods. Ask Will, not Willa.',
    '[PERSON_1] will name a price at Harlow Foods. Ask [PERSON_2], not Willa.',
  ],
  ['415.555.0134, +1 415 555 0135, not 115.555.0134', '[PHONE_1], [PHONE_2], not 115.555.0134'],
  ['Cc: taro@x.example. 田中太郎です。', 'Cc: [EMAIL_1]. [PERSON_1]です。'],
  ['Thanks, Will. Cc: will@x.example', 'Thanks, [PERSON_1]. Cc: [EMAIL_1]'],
  [
    'Jan de Vries will call. De offerte: Jan 14, or 3 Jan. Thanks, Jan',
    '[PERSON_1] will call. De offerte: Jan 14, or 3 Jan. Thanks, [PERSON_2]',
  ],
  [
    'From: Castell, Dana <d@x.example>\nTo: de Vries, Piet; Lee, Ann\nCc: Bo Kim, Ida Roth\nTo: Harlow Foods\nDear Ann',
    'From: [PERSON_1] <[EMAIL_1]>\nTo: [PERSON_2]; [PERSON_3]\nCc: [PERSON_4], [PERSON_5]\nTo: Harlow Foods\nDear [PERSON_6]',
  ],
  ['"Stone, Sharon (External)" <s@x.example>', '"[PERSON_1] (External)" <[EMAIL_1]>'],
  ['Attendees: Ann Lee, Bo Kim. Team: Nora Moreau', 'Attendees: [PERSON_1], [PERSON_2]. Team: [PERSON_3]'],
])('of “%s” a vendor reads no person, unless the user switched that off', async (prompt, masked) => {
  await use('anthropic', { localOrgRoster: [{ key: 'nora', name: 'Nora Moreau' }] } as Config);
  await app.store.put('contact', { id: 'will', firstName: 'Will', lastName: 'Price', email: 'will@x.example' });
  await app.store.put('contact', { id: 'jan', firstName: 'Jan', lastName: 'de Vries' });
  await app.store.put('contact', { id: 'taro', firstName: '太郎', lastName: '田中', email: 'taro@x.example' });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow Foods' });
  model.say((asked) => asked.prompt);
  expect(await generate({ prompt })).toMatchObject({ text: prompt });
  await app.saveConfig({ qvl: { mask: false } } as Config);
  await generate({ prompt });
  expect(model.asked.map((asked) => asked.prompt)).toEqual([masked, prompt]);
});

test('a name on two lines and a quoted nickname come back as one name, and leave the JSON of an answer whole', async () => {
  await use('anthropic');
  await app.store.put('contact', { id: 'bob', firstName: 'Robert "Bob"', lastName: 'Whitfield' });
  model.say('{"who": "[PERSON_1]"}');
  const prompt = 'Met Robert "Bob"\nWhitfield. Robert "Bob" Whitfield will call.';
  const answer = await generate({ prompt });
  expect(answer.ok && JSON.parse(answer.text)).toEqual({ who: 'Robert "Bob" Whitfield' });
  expect(model.asked[0]?.prompt).toBe('Met [PERSON_1]. [PERSON_1] will call.');
  model.say('[PERSON_1] will call.');
  expect(await generate({ prompt })).toMatchObject({ text: 'Robert "Bob" Whitfield will call.' });
});

test('who is on file as Dana is greeted so, though their mail program writes DANA', async () => {
  await use('anthropic');
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'de Vries', email: 'dana@harlow.example' });
  model.say('Hi [PERSON_2], did [PERSON_1] write that?');
  expect(await generate({ prompt: 'Answer this. From: DANA DE VRIES <dana@harlow.example>\nCall me. DANA' })).toMatchObject({
    text: 'Hi Dana, did Dana de Vries write that?',
  });
});

test('a text that was cut within an emoji is asked about whole', async () => {
  await use('anthropic');
  await generate({ prompt: 'The party 🎉'.slice(0, -1) });
  expect(model.asked[0]?.prompt).toBe('The party \ufffd');
});

test('a model can greet by first name whom the text names in full alone', async () => {
  await use('anthropic');
  await app.store.put('contact', { id: 'berg', firstName: 'Dr. Ada', lastName: 'Berg' });
  model.say(({ system }) => `Hi ${/\[PERSON_1\] is (\S+) /.exec(system)?.[1]},`);
  expect(await generate({ prompt: 'Write to Dr. Ada Berg.' })).toMatchObject({ text: 'Hi Ada,' });
  expect(model.asked[0]?.all).not.toMatch(/Ada|Berg/);
});

test('an empty answer is a failure: another provider is asked, and nothing is told as done', async () => {
  await use('openai', { aiGeminiKey: 'spare' });
  model.say('', 'Hello.');
  expect(await generate()).toMatchObject({ ok: true, text: 'Hello.' });
  model.say('');
  expect(await generate()).toEqual({ ok: false, error: 'The AI gave an empty answer. Try again.' });
  expect((await logged(1))[0]?.details).toMatchObject({ ok: false, leftTheMachine: true });
});

test('a model that spent all its room on thinking is given more, once', async () => {
  await use('gemini');
  model.say({ text: '', cut: true }, 'Hello.');
  expect(await generate()).toMatchObject({ ok: true, text: 'Hello.' });
  model.say({ text: '', cut: true });
  expect(await generate()).toMatchObject({ ok: false });
  expect(model.asked.map(({ body }) => body['generationConfig'].maxOutputTokens)).toEqual([1500, 9500, 1500, 9500]);
});

test.each<AiSetup>(['anthropic', 'openai', 'gemini', 'custom', 'managed'])('kept local, nothing reaches %s', async (setup) => {
  await use(setup, { aiMode: 'LOCAL', aiAnthropicKey: 'a', aiOpenaiKey: 'o', aiGeminiKey: 'g' });
  const blocked = { ok: false, error: expect.stringMatching(/^Blocked by AI mode = LOCAL/) };
  expect(await generate()).toEqual({ ...blocked, shutOut: true });
  const way = app.use(providers);
  expect(await way.send(way.destination({ task: 'agent' }), {}, 'responses')).toMatchObject(blocked);
  expect((await logged())[0]?.details).toMatchObject({ ok: false, leftTheMachine: false, promptChars: 0 });
  expect(model.received).toEqual([]);

  await app.saveConfig({ aiModelLocal: 'qwen2.5:7b', ollamaNumCtx: 4096 });
  const tooLong = { provider: 'anthropic', apiKey: 'given', system: '', prompt: 'x'.repeat(36_864) };
  // A customer reads no remark of the app's own.
  expect(await generate({ ...tooLong, toOthers: true })).toMatchObject({ text: 'Hello.' });
  const long = await generate(tooLong);
  expect(long).toMatchObject({
    text: expect.stringMatching(/^⚠ TRUNCATED — the local model saw the first 9.216 of 36.864 characters \(25%\)/),
  });
  expect((await logged())[0]?.details).toMatchObject({ local: true, truncated: true, budget: 9216, promptCut: 28_648 });
  model.say(fails.down);
  expect(await generate()).toMatchObject({ ok: false });
  expect(model.asked.map(({ dialect }) => dialect)).toEqual(['ollama', 'ollama', 'ollama']);
});

test('in the hybrid mode ticked tasks run here, unless they are too large; what names no task goes to the cloud', async () => {
  await use('openai', { aiMode: 'auto', aiModelLocal: 'medium', aiModelLightLocal: 'small' });
  await generate({ task: 'classify' });
  await generate({ task: 'card_summary' });
  await generate({ task: 'classify', prompt: 'x'.repeat(60_000) });
  await generate({ task: undefined });
  expect(model.asked.map((asked) => asked.model)).toEqual(['small', 'medium', 'gpt-4o', 'gpt-4o']);
  expect(await logged(2)).toMatchObject([{ userQuery: 'draft (undeclared → routed as draft)' }, { details: { spilled: true } }]);
});

const busy = (retryAfter: string, message = '') => ({ fail: { status: 429, headers: { 'retry-after': retryAfter }, json: { message } } });
test.each([
  ['a limit that stays', busy('45'), [30_000, 30_000], /^OpenAI rate limit \(429\) — retried 3 times over 60s/],
  ['a short wait', fails.busy, [1000, 1000], /rate limit/],
  ['a wait in words', busy('0', 'Please try again in 2.5s.'), [2900, 2900], /over 6s/],
  ['a wait in Google’s words', busy('', 'Quota exceeded. Please retry in 7.6s.'), [8000, 8000], /over 16s/],
  [
    'a page in the place of an answer',
    { fail: { status: 502, bytes: Buffer.from('<html><head><title>502 Bad Gateway</title>') } },
    [],
    /^OpenAI API 502: 502 Bad Gateway$/,
  ],
  ['another address', { fail: { status: 301, headers: { location: 'https://ai.example/' } } }, [], /^OpenAI: \S+ leads to another address/],
  ['a bare sentence', { fail: { status: 404, json: { error: 'model "x" not found' } } }, [], /^OpenAI API 404: model "x" not found$/],
  ['no word of a wait', { fail: { status: 503 } }, [2400, 4400], /^OpenAI API 503 after 3 tries: /],
  ['no credit', fails.outOfCredit, [], /^OpenAI: your account has no credit left/],
  ['too large a request', fails.tooLarge, [], /\(14.500 tokens against a 10.000\/min ceiling\)\. It has to be split/],
  ['a page for an answer', { fail: { bytes: Buffer.from('<html>') } }, [], /^OpenAI: bad JSON$/],
  ['a key without a workspace', { fail: { status: 400, json: { message: 'Send anthropic-workspace-id.' } } }, [], /identity-linked/],
])('%s is told in one sentence', async (_, answer, waits, sentence) => {
  await use('openai');
  model.say(answer);
  expect(await generate()).toMatchObject({ ok: false, error: expect.stringMatching(sentence) });
  expect(slept).toEqual(waits);
});

test.each<[AiSetup, Scripted]>([
  ['openai', fails.outOfCredit],
  ['anthropic', { fail: { status: 400, json: { error: { message: 'Your credit balance is too low to access the API.' } } } }],
  ['gemini', { fail: { status: 400, json: { error: { message: 'API key not valid. Please pass a valid API key.' } } } }],
])('%s lets nothing through, which no screen repeats that was not asked', async (setup, answer) => {
  await use(setup);
  model.say(answer);
  expect(await generate()).toMatchObject({ ok: false, shutOut: true });
});

test.each(['localhost:1234', '192.168.1.5:8000/v1'])('the address %s of an own server is told to be incomplete', async (aiCustomUrl) => {
  await use('custom', { aiCustomUrl });
  expect(await generate()).toMatchObject({ error: expect.stringContaining(`${aiCustomUrl}, must begin with http`) });
});

test('an answer without a word says nothing, and a list may be empty', async () => {
  await use('anthropic');
  model.say('{}');
  expect(await generate()).toEqual({ ok: false, error: 'The AI gave an empty answer. Try again.' });
  expect(await generate({ kind: 'json' })).toMatchObject({ ok: true, text: '{}' });
});

test('a silent provider, a missing Ollama and a missing key each have their sentence', async () => {
  await use('anthropic', { aiTimeoutSeconds: 0.05 });
  model.say({ silent: true });
  expect(await generate()).toEqual({ ok: false, error: 'Anthropic: no answer after 0.05 s. Try again in a moment.' });
  expect(await generate({ provider: 'openai' })).toEqual({ ok: false, error: 'No API key configured', shutOut: true });
  expect(await generate({ provider: 'parrot', apiKey: 'k' })).toMatchObject({ ok: false, error: 'Unknown provider: parrot' });
  await use('ollama', { ollamaUrl: 'http://127.0.0.1:2', aiTimeoutSeconds: undefined });
  const down = { ok: false, error: expect.stringContaining('Ollama is not running at http://127.0.0.1:2') };
  expect([await generate(), await app.use(providers).ollamaList()]).toEqual([down, down]);
  await app.saveConfig({ aiProvider: '' });
  expect(await generate()).toMatchObject({ ok: false, needsSetup: true });
  await use('managed', { aiTimeoutSeconds: undefined });
  const error = 'This install is not verified.';
  model.say({ fail: { status: 401, json: { error } } });
  expect(await generate()).toMatchObject({ error: expect.stringContaining(error), shutOut: true });
});

test('the product’s own service is asked again while it restarts', async () => {
  let requests = 0;
  const data = { choices: [{ message: { content: 'Hello.' } }] };
  const service = await startStandIn([[/^/, () => ((requests += 1) === 1 ? { status: 503 } : { json: { data } })]]);
  await use('managed', { aiProxyUrl: service.url });
  expect(await generate()).toMatchObject({ ok: true, text: 'Hello.' });
  await service.close();
});

test('in the hybrid mode without any cloud provider, all runs here', async () => {
  await use('ollama', { aiProvider: '', aiMode: 'auto', aiModelLocal: 'medium' });
  expect(await generate({ task: 'draft' })).toMatchObject({ ok: true, text: 'Hello.' });
  expect(model.asked).toMatchObject([{ dialect: 'ollama', model: 'medium' }]);
});

test('in the hybrid mode the cloud does the work of an Ollama that is not running', async () => {
  await use('openai', { aiMode: 'auto', aiModelLocal: 'medium', ollamaUrl: 'http://127.0.0.1:2' });
  expect(await generate({ task: 'classify', tier: 'light' })).toMatchObject({ ok: true, text: 'Hello.' });
  expect(model.asked).toMatchObject([{ dialect: 'openai', model: 'gpt-4o-mini' }]);
  expect(await logged(2)).toMatchObject([{ details: { local: false, ok: true } }, { details: { local: true, ok: false } }]);
});

test('what is more than the account may send in a minute is shortened at once and for the next request; a long reader waits for room under it', async () => {
  await use('openai', { aiGeminiKey: 'spare' });
  model.say(fails.tooLarge, 'Read.');
  const prompt = 'word '.repeat(12_000);
  expect([await generate({ prompt }), await generate({ prompt })]).toMatchObject([{ ok: true }, { ok: true }]);
  expect(model.asked.map(({ dialect, all }) => [dialect, all.length < 40_000])).toEqual([
    ['openai', false],
    ['openai', true],
    ['openai', true],
  ]);
  await app.use(providers)._aiTpmGate('openai', 'gpt-4o-mini', 4000);
  expect(slept).toEqual([]);
  await app.use(providers)._aiTpmGate('openai', 'gpt-4o', 4000, 'transcript');
  expect(slept).toHaveLength(4);
  for await (const part of app.use(providers).inPasses('word '.repeat(20_000), { task: 'analyze' }))
    expect(part.length).toBeLessThan(60_001);
  expect(slept).toHaveLength(12);
});

test('the audit log is read from its end, across the pieces in which it is read', async () => {
  for (let count = 1; count <= 400; count += 1) app.use(aiAudit).logAiAction({ userQuery: `${count}`, entityLabel: 'é'.repeat(count) });
  const lines = await logged(500);
  expect(lines.map(({ userQuery, entityLabel }) => [Number(userQuery), entityLabel])).toEqual(
    Array.from({ length: 400 }, (_, place) => [400 - place, 'é'.repeat(400 - place)]),
  );
  // However many calls came since, what was done to records is found.
  app.use(aiAudit)._aiEgressLog(app.loadConfig(), { task: 'draft' });
  expect(await app.api(aiAuditLog, { limit: 1, only: 'actions' })).toMatchObject({ entries: [{ userQuery: '400' }] });
  expect(lines[0]).toMatchObject({ id: expect.stringMatching(/^AiAud-[0-9a-f]{10}$/), chatType: 'dashboard', details: {} });
});
