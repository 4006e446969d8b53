import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { previewZone } from '../../shared/zone.ts';
import { components } from '../door.ts';
import { previewMaterial } from './preview-material.ts';

test('previews keep what they read of a record, until it changes or another record is shown', async () => {
  const app = await startTestApp(features);
  const entityId = 'Comp-1';
  for (const id of [entityId, 'Comp-2']) await app.store.put('company', { id, companyName: 'Marsvik' });
  const add = (summary: string): Promise<{ id: string }> =>
    app.use(components).upsertComponent({ entityId, sourceKey: 'one', title: 'Losses', kind: 'summary', summary });
  const { id } = await add('Two pallets');
  const shown = async (): Promise<unknown> => {
    const answer = await app.api(previewZone, { entityId, blocks: [{ kind: 'component', componentIds: [id] }] });
    return answer.ok && answer.payload.blocks?.[0]?.items?.map((item) => 'summary' in item && item.summary);
  };
  expect(await shown()).toEqual(['Two pallets']);
  const read = () => app.use(previewMaterial).components('company', entityId);
  await read();
  expect(await read()).toBe(await read());
  await add('One pallet');
  expect(await shown()).toEqual(['One pallet']);
  expect(await app.use(previewMaterial).components('company', 'Comp-2')).toEqual([]);
  await app.close();
});
