import { existsSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { cpus, homedir, totalmem } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { taskClass, taskClasses } from '../shared/call.ts';
import { misfit, MODELS, smallModel, verdictFor, type Choice, type Computer, type Machine } from '../shared/machine.ts';
import { applyMix, mixState, pullState, startPull, testSpeed } from '../shared/mix.ts';
import type { Applied, OllamaState, Pull, Speed, TaskUse } from '../shared/mix.ts';
import { _aiMode, defaultLocalTasks } from '../shared/routing.ts';
import { aiAudit } from './door.ts';
import { jsonIn, ollamaIsDown } from './endpoints.ts';
import { ollamaList } from './ollama.ts';

/** Sets AI up to run on this computer. What is refused is thrown, in a sentence. */
export interface Mix {
  machine(): Promise<Machine>;
  ollama(): Promise<OllamaState>;
  usage(): Promise<TaskUse[]>;
  pull(model: string): Pull;
  pulls: ReadonlyMap<string, Pull>;
  test(model: string): Promise<Speed>;
  apply(choice: { mode: Choice; force?: boolean }): Promise<Applied>;
}
export const mix: Service<Mix> = service('where AI runs');

const gibibytes = (bytes: number): number => Math.round(bytes / 2 ** 30);
const tenths = (value: number): number => Math.round(value * 10) / 10;

async function thisComputer(): Promise<Computer> {
  const { platform, arch } = process;
  const processors = cpus();
  const cpuModel = processors[0]?.model.trim() ?? '';
  const disk = await statfs(homedir()).catch(() => undefined);
  return {
    platform,
    arch,
    cpuModel,
    cores: processors.length,
    ramGB: gibibytes(totalmem()),
    freeDiskGB: disk ? gibibytes(disk.bavail * disk.bsize) : null,
    appleSilicon: platform === 'darwin' && (arch === 'arm64' || /Apple M\d/i.test(cpuModel)),
  };
}

const ollamaPlaces = (): string[] => [
  '/Applications/Ollama.app',
  '/usr/local/bin/ollama',
  '/opt/homebrew/bin/ollama',
  join(homedir(), 'AppData/Local/Programs/Ollama/ollama.exe'),
  '/usr/bin/ollama',
];

function feelOf(wordsPerSecond: number): Pick<Speed, 'feel' | 'say'> {
  if (wordsPerSecond >= 15) return { feel: 'good', say: 'Comfortable: background work will run without you noticing.' };
  if (wordsPerSecond >= 6)
    return { feel: 'ok', say: 'Usable for background work (sorting, summaries). Keep drafts and briefs in the cloud.' };
  return {
    feel: 'slow',
    say: 'Too slow on this computer: requests would queue and the machine would feel busy. Stay on the cloud for everything.',
  };
}

function settingsFor(mode: Choice, { verdict, model, lightModel }: Machine): Config {
  if (mode === 'cloud') return { aiMode: 'cloud' };
  const local = { aiModelLocal: model || smallModel, aiModelLightLocal: lightModel || smallModel };
  if (mode === 'local') return { ...local, aiMode: 'local' };
  return { ...local, aiMode: 'auto', aiLocalTasks: verdict === 'light' ? ['extract', 'classify'] : [...defaultLocalTasks] };
}

async function usageOf(app: App): Promise<TaskUse[]> {
  const today = new Date(app.now());
  const since = new Date(today.getFullYear(), today.getMonth()).toISOString();
  const sums = new Map(taskClasses.map((task) => [task, { requests: 0, local: 0, chars: 0 }]));
  for await (const { timestamp, actionType, userQuery, details } of app.use(aiAudit).newestFirst()) {
    if (timestamp < since) break;
    if (actionType !== 'model_call' || !details.ok) continue;
    const sum = sums.get(taskClass(userQuery))!;
    sum.requests += 1;
    sum.local += Number(details.local);
    sum.chars += details.promptChars ?? 0;
  }
  return [...sums].flatMap(([task, { requests, local, chars }]) =>
    requests ? [{ task, requests, local, typicalTokens: Math.round(chars / requests / 4) }] : [],
  );
}

export function makeMix(app: App, probe: () => Promise<Computer> = thisComputer): Mix {
  const pulls = new Map<string, Pull>();
  const base = (): string => address(app.loadConfig(), 'ollamaUrl');

  async function askOllama(path: string, { body, limitMs }: { body?: object; limitMs?: number }): Promise<Response> {
    const post = body && { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
    try {
      return await app.fetch('Setting up a model on your Ollama server', base() + path, {
        ...post,
        signal: limitMs ? AbortSignal.timeout(limitMs) : null,
      });
    } catch (error) {
      throw new Error((error as Error).name === 'TimeoutError' ? 'Ollama did not answer in time.' : ollamaIsDown(base()), { cause: error });
    }
  }

  async function download(pull: Pull): Promise<void> {
    const { ok, status, body } = await askOllama('/api/pull', { body: { name: pull.model, stream: true } });
    if (!ok || !body) throw new Error(`Ollama answered ${status}`);
    for await (const line of createInterface({ input: Readable.fromWeb(body) })) {
      const {
        error,
        status = pull.status,
        total,
        completed = 0,
      } = jsonIn<{ error?: string; status?: string; total?: number; completed?: number }>(line) ?? {};
      if (error) throw new Error(error);
      pull.status = status;
      if (total) pull.pct = Math.max(pull.pct, Math.min(100, Math.round((completed * 100) / total)));
      if (/success/i.test(status)) return void Object.assign(pull, { state: 'done', pct: 100 });
    }
    throw new Error('The download broke off before it was complete. Start it again: it goes on where it stopped.');
  }

  async function heldModels(): Promise<OllamaState['models']> {
    const held = await ollamaList(app, undefined, 2500);
    return held.ok ? held.models.map(({ name, size }) => ({ name, gb: tenths(size / 1e9) })) : [];
  }

  async function machine(): Promise<Machine> {
    const [computer, held] = await Promise.all([probe(), heldModels()]);
    const names = held.map(({ name }) => name);
    return { ...computer, ...verdictFor(computer, names) };
  }

  return {
    machine,
    pulls,
    usage: () => usageOf(app),
    async ollama() {
      const response = await askOllama('/api/version', { limitMs: 2500 }).catch(() => undefined);
      const running = response?.ok === true;
      const version = running ? String(jsonIn<{ version?: unknown }>(await response.text().catch(() => ''))?.version ?? '') : '';
      const models = response ? await heldModels() : [];
      return { installed: running || ollamaPlaces().some((place) => existsSync(place)), running, version, models, url: base() };
    },
    pull(model) {
      if (!Object.hasOwn(MODELS, model)) throw new Error('not one of the models zovira sets up');
      const running = pulls.get(model);
      if (running?.state === 'pulling') return running;
      const pull: Pull = { model, state: 'pulling', pct: 0, status: 'starting', error: '' };
      pulls.set(model, pull);
      download(pull).catch((error: Error) => Object.assign(pull, { state: 'error', error: reasonOf(error) }));
      return pull;
    },
    async test(model) {
      const since = performance.now();
      const prompt = 'In two sentences, what makes a good follow-up email after a sales meeting?';
      const response = await askOllama('/api/generate', {
        body: { model, prompt, stream: false, options: { num_predict: 80 } },
        limitMs: 180_000,
      });
      type Generated = { error?: string; response?: string; eval_count?: number; eval_duration?: number; load_duration?: number };
      const said = jsonIn<Generated>(await response.text()) ?? {};
      if (!response.ok || said.error) throw new Error(said.error || `Ollama answered ${response.status}`);
      const tokensPerSecond = said.eval_count && said.eval_duration ? said.eval_count / (said.eval_duration / 1e9) : 0;
      const wordsPerSecond = Math.round(tokensPerSecond * 0.75);
      return {
        ok: true,
        model,
        wordsPerSecond,
        loadSeconds: tenths((said.load_duration ?? 0) / 1e9),
        totalSeconds: tenths((performance.now() - since) / 1000),
        sample: (said.response ?? '').slice(0, 240),
        ...feelOf(wordsPerSecond),
      };
    },
    async apply({ mode, force }) {
      const here = await machine();
      if (!force && misfit(here, mode)) throw new Error(misfit(here, mode));
      const stored = await app.saveConfig(settingsFor(mode, here));
      const { aiModelLocal: model = '', aiModelLightLocal: lightModel = '', aiLocalTasks: localTasks = [] } = stored;
      app.log(`[ai] where AI runs: ${mode}${mode === 'cloud' ? '' : ` (${model})`}`);
      return { ok: true, mode, aiMode: _aiMode(stored), model, lightModel, localTasks };
    },
  };
}

async function orRefusal<Answer>(work: () => Answer | Promise<Answer>): Promise<Answer | Reply> {
  try {
    return await work();
  } catch (error) {
    return refuse(400, (error as Error).message);
  }
}

const named = { model: z.string() };
export const answerMix: Answered[] = [
  answer(mixState, {}, async (_, app) => {
    const own = app.use(mix);
    const [machine, ollama, usage] = await Promise.all([own.machine(), own.ollama(), own.usage()]);
    return { ok: true, machine, ollama, usage, mode: _aiMode(app.loadConfig()), models: MODELS };
  }),
  answer(startPull, named, ({ model }, app) => orRefusal(() => ({ ok: true as const, pull: app.use(mix).pull(model) }))),
  answer(pullState, named, ({ model }, app) => ({ ok: true, pull: app.use(mix).pulls.get(model) ?? null })),
  answer(testSpeed, named, ({ model }, app) => orRefusal(() => app.use(mix).test(model))),
  answer(
    applyMix,
    { mode: z.enum(['cloud', 'hybrid', 'local'], 'choose cloud, hybrid or local'), force: z.boolean().optional() },
    (choice, app) => orRefusal(() => app.use(mix).apply(choice)),
  ),
];
