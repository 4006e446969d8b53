import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import './decimal-comma.ts';

test('a comma typed into a number field stands before its decimals', async () => {
  const field = Object.assign(document.createElement('input'), { type: 'number', step: 'any' });
  document.body.append(field);
  field.focus();
  await userEvent.keyboard('2,5');
  expect(field.valueAsNumber).toBe(2.5);
  field.remove();
});
