import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';
import type { ZoneRow } from '#zones/hub/shared/zone.ts';
import type { LayoutEntry } from '../../shared/layout.ts';
import { openBoard, section, type Board } from '../testing.ts';

const neighbours = window as unknown as Record<string, unknown>;
const layout = (): LayoutEntry[] => [{ type: 'hull', enabled: true, x: 1, y: 1, w: 6, h: 1 }];
const tabs = (): string[] => [...document.querySelectorAll('.ed-page-tab')].map(({ textContent }) => textContent);
const tab = (text: string): HTMLElement =>
  [...document.querySelectorAll<HTMLElement>('.ed-page-tab')].find(({ textContent }) => textContent.includes(text))!;
const shown = (): string => document.querySelector<HTMLElement>('.ed-page:not([hidden])')?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const zone = (given: Partial<ZoneRow>): ZoneRow => ({
  id: 'z1',
  published: true,
  entityType: 'company',
  entityId: 'b-1',
  newCount: 0,
  unanswered: 0,
  views: 0,
  ...given,
});
const room = (given: Partial<SharedRoom>): SharedRoom => ({ id: 'r1', ...given }) as SharedRoom;

let board: Board;
let clock = Date.now();
const openWith = async (rooms: SharedRoom[], zones: ZoneRow[] = [], type = 'company'): Promise<void> => {
  neighbours['_shareResolveRooms'] = async () => rooms;
  vi.setSystemTime((clock += 60_000));
  zonesSeen = zones;
  board = await openBoard(layout(), type);
};
let zonesSeen: ZoneRow[] = [];

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  section('hull');
  board ??= await openBoard(layout());
  board.answers['/api/room/list'] = () => ({ ok: true, rooms: zonesSeen });
  if (!('_edZoneActToggle' in window))
    expose({
      _edZoneActToggle: async (_: unknown, id: string) =>
        void Object.assign(document.getElementById(`edZoneAct_${id}`)!, { hidden: false, innerHTML: on._edZoneActFilt[id] }),
    });
  return () => vi.useRealTimers();
});

test.each([
  [room({ mine: false, title: 'Sea', ownerCompany: 'Harlow', collaborators: [{ name: 'Me' }] }), '↙', 'Harlow · Sea'],
  [room({ collaborators: [{ email: 'ann@x.io' }] }), '↗', 'ann@x.io · Nautilus'],
  [room({ mine: false }), '↙', 'Shared with you · Nautilus'],
  [room({ portal: true, draft: true, partnerRef: 'Birch' }), '↗', 'Org - Birch (draft)'],
  [room({ rootType: 'org' }), '↗', 'Org - Prospect'],
])('a shared view is named for who is at its other end %#', (given, arrow, label) => {
  const meta = on._edShareTabMeta(given, 0, 'Nautilus');
  expect([meta.arrow, meta.label]).toEqual([arrow, label]);
});

test('a zone shows on the record that it is about, and on no other with the same id', async () => {
  await openWith(
    [],
    [
      zone({}),
      zone({ id: 'z2', entityType: 'contact' }),
      zone({ id: 'z3', published: false }),
      zone({ id: 'z4', entityType: 'buyer_zone', entityId: 'x', contactIds: ['b-1'] }),
    ],
  );
  const ids = async (type: string): Promise<string[]> => (await on._zoneResolveForEntity(type, 'b-1')).map(({ id }) => id);
  const reads = (): number => board.asked.filter((asked) => JSON.stringify(asked).includes('/api/room/list')).length;
  const before = reads();
  expect([await ids('company'), await ids('opportunity'), await ids('contact'), await ids('lead')]).toEqual([
    ['z1'],
    ['z1'],
    ['z2', 'z4'],
    [],
  ]);
  expect(reads()).toBe(before);
});

test('a zone that a colleague shared shows on the record that it is about, and is theirs to edit', async () => {
  await openWith([], [zone({ entityId: undefined, subjectId: 'b-1', teamZone: true })]);
  expect(tabs()).toEqual(['Main', 'Prospect Zone']);
  expect(document.querySelector('.zone-page header')?.textContent).not.toContain('Edit');
});

test('a record with one page gets tabs once something lives around it', async () => {
  await openWith([]);
  expect(tabs()).toEqual([]);
  await openWith([room({ title: 'Sea', collaborators: [{ name: 'Ann' }] })], [zone({ unanswered: 2, newCount: 5 })]);
  expect(tabs()).toEqual(['Main', '↗ Ann · Sea', 'Prospect Zone · 2 unanswered']);
  expect(shown()).toContain('hull');
});

