export { _dmNewOffer } from './net-sheet/new-offer.ts';
export { _dmSave } from './net-sheet/sheet.ts';
export { _ptAdd, _ptRemove, _ptRow, _ptSave } from './tiers-card.ts';

/** The builder comes with the first quote that is opened. */
export async function _ppOpen(oppId: string, version?: number): Promise<void> {
  await (await import('./builder/index.ts')).openBuilder(oppId, version);
}
