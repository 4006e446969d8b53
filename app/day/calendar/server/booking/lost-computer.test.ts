import { expect, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { trackingFigures } from '#outreach/tracking/server/door.ts';
import { lostState, lostWork, markLost } from '#team/policy/shared/lost.ts';
import { recordSync } from '#team/sync/server/door.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { exchange, startTeam } from '../../../../../services/cloud/testing-team.ts';
import { publishBooking, saveBooking } from '../../shared/booking.ts';
import { bookingSweep } from './routes.ts';

const idOf = (app: TestApp): string => app.loadConfig().installId ?? '';

test('bookings, tasks and wishes for no more mail go on at the new computer, and nobody is written to twice', async () => {
  await using world = await startTeam(['ann@homes.example', 'ben@homes.example', 'ben@homes.example']);
  const [ann, old, fresh] = world.installs;
  await old.store.put('contact', { id: 'Cont-1', firstName: 'Ana', email: 'ana@marsvik.example' });
  await old.store.put('activity', { id: 'To-do', subject: 'Send the plan', status: 'open', contactId: 'Cont-1' });
  await old.store.put('activity', { id: 'Own', subject: 'Call the dentist', status: 'open', teamSyncOff: true });
  const html = '<html><body><a href="https://homes.example/plan">The plan</a></body></html>';
  expect(await old.api(sendEmail, { purpose: 'personal', to: 'ana@marsvik.example', subject: 'The plan', html })).toMatchObject({
    ok: true,
  });
  const [, unsubscribe = ''] = [
    ...String(world.smtp.deliveries.at(-1)?.source)
      .replaceAll('=\r\n', '')
      .matchAll(/href=(?:3D)?"([^"]+)"/g),
  ].map(([, url = '']) => url.replaceAll('=3D', '=').replaceAll('&amp;', '&'));

  const windows = Array.from({ length: 7 }, (_, dow) => ({ dow, start: '09:00', end: '12:00' }));
  await old.api(saveBooking, { booking: { windows, slotMin: 60, leadHours: 0 } });
  expect(await old.api(publishBooking, {})).toMatchObject({ ok: true });
  const pageAt = (app: TestApp): Zone => app.store.getAll('prospect_room').find(({ entityType }) => entityType === 'booking')!;
  const openAt = (app: TestApp): string[] => pageAt(app).content?.booking?.slots?.map(({ s }) => s) ?? [];
  const [slot = '', later = ''] = openAt(old).slice(4);
  const book = (name: string, at: string): Promise<unknown> => {
    const fields = { slot: at, name, email: `${name.toLowerCase()}@oak.example`, tz: '' };
    return world.post(cloudPaths.transportProxyUrl, {
      op: 'roomDelta',
      room: pageAt(old).roomToken,
      kind: 'form',
      formTitle: 'booking',
      name,
      fields,
    });
  };
  await book('Elin', slot);
  await old.use(bookingSweep).run();
  const [meeting] = await old.store.find('activity', { source: 'booking' });
  const mailed = (): string[] => world.smtp.deliveries.flatMap(({ to }) => to);
  const before = mailed();
  expect(before.filter((to) => to === 'elin@oak.example')).toHaveLength(1);

  await exchange(old, ann);
  await old.api(lostWork, {});
  await ann.api(markLost, { installId: idOf(old), handTo: idOf(fresh) });
  await expect.poll(() => ann.api(lostState, {})).toMatchObject({ lastRestore: { done: [{ lost: idOf(old) }] } });
  await book('Tom', later);
  expect((await fetch(unsubscribe)).status).toBe(200);
  await fresh.use(recordSync).pullCycle();
  await fresh.api(lostWork, {});
  expect(await fresh.api(lostWork, {})).toMatchObject({ handOver: { ok: true, waiting: 0 } });

  expect(fresh.store.get('activity', 'To-do')).toMatchObject({ subject: 'Send the plan', status: 'open', contactId: 'Cont-1' });
  expect(fresh.store.get('activity', 'Own')).toBeNull();
  expect(fresh.store.get('activity', meeting!.id)).toMatchObject({ meetingStart: slot });

  await fresh.use(bookingSweep).run();
  expect(fresh.use(bookingSweep).state()).toMatchObject({ ok: true, booked: 1, lost: 0 });
  expect(mailed().slice(before.length)).toEqual(['tom@oak.example', 'ben@homes.example']);
  expect([openAt(fresh).length > 0, openAt(fresh).includes(slot), openAt(fresh).includes(later)]).toEqual([true, false, false]);

  expect(fresh.store.get('contact', 'Cont-1')?.status).toBeUndefined();
  await fresh.use(trackingFigures).sync();
  expect(fresh.store.get('contact', 'Cont-1')).toMatchObject({ status: 'opt-out' });
});

test('who booked by the link of somebody who left meets the colleague who carries on, also where that one has a booking page', async () => {
  await using world = await startTeam(['ann@homes.example', 'tara@homes.example', 'ben@homes.example']);
  const [ann, tara, ben] = world.installs;
  const windows = Array.from({ length: 7 }, (_, dow) => ({ dow, start: '09:00', end: '12:00' }));
  for (const app of [tara, ben]) {
    await app.api(saveBooking, { booking: { windows, slotMin: 60, leadHours: 0, title: `Talk to ${app.loadConfig().userName}` } });
    expect(await app.api(publishBooking, {})).toMatchObject({ ok: true });
  }
  const pagesAt = (app: TestApp): Zone[] => app.store.getAll('prospect_room').filter(({ entityType }) => entityType === 'booking');
  const [{ roomToken: link = '', content } = {} as Zone] = pagesAt(tara);
  const slot = content?.booking?.slots?.[4]?.s ?? '';
  await tara.api(lostWork, {});
  await ann.api(markLost, { installId: idOf(tara), handTo: idOf(ben) });
  await expect.poll(() => ann.api(lostState, {})).toMatchObject({ lastRestore: { done: [{ lost: idOf(tara) }] } });
  const fields = { slot, name: 'Elin', email: 'elin@oak.example', tz: '' };
  await world.post(cloudPaths.transportProxyUrl, { op: 'roomDelta', room: link, kind: 'form', formTitle: 'booking', name: 'Elin', fields });
  expect(await ben.api(lostWork, {})).toMatchObject({ handOver: { ok: true, waiting: 0 } });
  await ben.use(bookingSweep).run();
  expect(await ben.store.find('activity', { source: 'booking' })).toMatchObject([{ meetingStart: slot }]);
  const shown = pagesAt(ben).map((page) => [page.roomToken === link, page.content?.title, page.content?.booking?.host]);
  expect(shown.toSorted()).toEqual([
    [false, 'Talk to Ben', 'Ben'],
    [true, 'Talk to Ben', 'Ben'],
  ]);
});