test('a zone that goes up or down while the record stands open comes and goes with its tab, but not from under its editor', async () => {
  await openWith([], [zone({ title: 'Ice' })]);
  const zoneTabs = (): number => document.querySelectorAll('.ed-page-tab[data-page^=__zone_]').length;
  const editor = document.querySelector<HTMLElement>('[id^=edZoneEd_]')!;
  editor.hidden = false;
  zonesSeen = [zone({ title: 'Ice', published: false })];
  on._zvDataApply(new Set(['prospect_room']));
  await new Promise((soon) => setTimeout(soon, 200));
  expect(zoneTabs()).toBe(1);
  editor.hidden = true;
  on._zvDataApply(new Set(['prospect_room']));
  await expect.poll(zoneTabs).toBe(0);
  zonesSeen = [zone({ title: 'Ice' })];
  on._zvDataApply(new Set(['prospect_room']));
  await expect.poll(zoneTabs).toBe(1);
});

test('a zone’s tab and figures follow its readers, and two zones of a kind are told apart by their titles', async () => {
  await openWith([], [zone({ title: 'Ice' })]);
  const figures = (): string => document.querySelector('.zone-counts')?.textContent.replace(/\s+/g, '') ?? '';
  expect(tabs()).toEqual(['Main', 'Prospect Zone']);
  zonesSeen = [zone({ title: 'Ice rooms', unanswered: 1, newCount: 1, views: 3 })];
  on._zvDataApply(new Set(['prospect_room']));
  await vi.waitFor(() => expect(tabs()).toEqual(['Main', 'Prospect Zone · 1 unanswered']));
  expect(figures()).toBe('Unanswered1New1Visits3Everything');
  expect(document.querySelector('.zone-page h2')?.textContent).toBe('Ice rooms');
  await openWith([], [zone({ title: 'Ice', newCount: 2 }), zone({ id: 'z2', title: 'Rooms' })]);
  expect(tabs()).toEqual(['Main', 'Ice · 2 new', 'Rooms']);
});

test('a shared view takes the page’s buttons while it shows, and gives them back', async () => {
  await openWith([room({ title: 'Sea' })]);
  const own = on._entityDetailState;
  neighbours['loadSharedRoom'] = () => Promise.reject(new Error('its computer is away'));
  tab('Sea').click();
  await vi.waitFor(() => expect(shown()).toContain('its computer is away'));
  neighbours['loadSharedRoom'] = async (roomId: string, mountEl: HTMLElement) => {
    mountEl.innerHTML = html`<input value="${roomId}">`.text;
    on._entityDetailState = {
      type: 'company',
      id: roomId,
      roomId,
      scope: 'room',
      record: { id: roomId },
      layout: layout(),
      mountEl,
    } as typeof own;
  };
  tab('Sea').click();
  await vi.waitFor(() => expect(document.querySelector('.ed-page:not([hidden]) input')).toBeTruthy());
  expect([on._entityDetailState?.scope, on._edOwnedTarget()?.id]).toEqual(['room', 'b-1']);
  const shared = (neighbours['openShareAccountModal'] = vi.fn());
  on._edShare();
  document.querySelector<HTMLElement>('#edShare')?.click();
  expect(shared.mock.lastCall?.slice(0, 2)).toEqual(['company', 'b-1']);
  tab('Main').click();
  expect(on._entityDetailState).toBe(own);
  await on._entityDetailRefresh();
  expect(document.querySelector('[data-roomfill] input')).toBeTruthy();
  delete neighbours['loadSharedRoom'];
});

test('what is written while a shared view shows reaches the head at once, and the record’s cards on the way back', async () => {
  const loads = vi.fn(async () => ({}));
  section('hull', { tables: ['note'], loadEntity: loads });
  await openWith([room({ title: 'Sea' })]);
  const own = on._entityDetailState!;
  neighbours['loadSharedRoom'] = async (id: string, mountEl: HTMLElement) =>
    void (on._entityDetailState = { type: 'company', id, roomId: id, scope: 'room', record: { id }, mountEl });
  tab('Sea').click();
  await vi.waitFor(() => expect(on._entityDetailState?.scope).toBe('room'));
  board.answers['/api/entity-signals'] = { ok: true, lastContactedAt: '2026-12-29T11:14:00Z' };
  const [before, head] = [loads.mock.calls.length, document.getElementById('edRecordHead')!];
  on._zvDataApply(new Set(['note']));
  await vi.waitFor(() => expect(own.signals).toMatchObject({ lastContactedAt: '2026-12-29T11:14:00Z' }));
  expect(head.querySelector('h1')?.textContent).toContain('Nautilus');
  tab('Main').click();
  await vi.waitFor(() => expect(loads.mock.calls.length).toBeGreaterThan(before));
  delete neighbours['loadSharedRoom'];
});

