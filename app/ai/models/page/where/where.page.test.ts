import { afterEach, expect, test, vi } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Config } from '#core/shared/config.ts';
import { MODELS, verdictFor } from '../../shared/machine.ts';

const computer = { platform: 'darwin', arch: 'arm64', cpuModel: 'Apple M1', cores: 8, ramGB: 8, freeDiskGB: 90, appleSilicon: true };
const ollama = { installed: true, running: true, version: '0.9.2', models: [] as object[], url: '' };
let config: Config = { aiProvider: 'openai', aiOpenaiKey: 'key' };
const served = serve({
  '/api/ai/mix': () => ({ ok: true, machine: { ...computer, ...verdictFor(computer) }, ollama, usage: [], mode: 'auto', models: MODELS }),
  '/api/ai/mix/apply': ({ mode }: { mode: string }) => ({
    ok: true,
    mode,
    aiMode: mode,
    model: 'qwen2.5:3b',
    lightModel: 'qwen2.5:3b',
    localTasks: ['extract'],
  }),
  'POST /api/ai/mix/pull': { ok: true },
  '/api/config': () => config,
});
await import('../second-half.ts');
await import('../settings/cards.ts');
const _cfgShown = vi.fn();
Object.assign(window, { _cfgShown });
const { _aiMixApply, _aiMixPick, _aiMixPull, _aiMixTest, openMix } = await import('./card.ts');

const find = <Found extends HTMLElement>(selector: string): Found => document.querySelector<Found>(selector)!;
const applied = () => served.asked.filter(({ path }) => path.endsWith('/apply')).map(({ body }) => body);
async function open(): Promise<void> {
  openFrame();
  await openMix(document.body.appendChild(document.createElement('div')));
}
afterEach(() => void vi.useRealTimers());

test('the stored mode is selected; a choice that does not suit the computer asks first', async () => {
  await open();
  expect(find<HTMLInputElement>('[name=aiMixChoice]:checked').value).toBe('hybrid');
  _aiMixPick('local');
  const declined = _aiMixApply();
  find<HTMLDialogElement>('#confirmModal').close();
  await declined;
  expect(applied()).toEqual([]);

  document.body.insertAdjacentHTML('beforeend', '<input type="radio" id="cfgAiModeLocal" /><input id="cfgOllamaModel" />');
  const forced = _aiMixApply();
  find('#confirmOkBtn').click();
  await forced;
  expect(find<HTMLInputElement>('#cfgOllamaModel').value).toBe('qwen2.5:3b');
  // Or the form would take its old choice, picked again, for one that is stored already.
  expect(_cfgShown).toHaveBeenCalledWith('cfgAiStatus', { aiMode: 'local', aiLocalTasks: ['extract'], aiModelLocal: 'qwen2.5:3b' });
  _aiMixPick('cloud');
  await _aiMixApply();
  expect(applied()).toEqual([
    { mode: 'local', force: true },
    { mode: 'cloud', force: false },
  ]);
  expect([...document.querySelectorAll('.toast-msg')].map((toast) => toast.textContent).sort()).toEqual([
    'All cloud.',
    'All local with qwen2.5:3b. It is not on this computer yet: until steps 1 and 2 are done, no AI answers.',
  ]);
});

test.each<[Config, RegExp]>([
  [{ aiProvider: 'ollama' }, /^All cloud\. The chosen provider runs on this computer/],
  [{ aiProvider: '' }, /^All cloud\. No AI answers until/],
])('in the cloud with %j, the toast says what is missing there', async (stored, words) => {
  config = stored;
  await open();
  _aiMixPick('cloud');
  await _aiMixApply();
  expect([...document.querySelectorAll('.toast-msg')].at(-1)?.textContent).toMatch(words);
});

test('a download shows its progress, outlives a failed poll and a redraw, and ends with the model at hand', async () => {
  await open();
  _aiMixPick('hybrid');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const polls: unknown[] = [
    { ok: true, pull: { state: 'pulling', pct: 40, status: 'pulling layers' } },
    { ok: false },
    { ok: true, pull: { state: 'done' } },
  ];
  served.answers['GET /api/ai/mix/pull'] = () => polls.shift();
  await _aiMixPull('qwen2.5:3b');
  _aiMixPick('local');
  expect(find('#aiMixPull').textContent).toBe('40% · pulling layers');

  ollama.models = [{ name: 'qwen2.5:3b', gb: 1.9 }];
  await vi.waitFor(() => (vi.advanceTimersByTime(3000), expect(find('#aiMixPull').textContent).toBe('')));
  expect(find('#aiMixCard').textContent).not.toMatch(/Download\s*$/m);

  served.answers['/api/ai/mix/test'] = { ok: false, error: 'Ollama did not answer in time.' };
  await _aiMixTest('qwen2.5:3b');
  expect(find('.mix-speed').textContent).toContain('0 words a second. Ollama did not answer in time.');
});

test('a computer with room for two models gets both, and a download that runs is followed again', async () => {
  const larger = { ...computer, ramGB: 16 };
  ollama.models = [{ name: 'qwen2.5:7b', gb: 4.7 }];
  served.answers['/api/ai/mix'] = {
    ok: true,
    machine: { ...larger, ...verdictFor(larger) },
    ollama,
    usage: [],
    mode: 'local',
    models: MODELS,
  };
  served.answers['GET /api/ai/mix/pull'] = { ok: true, pull: { state: 'pulling', pct: 60, status: 'pulling layers' } };
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await open();
  _aiMixPick('local');
  expect(find('#aiMixCard').textContent).toMatch(/2\. Download qwen2\.5:7b.*Done.*Download qwen2\.5:3b too.*Download\s.*3\. Test/s);
  expect(find('#aiMixPull').textContent).toBe('60% · pulling layers');

  served.answers['/api/ai/mix/apply'] = { ok: true, mode: 'local', aiMode: 'local', model: 'qwen2.5:7b', lightModel: 'qwen2.5:3b' };
  await _aiMixApply();
  expect([...document.querySelectorAll('.toast-msg')].at(-1)?.textContent).toMatch(/7b\. qwen2\.5:3b, .* not on this computer yet/);
});
