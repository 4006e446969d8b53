import type { Fields } from '#book/records/shared/first-text.ts';

/** The record that a card is drawing, its type under `_type`: fields find there what belongs to them. */
export let _edtRefCtx: (Fields & { readonly _type: string }) | null = null;

/** Draws with a record as the context, and puts back the one before: cards may draw other cards. */
export function _edtRefWith<Drawn>(record: Fields, type: string, draw: () => Drawn): Drawn {
  const before = _edtRefCtx;
  _edtRefCtx = { ...record, _type: type };
  try {
    return draw();
  } finally {
    _edtRefCtx = before;
  }
}
