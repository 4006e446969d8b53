import { afterAll, beforeAll, expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { ai, type Ai } from '#ai/models/server/door.ts';
import type { AiCall } from '#ai/models/shared/call.ts';
import { areaOverview } from '#mail/composer/shared/inserts.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { features } from '#features.server.ts';
import { startPlaces, type Places } from '../../../../services/stand-ins/places.ts';
import { _areaPick } from '#packs/homes/shared/area-pick.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { homeAreas } from '#packs/homes/server/door.ts';
import * as routes from '../shared/area-page.ts';
import { _areaGather } from './facts.ts';
import { _areaPhotoFromInfo } from './photos.ts';

let app: TestApp;
let places: Places;
let asked: AiCall | undefined;
const model = provide(
  ai,
  () =>
    ({
      _aiReady: () => true,
      _aiGen: async (call: AiCall) => {
        asked = call;
        return { ok: true, text: '```json\n{"sections":{"overview":"**A port city.**","outdoors":["Two parks."],"unknown":"x"}}\n```' };
      },
    }) as unknown as Ai,
);
beforeAll(async () => {
  [app, places] = await Promise.all([startTestApp([...features, { services: [model] }], { mayReach: () => true }), startPlaces()]);
  await app.saveConfig(places.config);
  await app.api(installPack, { id: 'real_estate' });
  await app.store.put('area', { id: 'up', name: 'Uppertown', city: 'Astoria', state: 'OR', zips: '97103' });
});
afterAll(() => Promise.all([app.close(), places.close()]));

test('a home lies in the area that names its zip, town or county most closely', () => {
  const area = (id: string, fields: object): { id: string } => ({ id, ...fields });
  const all = [
    area('county', { areaKind: 'County', county: 'Clatsop' }),
    area('hood', { areaKind: 'Neighborhood', city: 'Astoria', name: 'Astoria' }),
    area('town', { city: 'Astoria', state: 'OR' }),
    area('springfield', { name: 'Springfield', state: 'OR' }),
    area('helens', { city: 'St. Helens', state: 'OR' }),
    area('louis', { areaKind: 'County', name: 'Saint Louis County' }),
    area('jose', { name: 'San José', state: 'CA' }),
    area('zip', { zips: '97138, 97146' }),
    area('named', { name: '97110' }),
    area('zip-hood', { areaKind: 'neighborhood', zips: '97146' }),
  ];
  const homes: [object, string | undefined, string[]?][] = [
    [{ city: 'astoria', state: 'or' }, 'town'],
    [{ city: 'Astoria', state: 'WA' }, undefined],
    [{ city: 'Springfield', state: 'Oregon' }, 'springfield'],
    [{ city: 'Springfield', state: 'IL' }, undefined],
    [{ county: 'Clatsop County' }, 'county'],
    [{ city: 'SAINT HELENS', state: 'OR' }, 'helens'],
    [{ county: 'St. Louis' }, 'louis'],
    [{ city: 'San Jose', state: 'CA' }, 'jose'],
    [{ zip: '97138-2210', city: 'Astoria' }, 'zip'],
    [{ zip: '97146' }, 'zip-hood'],
    [{ zip: '97110', city: 'Astoria', state: 'OR' }, 'named'],
    [{ county: 'clatsop' }, 'county'],
    [{ zip: '97146' }, 'county', ['county']],
  ];
  for (const [home, id, linked] of homes) expect([home, _areaPick(home, all, new Set(linked))?.id]).toEqual([home, id]);
});

test('what public services say of an area is gathered once; one that is busy is named, and asked again', async () => {
  const area = (): NonNullable<ReturnType<typeof app.store.get<'area'>>> => app.store.get('area', 'up')!;
  places.map = '<html>Too many requests</html>';
  const without = await _areaGather(app, area());
  expect(without).toMatchObject({ errors: [expect.stringMatching(/^map: every Overpass mirror was busy \(429\)/)] });
  expect(without).not.toHaveProperty('places');

  places.map = {
    elements: [
      { lat: 46.2, lon: -123.83, tags: { name: 'Shively Park', leisure: 'park' } },
      { lat: 46.2, lon: -123.83, tags: { name: 'SHIVELY PARK', leisure: 'park' } },
      { center: { lat: 46.19, lon: -123.83 }, tags: { highway: 'trunk', ref: 'US 30;US 101' } },
    ],
  };
  await app.store.patch('area', 'up', { areaFacts: without });
  const facts = await _areaGather(app, area());
  expect(facts).toMatchObject({
    errors: [],
    loc: { town: 'Astoria', county: 'Clatsop', via: 'postalcode' },
    wiki: { title: 'Astoria, Oregon' },
    near: [
      { title: 'Astoria Column', mi: 1 },
      { title: 'Flavel House', mi: 5 },
    ],
    places: { parks: [{ name: 'Shively Park', mi: 0.7 }], highways: [{ name: 'US 30', mi: 0 }], beaches: [] },
    climate: { jul: { hi: 81, lo: 54 }, jan: { hi: 45, lo: 32 }, rainyDays: 2, hotDays: 1, freezingDays: 1, rainIn: 0.5, days: 4 },
    metros: [{ title: 'Portland, OR' }],
  });
  const count = places.received.length;
  expect(await _areaGather(app, { ...area(), areaFacts: facts })).toBe(facts);
  expect(places.received).toHaveLength(count);
  expect((await _areaGather(app, { ...area(), areaFacts: facts, zips: '97103 97102' })).key).not.toBe(facts.key);
  expect(await _areaGather(app, { id: 'x' })).toMatchObject({ errors: ['could not place the area on the map'] });
});

test('a draft is written from the facts and saves nothing of the page', async () => {
  const answer = await app.api(routes.draftArea, { id: 'up', fields: { goodToKnow: 'Fog in June' } });
  expect(answer).toMatchObject({ ok: true, draft: { overview: 'A port city.', outdoors: 'Two parks.' }, facts: expect.any(Number) });
  expect(asked?.prompt).toMatch(/Fog in June/);
  expect(app.store.get('area', 'up')).not.toHaveProperty('overview');
  const overview = await app.api(areaOverview, { id: 'up' });
  expect(overview).toEqual({ ok: true, html: '' });
  const preview = await app.api(routes.previewArea, { id: 'up', theme: 'app', fields: { overview: 'A <port>' } });
  expect(preview).toMatchObject({ html: expect.stringContaining('A &lt;port&gt;') });
});

test('a picture that shows no place is not offered', () => {
  const info = { url: 'https://pictures.example/a.jpg', mime: 'image/jpeg' };
  const isOffered = (name: string): boolean => _areaPhotoFromInfo(app, `File:${name}`, info, 'article') !== undefined;
  expect(['Seal Beach pier.jpg', 'Flag Pond.jpg', 'Seal_of_Seal_Beach.png', 'City flag.png'].map(isOffered)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('free pictures of the place are offered, and those that are picked are filed with their credit', async () => {
  const found = await app.api(routes.findAreaPhotos, { id: 'up' });
  expect(found.ok && found.photos.map(({ key }) => key)).toEqual(['File:Pier.jpg', 'File:Column.jpg']);
  expect(found).toMatchObject({
    photos: [{ credit: 'Vi Oak', license: 'CC BY-SA 4.0', have: false, thumb: expect.stringContaining('/400px-') }, {}],
  });
  const own = { entityType: 'area', entityId: 'up', filename: 'my-street.png', mimeType: 'image/png' };
  const mine = await app.use(documentFiling).file(own, Buffer.from('a picture of my own'));
  const added = await app.api(routes.addAreaPhotos, { id: 'up', picks: ['File:Pier.jpg', 'File:Unknown.jpg'] });
  expect(added).toMatchObject({ added: [{ filename: expect.stringMatching(/^Pier.*\.jpg$/), credit: 'Vi Oak' }] });
  // The cover stays the one that was there.
  const [cover, photo] = app.store.get('area', 'up')!.photoOrder ?? [];
  expect(cover).toBe(mine.id);
  expect(app.store.get('document', photo!)).toMatchObject({
    entityId: 'up',
    photoFrom: 'wikimedia',
    sourceUrl: expect.stringContaining('/about/'),
  });
  expect(await app.api(routes.areaPhotos, { id: 'up' })).toMatchObject({ photos: [{ have: true }, { have: false }] });
  // Picked in another window too, it is on file once.
  expect(await app.api(routes.addAreaPhotos, { id: 'up', picks: ['File:Pier.jpg'] })).toEqual({ ok: true, added: [] });

  places.picture = Buffer.alloc(7999);
  expect(await app.api(routes.addAreaPhotos, { id: 'up', picks: ['File:Column.jpg'] })).toEqual({ ok: true, added: [] });
  // Bytes that are no picture give no cover, and nothing fails.
  expect(await app.use(homeAreas)._areaCoverOpts(app.store.get('area', 'up')!)).toEqual({ photo: '', credit: '' });
});

test('where nobody can be asked for pictures, that is said, and not that there are none', async () => {
  const [nobody, { wikimediaUrl, wikipediaUrl }] = ['http://127.0.0.1:9', app.loadConfig()];
  await app.store.put('area', { id: 'far', name: 'Farport', state: 'OR' });
  await app.saveConfig({ wikimediaUrl: nobody, wikipediaUrl: nobody });
  const answer = await app.api(routes.findAreaPhotos, { id: 'far' });
  await app.saveConfig({ wikimediaUrl, wikipediaUrl });
  expect(answer).toMatchObject({ ok: false, error: expect.stringMatching(/^The site of the free pictures could not be reached/) });
});
