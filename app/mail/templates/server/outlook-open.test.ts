import { expect, test } from 'vitest';
import { _outlookOpenScript } from './outlook-open.ts';

test('a subject can’t leave the string that it stands in', () => {
  const script = _outlookOpenScript('SENT', `Hi\\" \r\ndo shell script "x"${'y'.repeat(200)}`);
  expect(/contains "(.*)"\)/.exec(script)?.[1]).toBe('Hi  do shell script x'.padEnd(120, 'y'));
  expect(script.match(/run script/g)).toHaveLength(3);
});
