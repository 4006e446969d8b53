import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { searchAll } from '#book/search/shared/search-all.ts';
import { features } from '#features.server.ts';

test('a coming meeting that only a calendar holds is found by its title, once and on its side', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const now = app.now();
  const inDays = (days: number): string => new Date(now + days * 86_400_000).toISOString();
  const put = (id: string, subject: string, days: number, more: object = {}): Promise<unknown> =>
    app.store.put('meeting', { id, subject, startsAt: inDays(days), source: 'outlook', via: 'feed', calendar: 'Work', ...more });
  await app.store.put('company', { id: 'club', companyName: 'Rowing club', space: 'life' });
  await put('late', 'Forecast with Müller', 9);
  await put('next', '[Weekly] Forecast', 2);
  await put('club', 'Forecast of the season', 3, { rec: { id: 'club', type: 'company', name: 'Rowing club' } });
  await app.store.put('meeting', { id: 'mailed', subject: 'Forecast', startsAt: inDays(5), emailId: 'm1' });
  await put('over', 'Forecast', -3);
  await put('booked', 'Forecast for Dana', 4);
  await app.store.put('activity', { id: 'a1', subject: 'Forecast for Dana', meetingStart: inDays(4) });
  const find = async (q: string, mode = 'work'): Promise<string[]> => {
    const { results } = (await app.api(searchAll, { q, mode })) as { results: { type: string; id: string }[] };
    return results.flatMap(({ type, id }) => (type === 'meeting' ? id : []));
  };
  expect(await find('foreca')).toEqual(['next', 'late']);
  expect(await find('forecast', 'life')).toContain('club');
  expect(await find('mueller forecast')).toEqual(['late']);
  expect([await find('cast'), await find('forecast -weekly'), await find('f')]).toEqual([[], ['late'], []]);
});
