import { expect, test } from 'vitest';
import { messageIn } from './linkedin-draft.ts';

test.each([
  [' “Hi Ann, shall we talk?”\n', 'Hi Ann, shall we talk?'],
  ['Hi Ann, I liked your talk on "cold rooms"', 'Hi Ann, I liked your talk on "cold rooms"'],
  ['"Hi Ann, "Ice" was a fine talk."', 'Hi Ann, "Ice" was a fine talk.'],
])('%s is the message %s', (said, message) => {
  expect(messageIn(said)).toBe(message);
});
