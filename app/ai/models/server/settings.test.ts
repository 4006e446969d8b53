import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { credentialMask as mask } from '#core/shared/config.ts';
import { readPayPlan } from '#book/deals/shared/quota.ts';
import { features } from '#features.server.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { addUsageUser, liveUsage, usageReport, usageUsers } from '#team/usage/shared/api-usage.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { startStandIn } from '../../../../services/stand-ins/stand-in.ts';
import { aiTest } from '../shared/persona.ts';
import { ai } from './door.ts';

async function started(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('after a change of provider each is sent its own key only, and a key does not follow a changed address', async () => {
  const app = await started();
  const answers = { choices: [{ message: { content: 'ready' } }], content: [{ type: 'text', text: 'ready' }] };
  const vendor = await startStandIn([[/^POST/, () => ({ json: answers })]]);
  onTestFinished(() => vendor.close());
  await app.saveConfig({
    aiProvider: 'anthropic',
    aiApiKey: 'key-a',
    aiOpenaiKey: 'key-o',
    anthropicUrl: `${vendor.url}/a`,
    openaiUrl: `${vendor.url}/o`,
  });
  expect(await app.api(aiTest, { provider: 'openai', apiKey: mask })).toMatchObject({ ok: true });
  await app.api(writeConfig, { aiProvider: 'openai', aiApiKey: mask, aiAnthropicKey: mask, aiOpenaiKey: mask });
  await app.use(ai)._aiGen({ prompt: 'Hello' });
  await app.api(aiTest, { provider: 'anthropic', apiKey: mask });
  expect(vendor.received.map(({ path, token, headers }) => `${path[1]} ${token || headers['x-api-key']}`)).toEqual([
    'o key-o',
    'o key-o',
    'a key-a',
  ]);
  expect(await app.api(aiTest, { provider: 'gemini', apiKey: mask })).toEqual({ ok: false, error: 'Google needs an API key.' });

  await app.api(writeConfig, { aiProvider: 'custom', aiCustomUrl: 'https://own.example', aiCustomKey: 'key-c' });
  await app.api(writeConfig, { aiCustomUrl: 'https://own.example/v1', aiCustomKey: mask });
  expect(app.loadConfig()).toMatchObject({ aiCustomKey: 'key-c', aiApiKey: '', aiOpenaiKey: 'key-o' });
  await app.api(writeConfig, { aiCustomUrl: 'https://other.example', aiCustomKey: mask });
  expect(app.loadConfig().aiCustomKey).toBeUndefined();

  await app.api(writeConfig, { aiProvider: 'openai' });
  await app.api(writeConfig, { aiOpenaiKey: 'key-new' });
  expect(app.loadConfig()).toMatchObject({ aiApiKey: 'key-new', aiOpenaiKey: 'key-new' });
});

test('the persona and the user’s texts stand around what is written for them, not around what is only read', async () => {
  const app = await started();
  const model = await scriptAi(app, 'Dear Ann', { json: { quotaAmount: '$250k', quotaPeriod: 'weekly', commissionRate: 8 } });
  const knowledgeLibrary = [{ label: 'Prices', content: 'From 900 a month' }];
  await app.saveConfig({ aiPersona: { valueProp: 'Cold rooms that never fail', knowledgeLibrary } });
  await app.use(ai)._aiGen({ task: 'draft', prompt: 'Write to her' });
  expect(await app.api(readPayPlan, { text: '250k, 8%' })).toEqual({ ok: true, plan: { quotaAmount: 250_000, commissionRate: 8 } });
  expect(model.asked.map((asked) => /never fail.*From 900/.test(JSON.stringify(asked)))).toEqual([true, false]);
});

test('usage is told by user, and their keys never', async () => {
  const app = await started();
  const results = [{ num_model_requests: 2, input_tokens: 900, output_tokens: 40, amount: { value: 0.25 } }];
  const openai = await startStandIn([[/^GET \/organization/, () => ({ json: { data: [{ results }, { results }] } })]]);
  onTestFinished(() => openai.close());
  const model = await scriptAi(app, 'Hello');
  await app.saveConfig({ ...model.config('anthropic'), openaiUrl: openai.url });
  await app.use(ai)._aiGen({ prompt: 'Hello' });
  await app.api(addUsageUser, { name: 'ann', openaiKey: 'sk-ann', anthropicKey: app.loadConfig().aiApiKey });
  expect(await app.api(usageUsers, {})).toMatchObject({ users: [{ name: 'ann', openaiKey: mask, anthropicKey: mask }] });
  expect(await app.api(liveUsage, { index: 0 })).toEqual({
    ok: true,
    openai: { requests: 4, inputTokens: 1800, outputTokens: 80, estimatedCost: 0.5 },
    anthropic: { requests: 1 },
  });
  expect(await app.api(usageReport, {})).toMatchObject({ lines: expect.arrayContaining(['ann  1 requests ← you', 'Today: 1 requests']) });
});
