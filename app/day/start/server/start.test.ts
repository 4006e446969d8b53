import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { startAsk } from '../shared/ask.ts';
import { startDay } from '../shared/day.ts';
import { startHome } from '../shared/home.ts';
import { startNeeds } from '../shared/needs.ts';
import { startSignals } from '../shared/signals.ts';

test('the day, what waits and the state of the account tell of the same tasks and meetings', async () => {
  const app = await startTestApp(features);
  const at = (hours: number): Date => new Date(Date.now() + hours * 3_600_000);
  const [today, tomorrow] = [localDay(at(0)), localDay(at(24))];
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  const activities = {
    late: { subject: 'Send the quote', dueDate: localDay(at(-72)), companyId: 'c1' },
    now: { subject: 'Call about the roof', dueDate: today },
    next: { subject: 'Order', dueDate: tomorrow },
    visit: { subject: 'Visit', companyId: 'c1', meetingStart: `${today}T00:01:00`, meetingEnd: `${today}T00:02:00` },
    off: { subject: 'Called off', meetingStart: `${today}T00:01:00`, status: 'cancelled' },
    did: { subject: 'Done', dueDate: today, status: 'done', completedAt: at(0).toISOString() },
  };
  for (const [id, one] of Object.entries(activities)) await app.store.put('activity', { id, ...one });

  const home = await app.api(startHome, {});
  expect(home).toMatchObject({
    today: {
      metrics: [
        { go: 'meetings', value: '1' },
        { go: 'tasks', label: 'Tasks due today', value: '2', note: '1 overdue', warn: true },
      ],
      items: [
        { title: 'Visit', ackId: 'visit', sub: 'Marsvik Seafood', ref: { type: 'company', id: 'c1' } },
        { of: 'tasks' },
        { of: 'tasks' },
      ],
    },
  });
  expect(await app.api(startAsk, { q: 'what does tomorrow look like' })).toMatchObject({ view: 'day', date: tomorrow });
  expect(await app.api(startAsk, { q: 'what did we promise Marsvik?' })).toMatchObject({ ok: false });
  expect(await app.api(startDay, { date: tomorrow })).toMatchObject({ items: [{ title: 'Order', time: 'Any time' }] });
  expect(await app.api(startNeeds, {})).toMatchObject({
    rows: [{ kind: 'tasks', title: '2 tasks · 1 overdue, 1 due today', sub: 'Send the quote — Marsvik Seafood', urgent: true }],
  });
  expect(await app.api(startSignals, {})).toMatchObject({ need: ['2 tasks due (1 overdue)'], now: [], did: ['1 task done today'] });
  await app.close();
});
