import { expect, test } from 'vitest';
import { z } from 'zod';
import { answer } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { route } from '#core/shared/route.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { startAgentApp } from '../../../../tests/kit/agents.ts';
import { dayFrom } from '#ai/agents/shared/days.ts';
import { eventFollowup, overAt } from './event-followup.ts';

test.each([
  ['2027-01-09T19:00', '2027-01-09T23:00'],
  ['2027-01-09T19:00+0100', '2027-01-09T22:00Z'],
  ['2027-01-09', '2027-01-10T00:00'],
  ['soon', 'never'],
])('an event of %s is over at %s', (date, over) => expect(overAt(date)).toBe(Date.parse(over)));

test('the unmarked are no-shows where somebody was marked; else the attendance is asked for', async () => {
  const parts = [{ ok: false, key: 'noshow', text: 'No-show did not save: locked' }];
  const app = await startAgentApp({
    routes: [answer(route('POST', '/api/start/after-event/run'), z.unknown(), () => ({ ok: true, parts }))],
  });
  const events = {
    some: [-2, true, null],
    none: [-2, null],
    all: [-2, true, false],
    old: [-12, true, null],
    going: [-2, true, null],
    night: [-1, true, null],
  } as const;
  for (const [id, [days, ...marks]] of Object.entries(events)) {
    await app.store.put(tableName('marketing_event'), { id, name: id, date: dayFrom(Date.now(), days) });
    for (const [at, attended] of marks.entries())
      await app.store.put('lead', { id: `${id}${at}`, eventId: id, ...(attended !== null && { attended }) });
  }
  await app.store.patch(tableName('marketing_event'), 'some', { date: undefined, when: dayFrom(Date.now(), -2) });
  await app.store.patch(tableName('marketing_event'), 'going', { endDate: dayFrom(Date.now(), 1) });
  const abroad = { time: '11:00 PM', timezone: 'Pacific/Honolulu', durationHours: 24 };
  await app.store.patch(tableName('marketing_event'), 'night', abroad);
  // Who cancelled, or never got a seat, did not stay away.
  for (const status of ['unregistered', 'waitlist']) await app.store.put('lead', { id: status, eventId: 'some', status });
  const found = await app.runFor('event_followup');
  expect(found).toMatchObject([{ action: { noshow: ['some1'] } }, { title: 'Mark attendance for none', action: { type: 'create_task' } }]);
  expect(await app.use(proposals).resolve(found[0]!.id, 'approve')).toEqual({ ok: false, error: parts[0]?.text });
});

test('who cancelled, or was deleted, since the proposal was made is no no-show', async () => {
  const leads = new Map([['left', { id: 'left', status: 'unregistered' }]]);
  const db = { get: (_: string, id: string) => leads.get(id) ?? null };
  const done = eventFollowup.execute?.({ type: 'event_noshows', eventId: 'e', noshow: ['left', 'gone'] }, {} as never, { db } as never);
  expect(await done).toEqual({ ok: true, note: 'nobody to mark' });
});
