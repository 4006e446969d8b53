import { expect, test } from 'vitest';
import { retries, retryEveryMs } from '#core/server/retries.ts';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { leaving, takeOffPages } from './left-reader.ts';
import { publishTestZone } from './testing.ts';

test('who is at another account now, or no longer there, is a reader of the customer’s page no more', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const contacts = ['Elin', 'Tom', 'Kari'].map((name) => ({ id: name, name, email: `${name.toLowerCase()}@marsvik.example` }));
  for (const { id, name, email } of contacts) await app.store.put('contact', { id, firstName: name, email, companyId: 'Comp-1' });
  const { id, ask } = await publishTestZone(app, { contacts, password: 'herring' });
  const zone = () => app.store.get('prospect_room', id)!;
  const readers = (): unknown[] => Object.values(zone().content?.viewers ?? {}).map(({ name }) => name);
  const [, ofTom = ''] = Object.keys(zone().content?.viewers ?? {});
  expect(await ask('roomGet', { ref: ofTom, dev: 'phone' })).toMatchObject({ ok: true });
  const change = async (who: string, fields: object): Promise<void> => {
    await app.store.patch('contact', who, fields);
    await takeOffPages(app, who, 'Comp-1');
  };
  await change('Elin', { jobTitle: 'Chair' });
  expect(readers()).toHaveLength(3);
  await change('Tom', { companyId: 'Comp-2' });
  await change('Kari', { status: 'inactive' });
  expect([readers(), zone().contactIds, zone().content?.contacts?.length]).toEqual([['Elin'], ['Elin'], 1]);
  expect(await ask('roomGet', { ref: ofTom, dev: 'phone' })).toMatchObject({ ok: false, needPassword: true });
  const notes = await app.store.find('note', { entityId: 'Comp-1' });
  expect(notes.map(({ text }) => text).sort()).toEqual([expect.stringContaining('Kari'), expect.stringContaining('Tom')]);

  // Without a network it is done later.
  const [{ fetch }, now] = [app, app.now()];
  app.fetch = () => Promise.reject(new Error('No connection'));
  await app.store.patch('contact', 'Elin', { companyId: 'Comp-2' });
  expect(await app.use(retries).ensure(leaving, 'Elin', { contactId: 'Elin', accountId: 'Comp-1' })).toMatchObject({ ok: false });
  expect(readers()).toEqual(['Elin']);
  app.fetch = fetch;
  app.now = () => now + 2 * retryEveryMs;
  await app.use(retries).tryDue();
  expect(readers()).toEqual([]);
});
