import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import { engagementJudge } from './door.ts';
import { backfill, scanBackfill } from './own-side.ts';

async function start() {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userEmail: 'elin@quorvel.example', extraInboxes: [{ email: 'elin.b@gmail.com' }] as never });
  await app.store.put(tableName('marketing_event'), { id: 'e1', name: 'Gala', teamRoles: { ann: 'host', bo: 'Support' } } as {
    id: string;
  });
  const people = { ann: { primaryEmail: 'ann@fir.example' }, bo: { email: 'bo@fir.example' }, cy: { email: 'cy@fir.example' } };
  for (const [id, more] of Object.entries(people)) await app.store.put('contact', { id, firstName: id, ...(more as object) });
  for (const id of ['ann', 'bo']) await app.store.link('e1', id);
  await app.store.put('sequence', { id: 'inv', name: 'Gala Invites', eventId: 'e1' });
  await app.store.put('email_send', { id: 's1', trackId: 't1', sequenceId: 'inv' });
  return app;
}

test('whoever is on the user’s side is told from a prospect, and how', async () => {
  const app = await start();
  const content = {
    viewers: { a: { email: 'pat@oak.example', kind: 'partner' }, b: { email: 'pat@oak.example' }, c: { email: 'cy@fir.example' } },
  };
  await app.store.put('prospect_room', { id: 'z1', entityId: 'sea', content } as never);
  const guard = app.use(engagementJudge).guard();
  const zone = { id: 'z', via: 'zone_invite', entityId: 'sea' };
  const cases: [Partial<EmailTrack>, string | undefined, object?][] = [
    [{ id: 't1', toKey: 'elin.b@gmail.com' }, 'your own address'],
    [{ id: 'x', toKey: 'idris@quorvel.example' }, 'a colleague at quorvel.example'],
    [{ id: 'x', toKey: 'other@gmail.com' }, undefined],
    [{ id: 't1', toKey: 'ann@fir.example', contactId: 'ann' }, 'a host on “Gala”', { personId: 'ann', role: 'host', eventId: 'e1' }],
    [{ id: 't1', toKey: 'ann@fir.example' }, 'a host on “Gala”', { personId: '' }],
    [{ id: 't1', toKey: 'bo@fir.example', contactId: 'bo' }, 'support on “Gala”'],
    [{ id: 'elsewhere', toKey: 'bo@fir.example', contactId: 'bo' }, undefined],
    [{ id: 't1', toKey: 'cy@fir.example', contactId: 'cy' }, undefined],
    [{ ...zone, toKey: 'pat@oak.example' }, 'a partner on the zone'],
    [{ ...zone, toKey: 'cy@fir.example' }, undefined],
  ];
  for (const [row, label, more] of cases) {
    const verdict = await guard(row as EmailTrack, null);
    expect([row.toKey, verdict?.label], JSON.stringify(row)).toEqual([row.toKey, label]);
    if (more) expect(verdict).toMatchObject(more);
  }
});

test('at the start, what the user’s own side set off is taken back, but nothing that was marked by hand', async () => {
  const app = await start();
  const hot = { hot: true, hotReason: 'Clicked a link' };
  await app.store.put('contact', { id: 'me', firstName: 'Elin', email: 'elin@quorvel.example', ...hot });
  await app.store.put('lead', { id: 'me2', name: 'Elin', email: 'Elin.B@gmail.com', hot: true, hotReason: 'Marked hot by you' } as never);
  for (const id of ['bo', 'cy']) {
    await app.store.patch('contact', id, hot);
    await app.store.put('email_track', {
      id: `t-${id}`,
      contactId: id,
      toKey: `${id}@fir.example`,
      clickCount: 1,
      firedRules: ['rule_clicked'],
    });
    await app.store.put('email_send', { id: `s-${id}`, trackId: `t-${id}`, sequenceId: 'inv' });
    await app.store.put('engagement_signal', { id: `sig-${id}`, kind: 'click', entityType: 'contact', entityId: id });
    await app.store.put('activity', { id: `task-${id}`, entityId: id, source: 'automation', status: 'open', activityType: 'task' });
  }
  expect(await backfill(app)).toEqual({ unhot: 2, tasks: 1 });
  expect(await backfill(app)).toEqual({ unhot: 0, tasks: 0 });
  expect(['me', 'bo', 'cy'].map((id) => app.store.get('contact', id)?.hot)).toEqual([false, false, true]);
  expect([app.store.get('lead', 'me2')?.hot, app.store.get('activity', 'task-cy')?.status]).toEqual([true, 'open']);
  const [note] = await app.store.find('note', { entityId: 'me' });
  expect(note?.text).toBe('Hot flag removed: this record is your own address.');
});

test('at the start, what mail scanners set off is taken back once a colleague’s click gave them away', async () => {
  const app = await start();
  const [sentAt, at, beside] = ['2026-05-04T08:00:00Z', '2026-05-04T09:00:00Z', '2026-05-04T09:00:01Z'];
  for (const [id, firstClickAt, opened] of [
    ['ann', at, false],
    ['bo', beside, false],
    ['cy', beside, true],
  ] as const) {
    await app.store.patch('contact', id, { hot: true, hotReason: 'Clicked a link' });
    await app.store.put('email_track', {
      id: `t-${id}`,
      contactId: id,
      toKey: `${id}@fir.example`,
      sentAt,
      firedRules: ['rule_clicked'],
      clickCount: 1,
      firstClickAt,
      lastClickAt: firstClickAt,
      lastUa: 'Gateway',
    });
    await app.store.put('engagement_signal', { id: `sig-${id}`, kind: 'click', contactId: id, entityType: 'contact', entityId: id });
    if (opened) await app.store.put('email_track', { id: 'read', contactId: id, sentAt, openCount: 1, lastOpenAt: at });
    await app.store.put('activity', { id: `task-${id}`, entityId: id, source: 'automation', status: 'open', activityType: 'task' });
  }
  // What another rule did for one of them is no scanner's doing.
  await app.store.put('automation', { id: 'new', name: 'New people', trigger: { type: 'record.created' } });
  await app.store.patch('contact', 'ann', { hotReason: 'New people' });
  const task = { entityId: 'ann', source: 'automation', status: 'open', activityType: 'task', ruleEvent: 'record.created' } as const;
  await app.store.put('activity', { id: 'call', ...task });
  expect(await scanBackfill(app)).toEqual({ unhot: 1, tasks: 2, signals: 3 });
  expect(['ann', 'bo', 'cy'].map((id) => app.store.get('contact', id)?.hot)).toEqual([true, false, true]);
  expect(app.store.get('activity', 'call')?.status).toBe('open');
  expect(app.lines.at(-1)).toBe(
    '[track] scanner clicks: 3 of 3 clicked sends were mail-security scans; 1 hot flag taken back, 2 follow-ups cancelled, 3 feed signals dismissed as scanner',
  );
  expect(await scanBackfill(app)).toEqual({ unhot: 0, tasks: 0, signals: 0 });
});
