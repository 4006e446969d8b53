import { expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import { hostile } from '#core/server/testing-requests.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';

/** What the records of all kinds hold. */
const fields = [
  'room',
  'node',
  'msg',
  'payload',
  'rootFields',
  'scorecard',
  'nodeId',
  'roomToken',
  'entityType',
  'entityId',
  'entityLabel',
  'news',
].concat('zoneId', 'nzKind', 'members', 'op', 'need', 'state', 'pics', 'title', 'fromName');
const anything = z.object(Object.fromEntries(fields.map((field) => [field, z.unknown()])));

test('whatever another install sends, it is taken or dropped without a fault, and changes nothing of the user’s', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  app.fetch = () => Promise.reject(new Error('nothing leaves the test'));
  await app.saveConfig({ userEmail: 'ann@quill.example', installId: 'inst_ann' });
  const own = { ownerEmail: 'ann@quill.example', ownerInstallId: 'inst_ann' };
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow' });
  await app.store.put('shared_room', {
    ...own,
    id: 'room-1',
    title: 'Harlow',
    rootType: 'company',
    rootOriginId: 'Comp-1',
    nodes: [{ id: 'Comp-1', share: 'shared', entityType: 'company', sharedBy: own.ownerEmail, payload: { companyName: 'Harlow' } }],
    collaborators: [{ email: 'ben@quill.example', status: 'accepted' }],
  });
  const tables = ['company', 'shared_room', 'contact', 'note', 'prospect_room'] as const;
  const all = (): string => JSON.stringify(tables.map((table) => app.store.getAll(tableName(table))));
  const before = all();
  const faults = new Set<string>();
  const kinds = app.gather('transportKinds').flatMap((brought) => Object.entries(brought));
  const send = async (fromEmail: string, turns: number): Promise<void> => {
    for (const [kind, { take }] of kinds)
      for (let at = 0; at < turns; at += 1) {
        const record = {
          ...hostile(anything, 'odd', at),
          id: `${fromEmail}-${kind}-${at}`,
          kind,
          fromEmail,
          toEmail: own.ownerEmail,
          roomId: 'room-1',
        };
        await Promise.resolve()
          .then(() => take(record, app))
          .catch((error: Error) => faults.add(`${kind}: ${error.stack?.slice(0, 300)} to ${JSON.stringify(record).slice(0, 300)}`));
      }
  };
  await send('mallory@oak.example', 60);
  expect([...faults]).toEqual([]);
  expect(all()).toBe(before);
  // Somebody who takes part may write to the room, but no more than that.
  await send('ben@quill.example', 60);
  expect([...faults]).toEqual([]);
  expect(app.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Harlow' });

  // The cards of a shared account show its fields as they are.
  const odd = { name: 'Renewal', stage: { a: 1 }, value: [{}], closeDate: 5, products: ['Crates', {}] };
  const node = { id: 'deal', share: 'shared', entityType: 'opportunity', payload: odd };
  const record = { id: 'r', kind: 'room_item', fromEmail: 'ben@quill.example', toEmail: own.ownerEmail, roomId: 'room-1', node };
  await kinds.find(([kind]) => kind === 'room_item')![1].take(record, app);
  const taken = app.store.get('shared_room', 'room-1')?.nodes?.find(({ id }) => id === 'deal');
  expect(taken?.payload).toEqual({ name: 'Renewal', closeDate: '5', products: ['Crates', ''] });
});
