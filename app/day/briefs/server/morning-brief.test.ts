import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { morningBrief } from '../shared/morning-brief.ts';

test('the morning brief holds what the day asks for, each thing once', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const day = (away: number): string => localDay(new Date(Date.now() + away * 86_400_000));
  const deals = {
    soon: { stage: 'Proposal', closeDate: day(7), nextStepDate: day(-1) },
    passed: { stage: 'Proposal', closeDate: day(-2), amount: 1200 },
    won: { stage: 'Closed Won', closeDate: day(1) },
    waits: { stage: 'Qualified', closeDate: day(30), stageEnteredAt: new Date(Date.now() - 30.5 * 86_400_000).toISOString() },
    far: { stage: 'Qualified', closeDate: day(8), nextStepDate: day(0) },
  };
  for (const [id, deal] of Object.entries(deals)) await app.store.put('opportunity', { id, name: id, ...deal });
  for (const [id, lead] of Object.entries({
    good: { leadScore: 70 },
    better: { leadScore: 90 },
    poor: { leadScore: 69 },
    known: { leadScore: 99, contactId: 'p' },
  }))
    await app.store.put('lead', { id, name: id, ...lead });
  await app.store.put('activity', { id: 'visit', subject: 'Visit', meetingStart: new Date().toISOString(), companyId: 'c1' });
  await app.store.put('activity', { id: 'past', subject: 'Past', meetingStart: new Date(Date.now() - 2 * 86_400_000).toISOString() });
  await app.store.put('activity', { id: 'task', subject: 'Call', dueDate: day(0) });
  const answer = await app.api(morningBrief, {});
  const brief = answer.ok ? answer : undefined;
  const ids = (['today', 'meetings', 'closing', 'stalling', 'hot'] as const).map((part) => brief?.[part].map(({ id }) => id));
  expect(ids).toEqual([['task'], ['visit'], ['passed', 'soon'], ['waits'], ['better', 'good']]);
  expect(brief?.summary).toEqual({ today: 1, meetings: 1, closing: 2, stalling: 1, hot: 2 });
  expect(brief?.stalling[0]).toMatchObject({ why: 'nothing for 30 days (since the stage change)' });
});
