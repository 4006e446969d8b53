import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const saved = {
  id: 'a',
  host: 'marsvik.example',
  name: 'Marsvik',
  look: { colors: { bg: '#ffffff', text: '#111111', accent: '#cc3300' } },
};
serve({
  '/api/zone-look': { ok: true, look: 'clean' },
  'GET /api/site-look': { ok: true, looks: [] },
  'POST /api/site-look': { ok: true, id: 'a', saved, looks: [saved] },
});
await import('#core/page/ground.ts');
await import('./second-half.ts');

test('a publish carries only a new pick, the latest one, and only of its own zone', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const chosen = (): string | undefined => place.querySelector('[aria-pressed=true]')?.textContent.trim();
  vi.stubGlobal('_roomState', { entityType: 'company', companyId: 'c1' });
  place.innerHTML = on._zvZoneLookRow({ look: 'editorial', lookSet: 1 }).text;
  expect([chosen(), on._zvZoneLookVal()]).toEqual(['Editorial', undefined]);

  place.querySelector('input')!.value = 'marsvik.example';
  await on._zvSiteLookMatch();
  expect([chosen(), on._zvZoneLookVal()]).toEqual(['Marsvik', 'site:a']);
  on._zvZoneLookPick('midnight');
  expect([chosen(), on._zvZoneLookVal()]).toEqual(['Midnight', 'midnight']);
  place.innerHTML = on._zvZoneLookRow({ look: 'editorial', lookSet: 1 }).text;
  expect(on._zvZoneLookVal(), 'not published yet').toBe('midnight');
  place.innerHTML = on._zvZoneLookRow({ look: 'midnight', lookSet: 1 }).text;
  place.innerHTML = on._zvZoneLookRow({ look: 'clean', lookSet: 1 }).text;
  expect([chosen(), on._zvZoneLookVal()], 'published, and given another look since').toEqual(['Clean', undefined]);

  vi.stubGlobal('_roomState', { entityType: 'company', companyId: 'c2' });
  expect(on._zvZoneLookVal()).toBeUndefined();
});
