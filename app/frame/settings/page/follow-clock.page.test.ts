import { expect, test } from 'vitest';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { serve } from '#core/page/testing.ts';
import { clockOffsets } from '#core/shared/clock.ts';
import { followClock } from './follow-clock.ts';

test('a server that keeps the time of another zone is started anew, once, and not while something is typed', async () => {
  const ofServer = { version: '1', packaged: true, clock: clockOffsets() };
  const served = serve({ '/api/version': ofServer, '/api/restart': { ok: false, error: 'Started by hand.' } });
  const restarts = async (): Promise<number> => {
    await followClock();
    return served.asked.filter(({ path }) => path === '/api/restart').length;
  };
  expect(await restarts()).toBe(0);
  ofServer.clock = '-540 -540';
  const isLeft = asksBeforeLeaving(() => true);
  expect(await restarts()).toBe(0);
  isLeft();
  expect([await restarts(), await restarts()]).toEqual([1, 1]);
});
