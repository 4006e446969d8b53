import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const { asked } = serve({ '/api/config': { signature: 'Elin' }, 'POST /api/config': { ok: true } });
await import('#frame/settings/page/index.ts');
const { openSignature } = await import('./card.ts');

test('what was typed last is saved also when the window goes at once', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  await openSignature(place);
  const box = place.querySelector<HTMLTextAreaElement>('#cfgSignature')!;
  box.value = 'Elin\nHale';
  box.dispatchEvent(new Event('input'));
  dispatchEvent(new Event('pagehide'));
  expect(asked.at(-1)).toMatchObject({ path: '/api/config', body: { signature: 'Elin\nHale' } });
});
