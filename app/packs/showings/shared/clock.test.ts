import { expect, test } from 'vitest';
import { _lsAt } from './clock.ts';

test('a time as people write it becomes one of the day', () => {
  const written = ['11:00 AM', '3pm', '12 am', '12:30 PM', '7', '11:00 AM EST', '25:00', '9:75', 'noon', '', '2:30', '02:30'];
  expect(written.map(_lsAt)).toEqual(['11:00', '15:00', '00:00', '12:30', '07:00', '11:00', '', '', '', '', '14:30', '02:30']);
});
