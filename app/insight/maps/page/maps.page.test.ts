import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const city = (label: string, id: string, name: string): object => ({
  label,
  n: 1,
  counts: { prospects: 1 },
  by: { prospects: [{ id, name, co: '' }] },
});
const state = (cities: object): object => ({
  counts: { prospects: Object.keys(cities).length },
  companies: 1,
  contacts: 0,
  leads: 0,
  capped: false,
  cities,
});
const { asked, answers } = serve({
  '/api/geo/map': {
    ok: true,
    states: {
      OR: state({ astoria: city('Astoria', 'a', 'Marsvik'), bend: city('Bend', 'b', 'Juniper') }),
      NV: state({ 'no such town': city('No Such Town', 'c', 'Harlow') }),
      AK: state({ juneau: city('Juneau', 'd', 'Fjord') }),
    },
    layers: [{ id: 'prospects', label: 'Prospects', color: '#7c3aed', entity: 'company', total: 4 }],
    unplaced: { prospects: 2 },
    offMap: { prospects: [{ id: 'e', name: 'Spree Papier', co: '' }] },
    scanned: 4,
    gaps: { OR: { noContactIds: ['b'], events: 0 } },
    noDomain: 0,
    moves: { closing: { OR: { n: 1, ids: ['a'] }, TX: { n: 4, ids: ['b'] } } },
    packs: [],
  },
  '/api/lists/all': { ok: true, lists: [{ id: 'l', name: 'Fair' }] },
  '/api/sequences': {
    ok: true,
    sequences: [
      { id: 's', name: 'Spring' },
      { id: 'e', name: 'Event', eventId: 'x' },
    ],
  },
  '/api/config': { mapKitUrl: 'data:text/javascript,' },
});
await import('./index.ts');
await import('./second-half.ts');
const mapper = await import('./mapper/mapper.ts');
const { fitAlaska } = await import('./mapper/geometry.ts');

const names = (): string[] => [...document.querySelectorAll('#geoRows .geo-name')].map(({ textContent }) => textContent ?? '');
const shapes = (): Element[] => [...document.querySelectorAll('path.geoSt')];

beforeEach(async () => {
  openFrame();
  on._geoTerrClear();
  on._geoOnlyClear();
  await showPanel('geomap');
  await vi.waitFor(() => expect(names()).toHaveLength(4));
});

test('a territory is focused, saved once whatever its capitals, and comes back with the page', async () => {
  const off = '2 more records name no state of the USA, so the map can’t show them.';
  expect(document.querySelector('#geoRows')?.textContent).toContain(off);
  on._geoOffMap();
  expect(document.querySelector('#geoOffMap')?.textContent).toContain('Spree Papier');
  document.querySelector<HTMLDialogElement>('#geoOffMap')?.close();
  on._geoPickState('OR');
  await vi.waitFor(() => expect(names()).toEqual(['Juniper', 'Marsvik']));
  expect(document.querySelector('#geoRows')?.textContent).not.toContain(off);
  on._geoTerrFocus();
  await vi.waitFor(() => expect(shapes().some((path) => path.textContent?.startsWith('AK'))).toBe(false));
  const { w, h, k } = on._geoViewBox();
  expect([Math.round((w / h) * 100), k < 0.4]).toEqual([Math.round((975 / 610) * 100), true]);
  for (const name of ['Coast', 'COAST']) {
    const saving = on._geoTerrSave();
    await userEvent.keyboard(`{Control>}a{/Control}${name}{Enter}`);
    await saving;
  }
  expect(JSON.parse(localStorage.getItem('zovira_geo_territories')!)).toEqual([{ name: 'COAST', states: ['OR'] }]);
  expect(JSON.parse(localStorage.getItem('zovira_geo_territory')!)).toEqual({ name: 'COAST', states: ['OR'] });
});

