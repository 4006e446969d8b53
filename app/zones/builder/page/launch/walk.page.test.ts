import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const ann = { id: 'ann', name: 'Ann', jobTitle: 'Owner', email: 'ann@sea.example' };
const none = { partnerRoster: [], roster: [], orgRoster: [], components: [], calls: [], threads: [], autoSteps: [], start: [] };
const served = serve({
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

test('Enter takes the account that was found for what is typed', async () => {
  served.answers['/api/work-zone/companies'] = { ok: true, companies: [{ id: 'sea', name: 'Marsvik', domain: '' }] };
  await on._zvZoneLaunch();
  const search = document.querySelector<HTMLInputElement>('#zvZLQ')!;
  on._zvZLSearch('mars');
  await expect.poll(() => document.getElementById('zvZLFound')?.textContent).toContain('Marsvik');
  search.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await expect.poll(() => document.getElementById('zvZLBody')?.textContent).toContain('Their people');
});

test('a launch doesn’t speak of a first draft that could not be written', async () => {
  await on._zvZoneLaunch('sea');
  on._zvZLFrom('ai');
  await on._zvZLBegin();
  expect(document.getElementById('zvZLDock')?.textContent).toContain('It starts from the standard page.');
});

test('a launch goes on from what was written and not published yet', async () => {
  const snapshot = { v: 1, blocks: [{ id: 'b', kind: 'section', title: 'Loggers', body: 'An hour of work' }], fields: [] };
  served.answers['/api/room/draft'] = { ok: true, draft: { bytes: 99, snapshot } };
  await on._zvZoneLaunch('sea');
  await on._zvZLBegin();
  served.answers['/api/room/draft'] = { ok: true };
  expect(document.getElementById('rbCanvas')?.textContent).toContain('Loggers');
  expect(document.getElementById('zvZLDock')?.textContent).toContain('It starts from your unsaved work.');
});

test('what was asked for beside a new page gets there also when the user has gone on to other work', async () => {
  await on._zvZoneLaunch('sea');
  await on._zvZLBegin();
  let builds = 0;
  const publish = (): void => void (builds += 1);
  Object.assign(served.answers, {
    '/api/room/status': () => ({ ok: true, published: builds > 0, publishedAt: `build ${builds}`, id: 'Room-1', url: '' }),
    '/api/room/launch/extras': { ok: true, ask: { on: true, resources: 1 }, needsPublish: true },
    '/api/zones-home/bulk': () => {
      publish();
      return { ok: true, done: 1, skipped: 0, failed: 0, results: [] };
    },
  });
  // The form is taken away when the page is published behind another screen.
  Object.assign(window, {
    _roomPublish: async () => {
      publish();
      document.getElementById('roomBuilderMount')?.replaceChildren();
    },
  });
  await on._zvZLRun();
  expect(document.getElementById('zvZLDock')?.textContent).toContain('The page is live.');
  expect(builds).toBe(2);

  // Once the page was taken down, nobody can be invited to it.
  const prefill = served.answers['/api/room/prefill'] as object;
  const room = { id: 'Room-1', roomToken: 'a', unpublishedAt: '2026-03-01T10:00:00Z' };
  served.answers['/api/room/prefill'] = { ...prefill, room };
  await on._roomOpen('sea', 'company');
  expect(document.getElementById('zvZLDock')).toBeNull();
  served.answers['/api/room/prefill'] = prefill;
});

test.each([
  ['confirmed', '1 banner line written', []],
  ['left off', '1 banner line kept off the page', [false]],
])('a banner that was just written is read before a customer sees it (%s)', async (answered, said, saved) => {
  Object.assign(served.answers['/api/room/launch/start'] as object, { resources: [{ id: 'guide', name: 'Guide', on: true }] });
  await on._zvZoneLaunch('sea');
  await on._zvZLBegin();
  const items = [{ title: 'Fewer stops', line: 'The loggers warn before a pump fails.', source: '', more: [], on: true }];
  const kept: unknown[] = [];
  Object.assign(served.answers, {
    '/api/room/launch/extras': { ok: true, highlights: { count: 1, wrote: true }, needsPublish: true },
    '/api/room/highlights/status': { ok: true, eligible: true, on: true, items, needsPublish: true },
    '/api/room/highlights/save': (sent: { on: boolean }) => (
      kept.push(sent.on),
      { ok: true, eligible: true, on: false, items, needsPublish: false }
    ),
  });
  const launched = on._zvZLRun();
  await expect
    .poll(() => document.getElementById('confirmModal')?.textContent)
    .toContain('Fewer stops: The loggers warn before a pump fails.');
  if (answered === 'confirmed') document.getElementById('confirmOkBtn')!.click();
  else document.querySelector<HTMLDialogElement>('#confirmModal')!.close();
  await launched;
  expect([document.getElementById('zvZLDock')?.textContent, kept]).toEqual([expect.stringContaining(said), saved]);
});

test('a launch says why the page did not go up again', async () => {
  await on._zvZoneLaunch('sea');
  await on._zvZLBegin();
  let isUp = false;
  Object.assign(served.answers, {
    '/api/room/status': () => ({ ok: true, published: isUp, publishedAt: isUp ? 'first' : '', id: 'Room-1', url: '' }),
    '/api/room/launch/extras': { ok: true, ask: { on: true, resources: 1 }, needsPublish: true },
    '/api/zones-home/bulk': {
      ok: true,
      done: 0,
      skipped: 0,
      failed: 1,
      results: [{ id: 'Room-1', ok: false, error: 'The service is away.' }],
    },
  });
  const publish = (): void => void ((isUp = true), document.getElementById('roomBuilderMount')?.replaceChildren());
  Object.assign(window, { _roomPublish: async () => publish() });
  await on._zvZLRun();
  expect(document.getElementById('zvZLDock')?.textContent).toContain('Not published. The service is away.');
});
