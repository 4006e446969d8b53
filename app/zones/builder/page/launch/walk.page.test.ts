import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const ann = { id: 'ann', name: 'Ann', jobTitle: 'Owner', email: 'ann@sea.example' };
const none = { partnerRoster: [], roster: [], orgRoster: [], components: [], calls: [], threads: [], autoSteps: [], start: [] };
serve({
  '/api/room/launch/start': {
    ok: true,
    company: { id: 'sea', name: 'Marsvik' },
    zone: null,
    people: [{ ...ann, on: true }],
    resources: [],
    templates: [],
  },
  '/api/room/prefill': { ok: true, company: { id: 'sea', name: 'Marsvik' }, contacts: [ann], ...none, productProfile: '' },
  '/api/room/ai-fill': { ok: false, error: 'No AI provider configured' },
  '/api/room/draft': { ok: true },
});
await import('#core/page/ground.ts');
// The frame, the start page and other features of zones, which the builder joins.
const others = {
  goPanel: () => Promise.resolve(),
  _zvsAction: () => {},
  _zvsView: () => {},
  _zvZoneCampRow: () => '',
  _zvZoneLookRow: () => '',
  _zvZoneLookVal: () => '',
};
Object.assign(window, others);
await import('../builder.ts');
await import('../second-half.ts');

test('a launch doesn’t speak of a first draft that could not be written', async () => {
  await on._zvZoneLaunch('sea');
  on._zvZLFrom('ai');
  await on._zvZLBegin();
  expect(document.getElementById('zvZLDock')?.textContent).toContain('It starts from the standard page.');
});
