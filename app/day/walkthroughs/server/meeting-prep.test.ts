import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { findWhoWith, keepPrep, type PrepToKeep } from '../shared/meeting-prep.ts';

const hour = 3_600_000;

test('a prep is kept as a note and a task on the record, and a note that was not written is no success', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await store.put('company', { id: 'c', companyName: 'Harlow Cellars' });
  await store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Harlow', company: 'Harlow Cellars', companyId: 'c' });
  expect(await app.api(findWhoWith, { q: 'harl' })).toMatchObject({
    hits: expect.arrayContaining([
      { type: 'company', id: 'c', name: 'Harlow Cellars', company: 'Harlow Cellars' },
      { type: 'contact', id: 'ann', name: 'Ann Harlow', company: 'Harlow Cellars' },
    ]),
  });

  const keep = async (sent: Partial<PrepToKeep>): Promise<unknown> => {
    const answer = await app.api(keepPrep, { type: 'contact', id: 'ann', title: 'Cold rooms', ...sent });
    return answer.ok ? answer.parts.map(({ ok }) => ok) : answer.error;
  };
  expect(await keep({ type: '' })).toBe('Pick who the meeting is with first.');
  expect(await keep({})).toEqual([null]);
  const due = async (when: string): Promise<string | undefined> => {
    await keep({ task: true, when });
    const task = store.getAll('activity').at(-1);
    if (task) await store.remove('activity', task.id);
    return task?.dueDate;
  };
  const today = localDay(new Date());
  expect(await due(new Date(Date.now() + 2 * hour).toISOString())).toBe(today);
  expect(await due('soon')).toBe(today);
  expect(await due(new Date(inDays(7)).toISOString())).toBe(localDay(new Date(inDays(6))));
  vi.stubEnv('TZ', 'America/Los_Angeles');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await due('2099-03-20')).toBe('2099-03-19');

  expect(await keep({ prep: 'Ask about the cellar.' })).toEqual([true]);
  expect(store.getAll('note')).toMatchObject([
    { text: 'Meeting prep — Cold rooms\n\nAsk about the cellar.', entityId: 'ann', companyId: 'c' },
  ]);
  const again = { prep: 'Ask about the cellar.', task: true, meetingId: 'm' };
  expect([await keep(again), await keep(again)]).toEqual([
    [null, true],
    [null, null],
  ]);
  expect([store.count('note'), store.getAll('activity').map(({ sourceMeetingId }) => sourceMeetingId)]).toEqual([1, ['m']]);
  store.put = () => Promise.reject(new Error('The disk is full'));
  expect(await keep({ prep: 'More', task: true, title: 'Freezers' })).toEqual([false, false]);
  await app.close();
});
