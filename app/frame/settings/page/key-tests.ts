/** Tries a key that was typed before it is saved. */
import { ask, noServer } from '#core/page/ask.ts';
import { say, show, typed } from '#core/page/form-lines.ts';
import type { Refused } from '#core/shared/route.ts';
import { testApolloKey } from '#book/companies/shared/apollo-runs.ts';
import { testCensusKey } from '#insight/maps/shared/census.ts';

async function test<Answer extends { ok: true }>(
  line: string,
  asked: Promise<Answer | Refused>,
  works: (answer: Answer) => string,
): Promise<void> {
  show(line, true);
  say(line, 'Testing…');
  const answer = await asked;
  if (answer.ok) say(line, works(answer), 'ok');
  else say(line, answer.error === noServer ? 'Could not reach the server' : answer.error || 'Key failed', 'late');
}

export const _apolloTest = (_pressed?: Element): Promise<void> =>
  test('cfgApolloStatus', ask(testApolloKey, { key: typed('cfgApolloKey') }), () => '✓ Key works');
export const _acsTest = (_pressed?: Element): Promise<void> =>
  test('cfgCensusStatus', ask(testCensusKey, { key: typed('cfgCensusKey') }), ({ year }) => `✓ Key works — reading the ${year} release`);