test('records that another screen hands over show whole, and the territory is back after them', async () => {
  Object.assign(window, { goPanel: showPanel });
  on._geoPickState('OR');
  on._geoTerrFocus();
  on._geoToggleLayer('prospects');
  await vi.waitFor(() => expect(names()).toEqual([]));
  on._geoMapThis('company', 'c');
  await vi.waitFor(() => expect(names()).toHaveLength(4));
  on._geoFocusClear();
  await vi.waitFor(() => expect(names()).toEqual([]));
  on._geoToggleLayer('prospects');
  await vi.waitFor(() => expect(names()).toHaveLength(2));
});

test('a place is found by its city, with the state behind it or without', async () => {
  for (const typed of ['astoria', ' Astoria,  OR']) {
    await on._geoPlaceSet(typed);
    await vi.waitFor(() => expect(names()).toEqual(['Marsvik']));
  }
  await on._geoPlaceSet('');
});

test('a move shows exactly its accounts, and only sequences for people are offered', async () => {
  answers['/api/geo/zip'] = { ok: true, cities: ['reno'] };
  await on._geoPlaceSet('89501');
  await vi.waitFor(() => expect(names()).toEqual([]));
  on._geoNmShow('closing');
  await vi.waitFor(() => expect(names()).toEqual(['Marsvik']));
  // A visit was cancelled meanwhile.
  const map = answers['/api/geo/map'] as object;
  answers['/api/geo/map'] = { ...map, moves: { closing: { OR: { n: 2, ids: ['a', 'b'] } } } };
  await mapper.refreshMapper();
  expect(names()).toEqual(['Juniper', 'Marsvik']);
  answers['/api/geo/map'] = map;
  await mapper.refreshMapper();
  expect(names()).toEqual(['Marsvik']);
  on._geoSugFocus('OR', 'companies', 'nocontact');
  await vi.waitFor(() => expect(names()).toEqual(['Juniper']));
  // Whatever was looked at in between, all are there again: in every state, and in every layer that showed before.
  const showAll = document.querySelector<HTMLElement>('.geo-note button')!;
  showAll.click();
  await vi.waitFor(() => expect(names()).toHaveLength(4));
  expect(localStorage.getItem('zovira_geo_layers_off')).toBe('{}');
  on._geoSugFocus('OR', 'companies', 'nocontact');
  await vi.waitFor(() => expect(names()).toEqual(['Juniper']));
  on._geoGridTickAll(true);
  await vi.waitFor(() => expect(document.querySelector('#geoSeqPick')?.textContent).not.toContain('Event'));
  expect(document.querySelector('#geoSeqPick')?.textContent).toContain('Spring');
  const note = 'Only contacts can be enrolled.';
  answers['/api/geo/bulk'] = { ok: true, done: 0, skipped: 2, results: [note, note].map((one) => ({ ok: false, note: one })) };
  await on._geoBulk('enroll');
  expect(document.querySelector('.toast')?.textContent?.split(note)).toHaveLength(2);

  // One made since is offered as soon as the map is opened again, and stays chosen while more rows are ticked.
  answers['/api/sequences'] = {
    ok: true,
    sequences: [
      { id: 's', name: 'Spring' },
      { id: 'n', name: 'Newest' },
    ],
  };
  await mapper.openMapper();
  on._geoGridTickAll(true);
  const pick = (): HTMLSelectElement => document.querySelector<HTMLSelectElement>('#geoSeqPick')!;
  expect(pick().textContent).toContain('Newest');
  pick().value = 'n';
  on._geoGridTick('company:a', true);
  expect(pick().value).toBe('n');

  // Pressed twice, it enrolls once.
  const enroll = [...document.querySelectorAll<HTMLElement>('.geo-bulk button')].find(({ textContent }) => textContent === 'Enroll')!;
  const enrolled = (): number => asked.filter(({ body }) => (body as { sequenceId?: string } | undefined)?.sequenceId === 'n').length;
  enroll.click();
  enroll.click();
  await vi.waitFor(() => expect(enroll.isConnected).toBe(false));
  expect(enrolled()).toBe(1);

  const all = document.querySelector<HTMLInputElement>('[aria-label="Tick all that show"]')!;
  all.click();
  expect(all.checked).toBe(true);
  on._geoGridTickAll(false);
  expect(all.checked).toBe(false);
});

