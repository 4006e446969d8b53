import { afterEach, expect, test, vi } from 'vitest';
import type { CheckinPage } from '../../shared/evening/hosted.ts';
import { keepPage, keptPage } from './kept-page.ts';

afterEach(() => vi.useRealTimers());

test('the guests of an evening stay on the host’s phone for a week', () => {
  const page = { title: 'Harbor dinner', people: [{ id: 'ann', name: 'Ann' }] } as unknown as CheckinPage;
  vi.useFakeTimers({ now: Date.UTC(2030, 2, 12) });
  keepPage('dinner', page);
  vi.setSystemTime(Date.UTC(2030, 2, 13));
  keepPage('breakfast', page);
  expect([keptPage('dinner'), keptPage('breakfast')]).toEqual([page, page]);
  vi.setSystemTime(Date.UTC(2030, 2, 19, 12));
  keepPage('lunch', page);
  expect([keptPage('dinner'), keptPage('breakfast')]).toEqual([undefined, page]);
});
