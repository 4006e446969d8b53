import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { closeRequest, pricingRequests, quoteZones } from '../shared/routes.ts';

test('a request is offered the deals that could price it, and one on a teammate’s zone waits for them alone', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Elin', email: 'elin@berg.example' });
  await app.store.put('opportunity', { id: 'Opp-a', name: 'Cold room', companyId: 'Comp-1' });
  await app.store.put('opportunity', { id: 'Opp-e', name: 'Loggers', contactId: 'Cont-1' });
  await app.store.put('opportunity', { id: 'Opp-n', name: 'Probes' });
  const activity = [{ kind: 'quote', at: new Date(app.now()).toISOString(), requested: true, name: 'Elin' }];
  const zones: Partial<Zone>[] = [
    { entityType: 'company', entityId: 'Comp-1' },
    { entityType: 'contact', entityId: 'Cont-1' },
    { entityType: 'opportunity', entityId: 'Opp-n' },
    { entityType: 'company', entityId: 'Comp-1', teamZone: true },
  ];
  for (const [at, zone] of zones.entries()) await app.store.put('prospect_room', { id: `z${at}`, roomToken: `t${at}`, activity, ...zone });
  const answer = await app.api(pricingRequests, {});
  expect(answer.ok && answer.list.map(({ roomId, opps }) => [roomId, ...opps.map(({ id }) => id)]).sort()).toEqual([
    ['z0', 'Opp-a'],
    ['z1', 'Opp-e'],
    ['z2', 'Opp-n'],
  ]);
  expect(await app.api(quoteZones, { oppId: 'Opp-a' })).toMatchObject({ zones: [{ id: 'z0' }] });
  // What a partner buys for itself is priced on the partner's zone.
  await app.store.put('opportunity', { id: 'Opp-p', name: 'Demo units', partnerId: 'Part-1' });
  await app.store.put('prospect_room', { id: 'zp', roomToken: 'tp', entityType: 'partner', entityId: 'Part-1' });
  expect(await app.api(quoteZones, { oppId: 'Opp-p' })).toMatchObject({ zones: [{ id: 'zp' }] });
});

test('whoever asked twice is answered once, and what they or others ask later still waits', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const at = (minutes: number): string => new Date(app.now() - minutes * 60_000).toISOString();
  const [first, others, second, third] = [at(40), at(30), at(20), at(10)];
  const asks = (time: string, name: string) => ({ kind: 'quote', at: time, requested: true, name });
  const activity = [asks(first, 'Elin'), asks(others, 'Ola'), asks(second, 'Elin'), asks(third, 'Elin')];
  await app.store.put('prospect_room', { id: 'z', roomToken: 't', entityType: 'company', entityId: 'Comp-1', activity });
  await app.api(closeRequest, { roomId: 'z', at: second });
  const answer = await app.api(pricingRequests, {});
  expect(answer.ok && answer.list.map((one) => one.at)).toEqual([third, others]);
});
