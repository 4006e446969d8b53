import { expect, onTestFinished, test, vi } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { verdictFor, type Computer } from '../shared/machine.ts';
import { applyMix, mixState, pullState, startPull, testSpeed } from '../shared/mix.ts';
import { routePreview } from '../shared/routing.ts';
import { ai } from './door.ts';
import { models } from './index.ts';
import { makeMix, mix } from './mix.ts';

const mac: Computer = { platform: 'darwin', arch: 'arm64', cpuModel: 'Apple M2', cores: 8, ramGB: 16, freeDiskGB: 200, appleSilicon: true };

async function startOn(computer: Partial<Computer>) {
  const app = await startTestApp([models, { services: [provide(mix, (app) => makeMix(app, async () => ({ ...mac, ...computer })))] }]);
  onTestFinished(() => app.close());
  return { app, model: await scriptAi(app, 'Done.') };
}

test.each<[Partial<Computer>, string, string, RegExp]>([
  [{}, 'standard', 'qwen2.5:7b', /^$/],
  [{ ramGB: 4 }, 'none', '', /^$/],
  [{ appleSilicon: false, ramGB: 32 }, 'light', 'qwen2.5:3b', /Intel chip/],
  [{ appleSilicon: false, ramGB: 32, freeDiskGB: 3 }, 'none', '', /about 4 GB/],
  [{ platform: 'linux', ramGB: 32, freeDiskGB: null }, 'strong', 'qwen2.5:14b', /graphics card/],
  [{ ramGB: 64, freeDiskGB: 2 }, 'standard', 'qwen2.5:7b', /^Only 2 GB free on the disk; the model needs about 11 GB\.$/],
])('a computer with %j is fit for %s', (computer, verdict, model, notes) => {
  const found = verdictFor({ ...mac, ...computer });
  expect([found.verdict, found.model, found.notes.join(' ')]).toEqual([verdict, model, expect.stringMatching(notes)]);
});

test('a choice that does not suit the computer needs force, and the next call obeys it', async () => {
  const { app, model } = await startOn({ ramGB: 8 });
  expect(await app.api(applyMix, { mode: 'local' })).toEqual({ ok: false, error: expect.stringMatching(/^All local needs 16 GB/) });
  expect(await app.api(applyMix, { mode: 'both' as never })).toEqual({ ok: false, error: 'choose cloud, hybrid or local' });
  expect(await app.api(applyMix, { mode: 'hybrid' })).toMatchObject({
    aiMode: 'auto',
    model: 'qwen2.5:3b',
    localTasks: ['extract', 'classify'],
  });
  expect(await app.api(routePreview, { aiLocalTasks: ['draft'] })).toMatchObject({
    rows: ['cloud', 'cloud', 'cloud', 'local', 'cloud', 'cloud'].map((dest) => ({ dest, bigDest: 'cloud', overridden: false })),
  });
  for (const task of ['extract', 'draft']) await app.use(ai)._aiGen({ task, prompt: 'x'.repeat(400) });
  await app.api(applyMix, { mode: 'local', force: true });
  await app.use(ai)._aiGen({ task: 'draft', prompt: 'x'.repeat(800) });
  expect(model.asked.map(({ dialect }) => dialect)).toEqual(['ollama', 'openai', 'ollama']);
  expect(await app.api(mixState, {})).toMatchObject({
    mode: 'local',
    ollama: { running: true, version: '0.9.2', models: [{ name: 'qwen2.5:14b', gb: 4.7 }] },
    usage: [
      { task: 'extract', requests: 1, local: 1, typicalTokens: 100 },
      { task: 'draft', requests: 2, local: 1, typicalTokens: 150 },
    ],
  });
});

test('a model that was downloaded still suits the computer whose disk it filled', async () => {
  const { app, model } = await startOn({ freeDiskGB: 2 });
  expect(await app.api(mixState, {})).toMatchObject({ machine: { verdict: 'light', allLocalOk: false } });
  model.ollama.models = ['qwen2.5:7b'];
  expect(await app.api(mixState, {})).toMatchObject({ machine: { verdict: 'standard', notes: [] } });
  expect(await app.api(applyMix, { mode: 'local' })).toMatchObject({ ok: true, model: 'qwen2.5:7b' });
});

test('a download is done only when Ollama says so', async () => {
  const { app, model } = await startOn({});
  const asked = { model: 'qwen2.5:7b' };
  expect(await app.api(pullState, asked)).toEqual({ ok: true, pull: null });
  expect(await app.api(startPull, { model: 'constructor' })).toEqual({ ok: false, error: 'not one of the models zovira sets up' });
  const half = { status: 'pulling', total: 10, completed: 5 };
  for (const [progress, pull] of [
    [[half, { total: 10, completed: 1 }], { state: 'error', pct: 50, status: 'pulling', error: expect.stringContaining('broke off') }],
    [[{ error: 'no space left' }], { state: 'error', error: 'no space left' }],
    [[half, { status: 'success' }], { state: 'done', pct: 100, error: '' }],
  ] as const) {
    model.ollama.progress = [...progress];
    await app.api(startPull, asked);
    await vi.waitFor(async () => expect(await app.api(pullState, asked)).toMatchObject({ pull }));
  }
});

test('the speed test tells how a model feels, or why it did not run', async () => {
  const { app } = await startOn({});
  expect(await app.api(testSpeed, { model: 'qwen2.5:14b' })).toMatchObject({ wordsPerSecond: 30, loadSeconds: 1.3, feel: 'good' });
  expect(await app.api(testSpeed, { model: 'other' })).toEqual({ ok: false, error: "model 'other' not found" });
  await app.saveConfig({ ollamaUrl: 'http://127.0.0.1:2' });
  expect(await app.api(mixState, {})).toMatchObject({ ollama: { running: false, models: [] } });
  expect(await app.api(testSpeed, { model: 'other' })).toMatchObject({ error: expect.stringContaining('not running') });
});
