import { expect, test } from 'vitest';
import { _signInWhy } from './sign-in-why.ts';

test('a failed sign-in tells the network’s own reason', async () => {
  const timedOut = await new Promise((done) =>
    AbortSignal.timeout(1).addEventListener('abort', (event) => done((event.target as AbortSignal).reason)),
  );
  expect(_signInWhy(timedOut)).toBe('no response after 15s');
  expect(_signInWhy(new TypeError('fetch failed', { cause: { code: 'ENOTFOUND' } }))).toBe('ENOTFOUND');
  expect(_signInWhy(new TypeError('fetch failed', { cause: new AggregateError([{ code: 'ECONNREFUSED' }]) }))).toBe('ECONNREFUSED');
  expect([_signInWhy(new Error('odd')), _signInWhy(undefined)]).toEqual(['odd', 'unreachable']);
});
