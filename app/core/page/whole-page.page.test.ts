import { expect, test } from 'vitest';
import { announce, expose, on, wrap } from './handlers.ts';
import { comesInTwo, completePage, isWhole } from './whole-page.ts';

const late = { _tstGreet: (name: string): string => `Hello ${name}`, _tstCount: 1 };
declare module './handlers.ts' {
  interface Handlers {
    _tstGreet(name: string): string;
  }
}

test('a function of the second half is called from the start, also after the server was away, and is wrapped once', async () => {
  let isAway = true;
  announce(['_tstGreet'], completePage);
  comesInTwo(async () => {
    if (isAway) throw new Error('away');
    expose(late);
  });
  wrap('_tstGreet', 'test', (before) => (name) => `${before(name)}!`);
  await expect(on._tstGreet('Ada')).rejects.toThrow('away');
  expect(isWhole()).toBe(false);
  isAway = false;
  expect(await Promise.all([on._tstGreet('Ada'), on._tstGreet('Ben')])).toEqual(['Hello Ada!', 'Hello Ben!']);
  expect([on._tstGreet('Eve'), isWhole()]).toEqual(['Hello Eve!', true]);
  await completePage();
  expect(() => expose(late)).toThrow('already');
});
