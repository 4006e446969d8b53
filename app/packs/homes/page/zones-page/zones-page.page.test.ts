import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { panelOf } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const day = { name: 'Saturday', date: '2026-05-02', people: 'Ana', zevirToken: 't', zevirClearedAt: '', zevirPreviewUrl: '' };
const pull = { running: false, url: '', siteUrl: '', pulledAt: '', sources: [], last: null, log: [], failed: '' };
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: { buyer_zone: { type: 'buyer_zone' } } },
  '/api/room/list': { ok: true, rooms: [] },
  '/api/room/inbox': { ok: true, items: [] },
  '/api/buyer-zone/unpublished': { ok: true, zones: [{ id: 'Z', name: 'Whitfield', people: 'Ana' }] },
  '/api/showing-day/zevirs': {
    ok: true,
    days: [
      { id: 'D1', ...day, zevirClosedAt: '' },
      { id: 'D2', ...day, zevirClosedAt: '2026-05-03' },
    ],
  },
  '/api/listings/pull-site/status': { ok: true, ...pull },
  'GET /api/listings/dedupe': { ok: true, count: 2, listings: [], properties: [] },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

test('the page comes and goes with the pack, and clears only closed Vozi Zevirs at once', async () => {
  const entries = (): number => on._navItems.filter(({ id }) => id === 're-zones').length;
  await vi.waitFor(() => expect([panelOf('re-zones') !== undefined, entries()]).toEqual([true, 1]));
  on._reZonesNavEnsure(true);
  expect(entries()).toBe(1);

  await on.goPanel('re-zones');
  const page = document.querySelector('#panel-re-zones')!;
  await vi.waitFor(() => expect(page.textContent).toContain('Whitfield'));
  expect(page.textContent).toContain('⚠ 2 duplicates · Merge');
  answers['/api/showing-day/zevir-clear'] = { ok: true, done: ['D2'], failed: [] };
  await on._reZevirClearAll(document.createElement('button'));
  expect(asked.findLast(({ path }) => path === '/api/showing-day/zevir-clear')?.body).toEqual({ ids: ['D2'] });
  expect(page.textContent).toContain('Cleared (1)');

  on._reZonesNavEnsure(false);
  expect([panelOf('re-zones'), entries()]).toEqual([undefined, 0]);
});

test('pages that can’t be read are not told as none', async () => {
  on._reZonesNavEnsure(true);
  const before = { ...answers };
  answers['/api/room/list'] = answers['/api/buyer-zone/unpublished'] = { ok: false, error: 'The disk is gone.' };
  await on.goPanel('re-zones');
  await on._reZonesLoad();
  expect(document.querySelector('#reZonesRooms')?.textContent).toMatch(/^The pages could not be read: The disk is gone\./);
  Object.assign(answers, before);
  await on._reZonesLoad();
  expect(document.querySelector('#reZonesRooms [role="alert"]')).toBeNull();
});

test('a pull names whose listings it brings, and what it last brought', async () => {
  on._reZonesNavEnsure(true);
  await on.goPanel('re-zones');
  const told = vi.spyOn(on, 'showToast');
  on._reSitePullOpen();
  document.querySelector<HTMLSelectElement>('#reSiteAgent')!.value = 'name';
  await on._reSitePullGo();
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ msg: 'Type the person’s name, or pick another choice.' }));
  expect(asked.some(({ path }) => path === '/api/listings/pull-site')).toBe(false);

  const sources = [{ id: 's', url: 'https://homes.example/list', agent: 'me', auto: true }];
  const last = { listings: 1, created: 1, updated: 0, photosAdded: 3 };
  answers['/api/listings/pull-site/status'] = { ok: true, ...pull, siteUrl: sources[0]!.url, pulledAt: '2026-05-02T10:00', sources, last };
  await on._reSiteLine();
  expect(document.querySelector('#reSiteLine')?.textContent).toMatch(
    /^Listings last pulled from homes\.example May 2, 10:00 AM — 1 listing, 1 new, 0 updated, 3 photos added · 1 site, 1 pulled daily · pull again$/u,
  );
});

test('a buyer’s published page is deleted from here together with its record', async () => {
  const room = { id: 'R', entityType: 'buyer_zone', entityId: 'Z', entityName: 'Whitfield', published: true, newCount: 0, unanswered: 0 };
  answers['/api/room/list'] = { ok: true, rooms: [room] };
  answers['/api/room/delete'] = answers['/api/entity/buyer_zone'] = { ok: true };
  await on.goPanel('re-zones');
  await on._reZonesLoad();
  expect(document.querySelector('#reZonesRooms [data-zone="R"]')).not.toBeNull();
  const deleted = on._saRoomDelete('R', 'Whitfield');
  await vi.waitFor(() => document.querySelector<HTMLElement>('#confirmOkBtn')!.click());
  await deleted;
  expect(asked.filter(({ path }) => /delete|buyer_zone/.test(path)).map(({ path, body }) => [path, body])).toEqual([
    ['/api/room/delete', { id: 'R' }],
    ['/api/entity/buyer_zone', { id: 'Z', action: 'delete' }],
  ]);
});
