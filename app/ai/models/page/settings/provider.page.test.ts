import { expect, test, vi } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const _cfgSave = vi.fn(() => Promise.resolve(true));
const _aiMixLoad = vi.fn();
Object.assign(window, { _cfgSave, _aiMixLoad, _cfgShown: () => {}, _cfgRead: () => Promise.resolve({}) });
serve({ 'POST /api/ai/route-preview': { ok: true, rows: [] } });
const { openProvider } = await import('./cards.ts');
const { saveAiConfig } = await import('./provider.ts');

test('a key that is typed before a provider is chosen is put to use', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  await openProvider(place);
  const type = (id: string, value: string): void => {
    const line = place.querySelector<HTMLInputElement>(id)!;
    line.value = value;
    line.dispatchEvent(new Event('input'));
  };
  type('#cfgAiKeyOpenai', 'key-1');
  type('#cfgAiKeyAnthropic', 'key-2');
  await saveAiConfig();
  const saved = expect.objectContaining({ aiProvider: 'openai', aiOpenaiKey: 'key-1', aiAnthropicKey: 'key-2' });
  expect(_cfgSave).toHaveBeenCalledExactlyOnceWith(saved, 'cfgAiStatus');
  expect(_aiMixLoad).toHaveBeenCalledOnce();
});
