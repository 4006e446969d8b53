import { expect, test } from 'vitest';
import { returnWindow } from './return-window.ts';

const now = new Date(2026, 2, 31, 12);

test.each([
  [{ at: new Date('2026-03-01T10:00').toISOString() }, '2026-03-31', 0],
  [{ at: '2026-02-28' }, undefined, undefined],
  [{ at: '2026-03-20', domain: 'Apple.com' }, '2026-04-03', 3],
  [{ at: '2026-03-20', domain: 'ikea.com' }, undefined, undefined],
  [{ at: '2026-03-20', status: 'Returned' }, undefined, undefined],
  [{ at: '2026-03-20', hidden: true }, undefined, undefined],
  [{}, undefined, undefined],
])('an order %j can go back until %s', (order, when, daysOut) => {
  expect(returnWindow({ id: 'o', ...order }, '2026-06-30', now)).toEqual(
    when ? expect.objectContaining({ when, daysOut, amount: null }) : undefined,
  );
});
