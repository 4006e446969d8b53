import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { beforeOthers, behindTheScenes, countFromHere, eachInSteps, inOrderOfArrival } from './pause.ts';

/** Holds the thread for a millisecond. */
function work(): void {
  for (const until = performance.now() + 1; performance.now() < until;);
}

test('many jobs at once leave requests their turn as one does', async () => {
  let done = 0;
  const jobs = Promise.all(Array.from({ length: 10 }, () => eachInSteps(Array(10), () => (work(), (done += 1)))));
  let most = 0;
  for (let before = 0; done < 100; before = done) {
    await turn();
    most = Math.max(most, done - before);
  }
  await jobs;
  expect(most).toBeLessThan(12);
});

test('what a bunch of requests did before their first step counts', async () => {
  countFromHere();
  for (let request = 0; request < 10; request += 1) work();
  let done = 0;
  const steps = eachInSteps(Array(5), () => (work(), (done += 1)));
  expect(done).toBe(0);
  await steps;
  expect(done).toBe(5);
});

test('requests end in the order in which they came, but none waits for the end of a long one', async () => {
  const ended: string[] = [];
  const request = (name: string, rounds: number): Promise<unknown> =>
    inOrderOfArrival(() => eachInSteps(Array(rounds), work)).then(() => ended.push(name));
  await Promise.all([request('long', 400), request('first', 7), request('second', 1)]);
  expect(ended).toEqual(['first', 'second', 'long']);
});

test('a page that is opened now needn’t wait for all that the one before it asked for', async () => {
  let done = 0;
  const before = Array.from({ length: 5 }, () => inOrderOfArrival(() => eachInSteps(Array(300), () => (work(), (done += 1)))));
  while (done < 800) await turn();
  await inOrderOfArrival(() => eachInSteps(Array(150), work));
  expect(done).toBeLessThan(1100);
  await Promise.all(before);
});

test('an answer that is ready goes out first', async () => {
  let done = 0;
  const others = Array.from({ length: 5 }, () => inOrderOfArrival(() => eachInSteps(Array(100), () => (work(), (done += 1)))));
  while (done < 100) await turn();
  await beforeOthers(() => eachInSteps(Array(200), work));
  expect(done).toBeLessThan(200);
  await Promise.all(others);
});

test('a request is done before the work behind the scenes, which goes on meanwhile', async () => {
  let hidden = 0;
  const sweeps = behindTheScenes(() => [1, 2, 3].map(() => eachInSteps(Array(100), () => (work(), (hidden += 1)))));
  await eachInSteps(Array(100), work);
  expect(hidden).toBeGreaterThan(10);
  expect(hidden).toBeLessThan(100);
  await Promise.all(sweeps);
});
