import { expect, onTestFinished, test } from 'vitest';
import type { ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import { removeType, saveType, saveTypeFields, typeList, type Types } from '#book/records/shared/type-routes.ts';
import { installPack, packList, packWords, type Pack, type PackRow, type PackWords } from '../shared/pack.ts';
import { toggleWidget } from '../shared/widgets.ts';
import { packs } from './door.ts';
import { _evHomeSweep, _vertCapsSync } from './event-types.ts';
import { _packPromptsTopUp } from './prompts.ts';

const berth = {
  type: 'berth',
  label: 'Berths',
  labelSingular: 'Berth',
  fields: ['name', 'Depth', 'boat'],
  fieldTypes: { boat: 'ref:boat' },
};
const harbour: Pack = {
  id: 'harbour',
  label: 'Harbours',
  types: [
    {
      type: 'boat',
      label: 'Boats',
      labelSingular: 'Boat',
      fields: ['name', 'berth'],
      relatedCards: [{ label: 'Berths', targetType: 'berth' }],
    },
    {
      ...berth,
      relatedCards: [
        { label: 'Visits', targetType: 'visit' },
        { label: 'People', targetType: 'contact' },
      ],
    },
    {
      type: 'visit',
      label: 'Visits',
      labelSingular: 'Visit',
      capabilities: ['event', 'notes'],
      eventWords: { guest: 'Crew', host: 'Pilot' },
    },
  ],
  pageLayouts: { boat: [{ type: 'notes', enabled: true }] },
  addedPages: { contact: { id: 'pg_harbour', label: 'Harbour', cards: { related_records: [1, 1, 8, 6] } } },
  prompts: [
    { name: ' Tide brief ', prompt: 'When can {{company}} leave?' },
    { name: 'tide BRIEF', prompt: 'again' },
  ],
  sample: {
    boat: [{ name: 'Aurora', berth: 'North 4' }],
    berth: [
      { name: 'North 4', boat: 'Aurora' },
      { name: 'North 5', boat: 'nobody' },
    ],
    'no table': [{ name: 'x' }],
  },
  sampleLinks: [
    ['boat', 'berth'],
    ['berth', 'boat'],
  ],
  roles: ['Harbour master'],
  hides: ['opportunities'],
};

async function start(more: ServerFeature = {}): Promise<TestApp> {
  const app = await startTestApp([...features, { verticalPacks: [harbour], ...more }]);
  onTestFinished(() => app.close());
  return app;
}
const typesOf = async (app: TestApp): Promise<Types> => ((await app.api(typeList, {})) as { types: Types }).types;
async function rowOf(app: TestApp): Promise<PackRow> {
  return ((await app.api(packList, {})) as { packs: PackRow[] }).packs.find(({ id }) => id === 'harbour')!;
}

test('a pack brings its types, pages, prompts and example, and a second time nothing', async () => {
  const app = await start();
  expect(await rowOf(app)).toMatchObject({ installed: false, plan: { add: ['boat', 'berth', 'visit'] }, arranges: { pages: 1 } });
  const offered = async (): Promise<unknown> => {
    const words = await app.api(packWords, {});
    return words.ok && words.offers.find(({ id }) => id === 'harbour');
  };
  expect(await offered()).toEqual({ id: 'harbour', label: 'Harbours', also: 'Harbours Harbour master' });
  const installed = await app.api(installPack, { id: 'harbour', sample: true });
  expect(await offered()).toBeUndefined();
  expect(installed).toMatchObject({ created: ['boat', 'berth', 'visit'], bundledCreated: ['list'], seeded: 3 });
  expect(await app.api(installPack, { id: 'harbour', sample: true })).toMatchObject({
    created: [],
    extended: [],
    bundledCreated: [],
    seeded: 0,
  });
  expect(await rowOf(app)).toMatchObject({ installed: true, plan: { add: [], extend: [] } });

  const [boat] = app.store.getAll(tableName('boat'));
  const linked = app.store.getLinked(boat!.id).map((id) => app.store.get(tableName('berth'), id));
  expect(linked).toMatchObject([{ name: 'North 4', vertical: 'harbour' }]);
  expect(app.store.get('entity_def', 'layout-boat')).toMatchObject({ layout: [{ type: 'notes' }] });
  expect(app.loadConfig().aiPersona?.promptLibrary).toEqual([
    { name: 'Tide brief', prompt: 'When can {{company}} leave?', showOnContact: true, webSearch: false, origin: 'pack:harbour' },
  ]);
  expect(await app.api(packWords, {})).toMatchObject({ packs: ['harbour'], roles: ['Harbour master'], hides: ['opportunities'] });
});

test('every pack of the app installs with its example, and all that it names is there', async () => {
  const app = await start();
  for (const pack of app.use(packs).VERTICAL_PACKS.values()) {
    const { id, types = [], sample = {}, sampleLinks = [], clips = [] } = pack;
    const installed = await app.use(packs).install(pack, { sample: true });
    expect({ id, ...installed }).toMatchObject({ id, dropped: [] });
    const registry = await typesOf(app);
    for (const { type, cardLayout, fields = [] } of types) {
      if (cardLayout) expect([id, type, cardLayout.hero.filter((field) => !fields.includes(field))]).toEqual([id, type, []]);
    }
    for (const [type, rows] of Object.entries(sample)) {
      if (isBuiltIn(type)) continue;
      const known = new Set(['name', ...(registry[type]?.fields ?? [])]);
      for (const row of rows) expect([type, Object.keys(row).filter((field) => !known.has(field))]).toEqual([type, []]);
    }
    for (const { types: named, field } of clips) for (const type of named) expect(registry[type]?.fields).toContain(field);
    for (const [type] of sampleLinks) expect(Object.hasOwn(registry, type)).toBe(true);
  }
});

test('what the user has stays; cards whose type was not chosen come with that type', async () => {
  const app = await start();
  await app.api(saveType, { type: 'boat', label: 'Vessels', fields: ['name', 'BERTH', 'flag'] });
  const some = await app.api(installPack, { id: 'harbour', types: ['berth'] });
  expect(some).toMatchObject({ created: ['berth'], prunedLinks: [{ type: 'berth', label: 'Visits', targetType: 'visit' }] });
  expect((await typesOf(app))['berth']?.relatedCards).toMatchObject([{ targetType: 'contact' }]);
  expect(await app.api(installPack, { id: 'harbour', types: ['quay'] })).toMatchObject({
    ok: false,
    error: 'None of those types are in this pack.',
  });

  expect(await app.api(installPack, { id: 'harbour' })).toMatchObject({ created: ['visit'], extended: ['boat', 'berth'] });
  const types = await typesOf(app);
  expect(types['boat']).toMatchObject({ label: 'Vessels', fields: ['name', 'BERTH', 'flag'], relatedCards: [{ targetType: 'berth' }] });
  expect(types['berth']?.relatedCards?.map(({ targetType }) => targetType)).toEqual(['contact', 'visit']);
});

test('a field that the user took off, or calls something else, doesn’t come back with what is installed later', async () => {
  const app = await start();
  await app.api(installPack, { id: 'property_management', types: ['lease'] });
  const own = { fields: ['name', 'unit', 'Kaltmiete'], renamed: { rent: 'Kaltmiete' } };
  await app.api(saveType, { type: 'lease', label: 'Mietverträge', edit: true, ...own });
  expect(await app.api(installPack, { id: 'property_management' })).toMatchObject({ extended: [] });
  expect((await typesOf(app))['lease']).toMatchObject({ fields: own.fields });
  // What lists or names a deleted type does so again once that is back.
  await app.api(removeType, { type: 'unit' });
  expect(await app.api(installPack, { id: 'property_management' })).toMatchObject({
    created: ['unit'],
    extended: expect.arrayContaining(['property', 'lease']),
  });
});

test('whoever does without some of a pack’s types works in it all the same, with what the others need', async () => {
  const app = await start();
  await app.api(installPack, { id: 'property_management', types: ['property', 'lease'] });
  expect(await app.api(packWords, {})).toMatchObject({
    packs: ['property_management'],
    roles: expect.arrayContaining(['Leasing agent']),
    clips: [{ key: 'pm-lease' }],
    // Units were left out.
    places: [expect.not.objectContaining({ engage: expect.anything() })],
  });
  const { packs: rows } = (await app.api(packList, {})) as { packs: PackRow[] };
  expect(rows.filter(({ inUse }) => inUse).map(({ id, installed }) => [id, installed])).toEqual([['property_management', false]]);
});

test('a pack that the maker renewed stays in use, and offers what is new', async () => {
  const app = await start();
  await app.api(installPack, { id: 'harbour' });
  app.use(packs).setPackOverride('harbour', { ...harbour, types: [...harbour.types!, { type: 'crane', label: 'Cranes' }] });
  const row = await rowOf(app);
  expect([row.installed, row.plan.add, row.types.at(-1)?.label]).toEqual([true, ['crane'], 'Cranes']);
  expect(await app.api(packWords, {})).toMatchObject({ roles: expect.arrayContaining(['Harbour master']) });
  expect(await app.api(installPack, { id: 'harbour' })).toMatchObject({ created: ['crane'] });
});

test('a pack’s prompts and pages go with the last of its types, but for a prompt that was worded anew', async () => {
  const app = await start();
  const prompts = (): unknown[] => app.loadConfig().aiPersona?.promptLibrary ?? [];
  const pages = (): boolean => JSON.stringify(app.store.getAll('entity_def')).includes('pg_harbour');
  const remove = async (): Promise<void> => {
    for (const type of ['boat', 'berth', 'visit']) {
      expect([prompts().length, pages()]).toEqual([1, true]);
      await app.api(removeType, { type });
    }
  };
  await app.api(installPack, { id: 'harbour' });
  await remove();
  await expect.poll(() => [prompts(), pages()]).toEqual([[], false]);
  await app.api(installPack, { id: 'harbour' });
  await app.saveConfig({ aiPersona: { promptLibrary: [{ name: 'Tide brief', prompt: 'My own', origin: 'pack:harbour' }] } });
  await remove();
  await expect.poll(pages).toBe(false);
  expect(prompts()).toHaveLength(1);
});

test('the line of work of the first start leaves nothing behind once its types are gone, and is itself again when it comes back', async () => {
  const app = await start();
  const words = async (): Promise<unknown> => {
    const { packs: ids, roles, skills, hides } = (await app.api(packWords, {})) as PackWords;
    return [ids, roles.length, skills.length, hides.length];
  };
  await app.api(installPack, { id: 'harbour' });
  await app.saveConfig({ setupPackChosen: 'harbour' });
  const whole = await words();
  for (const type of ['boat', 'berth', 'visit']) await app.api(removeType, { type });
  await expect.poll(words).toEqual([[], 0, 0, 0]);
  // Nor is the question of the first start asked again.
  expect(app.loadConfig()).toMatchObject({ setupPackChosen: '', setupPackSkipped: true });
  await app.api(installPack, { id: 'harbour' });
  expect(await words()).toEqual(whole);
});

test('a pack’s prompt that the user took out doesn’t come back at the next start', async () => {
  const app = await start();
  const names = (): unknown[] => (app.loadConfig().aiPersona?.promptLibrary ?? []).map(({ name }) => name);
  await app.api(installPack, { id: 'harbour' });
  await app.saveConfig({ aiPersona: { promptLibrary: [] } });
  expect([await _packPromptsTopUp(app), names()]).toEqual([0, []]);
  // One that the pack has gained since still arrives.
  await app.saveConfig({ packPromptsGiven: [] });
  expect([await _packPromptsTopUp(app), names()]).toEqual([1, ['Tide brief']]);
  // An install from before they were noted has it already.
  await app.saveConfig({ packPromptsGiven: undefined });
  await _packPromptsTopUp(app);
  await app.saveConfig({ aiPersona: { promptLibrary: [] } });
  expect([await _packPromptsTopUp(app), names()]).toEqual([0, []]);
});

test('what the user took off a pack’s type is not put back at the next start', async () => {
  const app = await start();
  await app.api(installPack, { id: 'harbour' });
  const words = async (): Promise<unknown> => (await typesOf(app))['visit']?.capabilities;
  await app.api(saveType, { type: 'visit', label: 'Visits', capabilities: ['event'], edit: true });
  expect([await _vertCapsSync(app), await words()]).toEqual([0, ['event']]);
  // Nor by what is installed later.
  await app.api(saveTypeFields, { type: 'boat', relatedCards: [] });
  expect(await app.api(installPack, { id: 'harbour' })).toMatchObject({ extended: [] });
  // A card that went with the type that it lists comes back with that.
  await app.api(removeType, { type: 'visit' });
  expect(await app.api(installPack, { id: 'harbour' })).toMatchObject({ created: ['visit'], extended: ['berth'] });
});

test('a type that was left out has no example, and comes with the first record that something writes', async () => {
  const app = await start();
  await app.store.put(tableName('visit'), { id: 'Visit-1' });
  expect(await app.api(installPack, { id: 'harbour', types: ['boat'], sample: true })).toMatchObject({ created: ['boat'], seeded: 1 });
  expect(Object.keys(await typesOf(app))).not.toContain('berth');
  await app.store.put(tableName('berth'), { id: 'Berth-1', name: 'South 1' });
  await expect.poll(async () => (await typesOf(app))['berth']).toMatchObject({ label: 'Berths', vertical: 'harbour' });
  expect(Object.keys(await typesOf(app))).not.toContain('visit');
});

test('a type that its pack made an event later gains that, its words, and records that event readers find', async () => {
  const bakeEvent: ServerFeature['bakeEvent'] = (record) => ({ ...record, evBaked: true });
  const app = await start({ bakeEvent });
  await app
    .use(packs)
    .install({ ...harbour, types: [{ type: 'visit', label: 'Visits', labelSingular: 'Visit', eventWords: { host: 'Agent' } }] });
  await app.store.put(tableName('visit'), { id: 'Visit-1' });
  // The app looks by itself too, soon after its start.
  await _evHomeSweep(app);
  expect(await _evHomeSweep(app)).toBe(0);
  expect((await typesOf(app))['visit']).toMatchObject({ capabilities: ['event', 'notes'], eventWords: { host: 'Agent', guest: 'Crew' } });
  expect(app.store.get(tableName('visit'), 'Visit-1')).toMatchObject({ evBaked: true });
  await app.api(saveType, { type: 'berth', label: 'Berths', capabilities: [] });
  expect(await _vertCapsSync(app)).toBe(0);

  // One that becomes an event while the app runs doesn't wait for its next start.
  await app.store.put(tableName('berth'), { id: 'Berth-1' });
  await app.api(saveType, { type: 'berth', label: 'Berths', capabilities: ['event'], edit: true });
  await expect.poll(() => app.store.get(tableName('berth'), 'Berth-1')).toMatchObject({ evBaked: true });
});

test('a widget that is turned on has its card on every company’s page, until it is turned off', async () => {
  const app = await start();
  const isShown = (): boolean => JSON.stringify(app.store.getAll('entity_def')).includes('pg_lighthouse');
  for (const enabled of [true, false]) {
    await app.api(toggleWidget, { id: 'lighthouse', enabled });
    expect(isShown()).toBe(enabled);
  }
});
