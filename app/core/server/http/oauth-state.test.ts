import { expect, test } from 'vitest';
import { makeOauthState } from './oauth-state.ts';

test('a sign-in state is good once, for ten minutes and for its own provider', () => {
  const clock = { now: 0 };
  const states = makeOauthState({ now: () => clock.now });
  const google = states.mint('google');
  expect([states.consume('salesforce', google), states.consume('google', google), states.consume('google', google)]).toEqual([
    false,
    true,
    false,
  ]);

  const late = states.mint('google');
  clock.now += 10 * 60_000 + 1;
  expect(states.consume('google', late)).toBe(false);

  const [first, ...rest] = Array.from({ length: 51 }, () => states.mint('gmail'));
  expect([states.size(), states.consume('gmail', first!), states.consume('gmail', rest[0]!)]).toEqual([50, false, true]);
  expect(states.withState('https://sign.example/in?a=1', 'gmail')).toMatch(/\?a=1&state=[\w-]{32}$/);
});
