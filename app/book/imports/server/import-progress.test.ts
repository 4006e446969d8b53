import { afterEach, expect, test, vi } from 'vitest';
import { makeImportProgress } from './import-progress.ts';

afterEach(() => void vi.useRealTimers());

test('an import is running from its start to its end, or until it went silent', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 });
  const { importStart, importTick, importEnd, importProgress } = makeImportProgress();
  importTick(5);
  expect(importProgress()).toEqual({ running: false });
  importStart(Number.NaN);
  vi.setSystemTime(2000);
  importTick(7);
  expect(importProgress()).toEqual({ running: true, total: 0, done: 7, startedAt: 1000, at: 2000 });
  vi.setSystemTime(32_000);
  expect(importProgress()).toEqual({ running: false });
  importTick(8);
  expect(importProgress()).toMatchObject({ running: true });
  importEnd();
  expect(importProgress()).toEqual({ running: false });
});
