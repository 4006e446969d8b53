import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { packPromptList } from '#ai/mcp/shared/library.ts';
import { features } from '#features.server.ts';
import { saveType, typeList, type Types } from '#book/records/shared/type-routes.ts';
import { exportPack, installPackFile, type Pack } from '../shared/pack.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}
const typesOf = async (app: TestApp): Promise<Types> => ((await app.api(typeList, {})) as { types: Types }).types;

test('types go to another install as a file that adds only what is missing there', async () => {
  const [from, to] = [await startApp(), await startApp()];
  const owners = { label: 'Owners', targetType: 'contact' };
  await from.api(saveType, {
    type: 'boat',
    label: 'Boats',
    fields: ['name', 'Berths'],
    fieldTypes: { Berths: 'number' },
    relatedCards: [owners],
  });
  const { pack, dropped } = (await from.api(exportPack, { id: 'my_pack', label: 'Harbour', types: 'boat,quay' })) as {
    pack: Pack;
    dropped: object[];
  };
  expect(dropped).toEqual([{ type: 'quay', why: expect.any(String) }]);
  expect(pack.types?.[0]?.relatedCards).toEqual([owners]);

  await to.api(saveType, { type: 'boat', label: 'Vessels', fields: ['name', 'berths', 'flag'] });
  expect(await to.api(installPackFile, { pack })).toMatchObject({ pack: 'my_pack', label: 'Harbour', created: [], extended: ['boat'] });
  expect(await to.api(installPackFile, { pack })).toMatchObject({ created: [], extended: [] });
  expect((await typesOf(to))['boat']).toMatchObject({
    label: 'Vessels',
    fields: ['name', 'berths', 'flag'],
    fieldTypes: { Berths: 'number' },
    relatedCards: [{ id: expect.stringMatching(/^rc-/), ...owners }],
  });
});

test('a type that comes alone has no cards for the types that stayed behind', async () => {
  const app = await startApp();
  const relatedCards = ['berth', 'contact'].map((targetType) => ({ label: targetType, targetType }));
  const pack = { id: 'harbour', types: [{ type: 'boat', label: 'Boats', relatedCards }] };
  expect(await app.api(installPackFile, { pack })).toMatchObject({ created: ['boat'], dropped: [{ type: 'boat' }] });
  expect((await typesOf(app))['boat']?.relatedCards).toMatchObject([{ targetType: 'contact' }]);
  pack.types.push({ type: 'berth', label: 'Berths', relatedCards: [] });
  expect(await app.api(installPackFile, { pack })).toMatchObject({ created: ['berth'], extended: ['boat'], dropped: [] });
});

test('nothing in a pack file is trusted', async () => {
  const app = await startApp();
  const fieldTypes = JSON.parse('{"__proto__":"x","depth":"number"}') as object;
  const quay = { type: 'quay', label: 7, fields: 'none', fieldTypes, cardLayout: { accent: 'red', hero: [1, 'a'] } };
  const types = [{ type: 'Quay; drop' }, { type: 'company', fields: ['x'] }, quay];
  const answered = await app.api(installPackFile, { pack: { id: 'harbour', types } });
  expect(answered).toMatchObject({ created: ['quay'], dropped: [{ type: 'Quay; drop' }, { type: 'company' }] });
  const installed = {
    label: '7',
    fields: ['name'],
    fieldTypes: { depth: 'number' },
    cardLayout: { accent: '', hero: ['a'] },
    vertical: 'harbour',
  };
  expect((await typesOf(app))['quay']).toMatchObject(installed);
  for (const pack of [null, 'text', { id: '../x', types: [] }, { id: 'x' }])
    expect(await app.api(installPackFile, { pack })).toMatchObject({ ok: false });
});

test('the line of work that was chosen brings its prompts for an outside assistant', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const promptsFor = async (setupPackChosen: string): Promise<string[]> => {
    await app.saveConfig({ setupPackChosen });
    const answer = await app.api(packPromptList, {});
    return answer.ok ? answer.prompts.map(({ pack, name }) => `${pack}: ${name}`) : [];
  };
  expect(await promptsFor('real_estate')).toEqual(['real_estate: prepare_showings', 'real_estate: match_buyers']);
  expect(await promptsFor('content_creators')).toEqual(['content_creators: brand_deals_due']);
});
