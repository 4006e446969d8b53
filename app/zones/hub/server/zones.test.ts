import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import type { Act } from '../shared/acts.ts';
import { roomInbox } from '../shared/room-inbox.ts';
import { zoneList } from '../shared/zone.ts';
import { zoneActivity } from './door.ts';

test('a zone tells what waits in it since its owner last looked; one that was taken down is not published', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const activity = [
    { kind: 'view', at: '2026-01-04' },
    { kind: 'question', at: '2026-01-01', text: 'Old' },
    { kind: 'question', at: '2026-01-03', text: 'How long?' },
    { kind: 'question', at: '2026-01-02', text: 'Answered' },
  ];
  await app.store.put('prospect_room', {
    id: 'z1',
    title: 'Sea',
    entityId: 'c1',
    roomToken: 't',
    ownerSeenAt: '2026-01-01',
    activity,
    content: { qa: [{ at: '2026-01-02' }] },
  });
  await app.store.put('prospect_room', { id: 'z2', entityId: 'c1', roomToken: 't', unpublishedAt: '2026-01-01' });
  await app.store.put('prospect_room', { id: 'z3', entityType: 'booking', roomToken: 't' });
  expect(await app.api(zoneList, {})).toMatchObject({
    ok: true,
    rooms: [
      { id: 'z1', title: 'Sea', entityId: 'c1', published: true, views: 1, newCount: 2, unanswered: 2 },
      { id: 'z2', entityId: 'c1', published: false, views: 0, newCount: 0, unanswered: 0 },
    ],
  });
  const inbox = await app.api(roomInbox, {});
  expect(inbox).toMatchObject({
    unanswered: 2,
    newCount: 2,
    items: [{ kind: 'view' }, { text: 'How long?', isNew: true, answered: false, roomName: 'Sea' }, { answered: true }, { isNew: false }],
  });
});

test('what a reader sent is followed up also where the app ended after storing it, and nobody is told twice', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-zone-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  const heard: string[] = [];
  const hears = (name: string, work: () => unknown = () => {}): ServerFeature => ({
    zones: {
      onActs({ added, news }) {
        for (const { kind } of added) heard.push(`${name}: ${kind}${news.length ? ', news' : ''}`);
        return work();
      },
    },
  });
  const take = (app: TestApp, items: Act[]): Promise<unknown> => app.use(zoneActivity)._roomMergeItems({}, { id: 'z' }, { items });

  const ending = Promise.withResolvers<void>();
  const first = await startTestApp([hears('one', () => (ending.resolve(), new Promise(() => {}))), hears('two'), ...features], { dataDir });
  await first.store.put('prospect_room', { id: 'z', entityType: 'company', entityId: 'Comp-1', roomToken: 't' });
  void take(first, [{ kind: 'question', at: '2026-03-02T09:00:00Z', text: 'How soon?' }]);
  await ending.promise;
  await first.close();

  const next = await startTestApp([hears('one'), hears('two'), ...features], { dataDir });
  for (let time = 0; time < 2; time += 1) await take(next, []);
  expect(heard).toEqual(['one: question, news', 'one: question', 'two: question, news']);
  await next.close();
});
