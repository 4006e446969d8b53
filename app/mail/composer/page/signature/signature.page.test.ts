import { expect, test, vi } from 'vitest';
import { openFrame } from '#core/page/testing.ts';

const _cfgSave = vi.fn(() => Promise.resolve(true));
Object.assign(window, { _cfgSave, _cfgRead: () => Promise.resolve({ signature: 'Elin' }) });
const { openSignature } = await import('./card.ts');

test('what was typed last is saved also when the window goes at once', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  await openSignature(place);
  const box = place.querySelector<HTMLTextAreaElement>('#cfgSignature')!;
  box.value = 'Elin\nHale';
  box.dispatchEvent(new Event('input'));
  dispatchEvent(new Event('pagehide'));
  expect(_cfgSave).toHaveBeenCalledExactlyOnceWith({ signature: 'Elin\nHale' }, 'sigSaveStatus', { ms: 1500 });
});
