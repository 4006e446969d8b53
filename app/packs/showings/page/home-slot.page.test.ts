import { expect, test, vi } from 'vitest';
import { expose } from '#core/page/handlers.ts';
import { joinHome } from './home-slot.ts';

test('the place for showing days on the home page comes and goes with them', () => {
  const types: { showing_day?: object } = { showing_day: {} };
  const [follow, draw] = [vi.fn<(work: () => void) => void>(), vi.fn()];
  expose({
    _edtFollow: follow,
    _edtDef: (type: 'showing_day') => types[type],
    _dashSlots: { 0: { type: 'brief' }, 3: { type: 'sd_create' } },
    _dashRenderSlot: draw,
  });
  joinHome();
  const home = window as unknown as { _dashSlotTypes: object; _dashCatalogExtra: () => object[] };
  const known = (): unknown[] => [Object.keys(home._dashSlotTypes), home._dashCatalogExtra().length];
  const [readAgain] = follow.mock.lastCall!;
  readAgain();
  expect(known()).toEqual([['sd_create'], 1]);
  delete types.showing_day;
  readAgain();
  expect(known()).toEqual([[], 0]);
  types.showing_day = {};
  readAgain();
  expect(known()).toEqual([['sd_create'], 1]);
  expect(draw.mock.calls).toEqual([[3], [3]]);
});
