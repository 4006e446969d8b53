import { expect, test } from 'vitest';
import { eventsBase } from '#core/shared/addresses.ts';
import { _seqCloud } from '#outreach/tracking/server/door.ts';
import { features } from '#features.server.ts';
import { startWorld } from '../testing.ts';
import { sendQueued } from './queue.ts';

const mail = { purpose: 'personal' as const, to: 'mia@oak.example', subject: 'Your zone', html: '<p>It is ready.</p>', sendAt: 1000 };

test('a queued mail leaves once, at its time, and can be taken back until then', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { cloud, smtp }] = [world.installs, world];
  const config = app.loadConfig();
  const { call, hand } = app.use(_seqCloud);
  const queue = (id: string, sendAt = mail.sendAt): ReturnType<typeof hand> => hand(config, '/seqQueue', { ...mail, id, sendAt });

  const later = Date.now() + 3_600_000;
  expect([await queue('now'), await queue('later', later), await queue('gone'), await queue('bad id')]).toMatchObject([
    { ok: true },
    { ok: true },
    { ok: true },
    { ok: false },
  ]);
  expect(await call(config, '/seqCancel', { ids: ['gone', 'never'], final: true })).toMatchObject({
    items: [{ status: 'cancelled' }, { status: 'cancelled' }],
  });
  // A request that was held up comes after its withdrawal.
  expect(await queue('never')).toMatchObject({ ok: false, error: 'This email was withdrawn.' });

  await Promise.all([sendQueued(cloud), sendQueued(cloud)]);
  expect(smtp.deliveries).toHaveLength(1);
  expect(await queue('now')).toMatchObject({ error: 'already sent', sentAt: expect.any(Number) as number });
  expect(await call(config, '/seqFate', { ids: ['now', 'later', 'other'] })).toMatchObject({
    items: [{ status: 'sent', messageId: expect.any(String) as string }, { status: 'waiting' }, { status: 'unknown' }],
  });

  await sendQueued({ ...cloud, now: () => later });
  expect(smtp.deliveries).toHaveLength(2);
  expect(await call({ ...config, appToken: 'wrong' }, '/seqFate', { ids: [] })).toMatchObject({ ok: false });
  expect(await call({ ...config, eventRoomsUrl: 'http://127.0.0.1:9' }, '/seqFate', { ids: [] })).toMatchObject({ lost: true });
  expect(eventsBase({ eventRoomsUrl: 'https://events.example/seqSend/' })).toBe('https://events.example');
});