test('a new event is begun among the events, or in their setup where they have no list yet', async () => {
  const [goCustomEntity, _evtZoneNew] = [vi.fn(), vi.fn()];
  Object.assign(window, { goCustomEntity, _evtZoneNew });
  await on._geoSugEvent('OR');
  expect(goCustomEntity).toHaveBeenCalledWith('marketing_event');
  expect(_evtZoneNew).toHaveBeenCalledOnce();
});

test('a town that nobody knows has one place, within its state', () => {
  const found = on._geoCityXY('NV', 'no such town')!;
  expect(found).toEqual({ approx: true, xy: on._geoCityXY('NV', 'no such town')!.xy });
  expect(on._geoInState('NV', ...found.xy)).toBe(true);
  const known = [
    ['OR', 'astoria'],
    ['NY', 'new york'],
    ['MN', 'st. paul'],
    ['MO', 'saint louis'],
    ['TX', 'ft. worth'],
    ['HI', 'kapaa'],
  ] as const;
  expect(known.filter(([state, town]) => on._geoCityXY(state, town)?.approx !== false)).toEqual([]);
  const off = { w: 100, h: 100, paths: { AK: 'M-100,0L-50,0L-50,50Z' }, centers: { AK: [-60, 10] as [number, number] }, cities: {} };
  fitAlaska(off);
  expect(off.paths.AK).toBe('M10,486L122,486L122,598Z');
});

test('without Apple Maps nothing is asked; with it, a stop that can’t be placed leaves a gap', async () => {
  document.body.insertAdjacentHTML('beforeend', on._appleMapsCardHtml('1 Pier, Astoria').text);
  expect(document.querySelector('.apple-off')?.textContent).toContain('nothing about this address leaves your Mac');
  expect(asked.some(({ path }) => path === '/api/maps/token')).toBe(false);

  const markers: { title: string; glyphText: string }[] = [];
  class Plain {
    constructor(...given: unknown[]) {
      Object.assign(this, { given });
    }
  }
  class Marker {
    constructor(_: unknown, look: { title: string; glyphText: string }) {
      markers.push(look);
    }
  }
  class Geocoder {
    lookup(query: string, done: (error: unknown, found?: object) => void): void {
      if (query === 'unknown') done(null, { results: [] });
      else done(null, { results: [{ coordinate: { latitude: 46, longitude: -123 } }] });
    }
  }
  class FakeMap {
    addAnnotation(): void {}
    showItems(): void {}
  }
  const init = ({ authorizationCallback }: { authorizationCallback(done: (token: string) => void): void }): void =>
    authorizationCallback(() => {});
  const library = {
    init,
    Geocoder,
    Map: FakeMap,
    MarkerAnnotation: Marker,
    Coordinate: Plain,
    CoordinateSpan: Plain,
    CoordinateRegion: Plain,
    Padding: Plain,
  };
  Object.assign(window, { mapkit: library });
  answers['/api/maps/token'] = { ok: false, error: 'Apple Maps needs a key.' };
  document.body.insertAdjacentHTML('beforeend', '<div id="stops"></div>');
  await on._mkPlaceMany('stops', ['one', 'unknown', 'three']);
  expect(document.getElementById('stops')?.textContent).toBe('Apple Maps needs a key.');
  answers['/api/maps/token'] = { ok: true, token: 't', ttl: 1800 };
  await on._mkPlaceMany('stops', ['one', 'unknown', 'three']);
  await on._mkPlaceMany('stops', ['one', 'unknown']);
  expect(markers.map(({ glyphText }) => glyphText)).toEqual(['1', '3', '1']);
  expect(asked.filter(({ path }) => path === '/api/maps/token')).toHaveLength(2);
});
void mapper;