test('the editor of a zone opens in its page, says why when it can’t, and keeps what was typed when it closes', async () => {
  await openWith([], [zone({ variant: 'team' })]);
  tab('Team Zone').click();
  const edit = document.querySelector<HTMLButtonElement>('[data-keep^=zone-editor-button]')!;
  neighbours['_roomOpen'] = () => Promise.reject(new Error('the record is gone'));
  neighbours['_rbDraftFlush'] = () => {};
  edit.click();
  await vi.waitFor(() => expect(shown()).toContain('Could not open the editor: the record is gone'));
  expect([edit.textContent, edit.disabled]).toEqual(['Edit this zone', false]);
  edit.click();
  await vi.waitFor(() => expect(shown()).not.toContain('Could not'));
  const done: unknown[] = [];
  neighbours['_roomOpen'] = async (...given: unknown[]) => done.push(given);
  neighbours['_rbDraftFlush'] = () => done.push('kept');
  edit.click();
  await vi.waitFor(() => expect(edit.textContent).toBe('Close editor'));
  // It was taken down there.
  zonesSeen = [];
  edit.click();
  await vi.waitFor(() => expect(edit.textContent).toBe('Edit this zone'));
  await expect.poll(tabs).toEqual([]);
  expect(done).toEqual([['b-1', 'company', { inline: true, mount: 'edZoneEd_z1', variant: 'team', roomId: 'z1' }], 'kept']);

  neighbours['_zvZoneLaunch'] = async (id: string) => void done.push(`launched ${id}`);
  await openWith([]);
  on._roomTabEdit();
  expect(done.at(-1)).toBe('launched b-1');
  await openWith([], [zone({})]);
  on._roomTabEdit();
  await vi.waitFor(() => expect(shown()).toContain('Close editor'));
});

test('a zone’s page opens with what its readers did; a tile narrows the list, and never closes it', async () => {
  on._edZoneActFilt['z1'] = 'view';
  await openWith([], [zone({ newCount: 1 })]);
  tab('1 new').click();
  const list = document.getElementById('edZoneAct_z1')!;
  await expect.poll(() => list.hidden).toBe(false);
  expect(document.querySelector('.zone-counts .on')?.textContent.trim()).toBe('Everything');
  await on._edZoneActShow('z1', 'new');
  await on._edZoneActShow('z1', 'view');
  expect([list.hidden, list.textContent, document.getElementById('edZoneActBtn_z1')?.textContent]).toEqual([
    false,
    'view',
    'Hide activity',
  ]);
});

test('cards that a shared view draws rise into the gaps of those it can’t, and are stored as the view’s own', async () => {
  await openWith([]);
  const mountEl = document.createElement('div');
  mountEl.innerHTML = '<div class="edGridPage" data-edpageid="p"><i data-edkey="a"></i><i data-edkey="b"></i></div>';
  const card = (type: string, x: number, y: number): LayoutEntry => ({ type, enabled: true, page: 'p', x, y, w: 6, h: 1 });
  const own = [card('hidden', 1, 1), card('a', 7, 2), card('b', 7, 4)];
  board.answers['GET /api/entity-layout'] = () => ({ ok: true, layout: own });
  neighbours['loadSharedRoom'] = vi.fn();
  on._entityDetailState = { type: 'company', id: 'r1', roomId: 'r1', scope: 'room', record: { id: 'r1' }, layout: own, mountEl };
  await on._roomSettleGaps();
  expect(own.map(({ x, y }) => [x, y])).toEqual([
    [1, 2],
    [1, 1],
    [7, 1],
  ]);
  expect(neighbours['loadSharedRoom']).toHaveBeenCalledOnce();
  own[2]!.y = 5;
  await on._roomSettleGaps();
  expect(own[2]!.y).toBe(5);
  delete neighbours['loadSharedRoom'];
});
