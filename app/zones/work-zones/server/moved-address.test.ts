import { expect, test } from 'vitest';
import { teammates } from '#team/sync/server/door.ts';
import { enroll, verify } from '#team/sharing/shared/transport-routes.ts';
import { shareZone, unshareZone } from '#zones/desk/shared/routes.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { startTeam } from '../../../../services/cloud/testing-team.ts';
import { refreshWorkZones, shareWorkZone } from '../shared/routes.ts';

test('a colleague with a new address keeps their page with its accounts, their link, and what was shared with them', async () => {
  const [was, email] = ['ann@quill.example', 'ann@new.example'];
  await using world = await startTeam([was, 'ben@quill.example']);
  const [ann, ben] = world.installs;
  const { store } = ben;
  await store.put('company', { id: 'Comp-1', companyName: 'Isfjord', accountTeam: [{ name: 'Ann', email: was, isOwner: true }] });
  await ben.api(shareWorkZone, { person: { email: was, name: 'Ann' }, accountId: 'Comp-1' });
  const [{ id = '', roomId = '' } = {}] = store.getAll('work_zone');
  const viewers = (): [ref: string, email: string | undefined][] =>
    Object.entries(store.get('prospect_room', roomId)?.content?.viewers ?? {}).map(([ref, one]) => [ref, one.email]);
  const before = viewers();
  expect(await ben.api(shareZone, { id: roomId, toEmail: was })).toMatchObject({ ok: true });

  // A section for her alone, on a page and in what the builder opens again.
  const blocks = [{ id: 'b', kind: 'section', audIds: [`team:${was}`] }];
  const viewers2 = { a: { id: `team:${was}`, name: 'Ann', email: was, kind: 'team' } };
  const { zone } = await ben
    .use(publishing)
    .publish({ payload: { title: 'Isfjord', blocks, viewers: viewers2 }, fields: { rawBlocks: blocks } });

  await ann.api(enroll, { email });
  const [, code = ''] = /code is (\d{6})/.exec(String(world.smtp.deliveries.at(-1)?.source)) ?? [];
  expect(await ann.api(verify, { email, code })).toEqual({ ok: true });
  await ben.use(teammates).members(true);

  await expect.poll(() => store.getAll('work_zone')).toMatchObject([{ id, email }]);
  expect(store.getAll('zone_share')).toMatchObject([{ toEmail: email, zoneId: roomId }]);
  expect(store.get('company', 'Comp-1')?.accountTeam).toMatchObject([{ name: 'Ann', email, isOwner: true }]);
  expect(await ben.api(refreshWorkZones, { why: 'sweep' })).toMatchObject({ zones: [{ email, accounts: 1 }] });
  expect(viewers()).toEqual(before.map(([ref, address]) => [ref, address === was ? email : address]));

  const { content, rawBlocks } = store.get('prospect_room', zone.id)!;
  const audience = [`team:${email}`];
  expect([content?.blocks?.[0]?.audIds, [content?.viewers?.['a']?.id], rawBlocks?.[0]?.audIds]).toEqual([audience, audience, audience]);

  const grants = (): unknown[] => world.cloud.db.prepare('SELECT email FROM room_grants').pluck().all();
  expect(grants()).toEqual([email]);
  expect(await ben.api(unshareZone, { shareId: `${roomId}:${email}`, id: roomId, toEmail: email })).toMatchObject({ revoked: true });
  expect(grants()).toEqual([]);
});
