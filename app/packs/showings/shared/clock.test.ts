import { expect, test } from 'vitest';
import { _lsAt } from './clock.ts';

test('a time as people write it becomes one of the day', () => {
  const written = ['11:00 AM', '3pm', '12 am', '12:30 PM', '7', '11:00 AM EST', '25:00', '9:75', 'noon', '', '2:30', '02:30'];
  expect(written.map(_lsAt)).toEqual(['11:00', '15:00', '00:00', '12:30', '07:00', '11:00', '', '', '', '', '14:30', '02:30']);
  const short = ['9.30', '930', '1030', '230', '14h30', '9.30am', '10-11:30', '10:00–12:00'];
  expect(short.map(_lsAt)).toEqual(['09:30', '09:30', '10:30', '14:30', '14:30', '09:30', '10:00', '10:00']);
});
