import { expect, test } from 'vitest';
import { makeJobs } from './jobs.ts';
import { makeNetworkWatch } from './network-back.ts';

test('a computer that comes to a network, or wakes up, is told from one that stays', () => {
  let addresses = '192.168.1.4';
  const isBack = makeNetworkWatch(() => addresses);
  const looks = [
    ['192.168.1.4', 3000],
    ['', 6000],
    ['192.168.1.4', 9000],
    ['192.168.1.4', 12_000],
    ['10.0.0.7', 15_000],
    ['10.0.0.7', 3_600_000],
  ] as const;
  const seen = looks.map(([now, at]) => {
    addresses = now;
    return isBack(at);
  });
  expect(seen).toEqual([false, false, true, false, true, true]);
});

test('what runs each minute anyway runs at once when it is hurried, and nothing else does', async () => {
  const jobs = makeJobs(() => {});
  const ran: string[] = [];
  jobs.every('often', 60_000, () => ran.push('often'));
  jobs.every('seldom', 300_000, () => ran.push('seldom'));
  jobs.hurry();
  await expect.poll(() => ran).toEqual(['often']);
  await jobs.stop();
});

test('what is at work already is hurried without a word', async () => {
  const logged: string[] = [];
  const jobs = makeJobs((line) => logged.push(line));
  const { promise, resolve } = Promise.withResolvers<void>();
  let runs = 0;
  jobs.every('often', 60_000, () => {
    runs += 1;
    return promise;
  });
  jobs.hurry();
  await expect.poll(() => runs).toBe(1);
  jobs.hurry();
  expect([runs, logged]).toEqual([1, []]);
  resolve();
  await jobs.stop();
});
