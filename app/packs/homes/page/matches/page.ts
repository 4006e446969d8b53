import { expose, later, type LaterOf, type Loader, loader, on } from '#core/page/handlers.ts';
import type { Panel } from '#core/page/panels.ts';
import { ensurePage } from '../own-pages.ts';

const code: Loader<typeof import('./board.ts')> = loader(() => import('./board.ts'));
const ofBoard = [
  '_mbBarHtml',
  '_mbBCount',
  '_mbBPick',
  '_mbBRow',
  '_mbBSorted',
  '_mbBuyerPaneHtml',
  '_mbCount',
  '_mbFit',
  '_mbLoad',
  '_mbLoadBuyers',
  '_mbOpen',
  '_mbPaint',
  '_mbPaintList',
  '_mbPeopleHtml',
  '_mbPicked',
  '_mbQueue',
  '_mbRow',
  '_mbSelect',
  '_mbSelectAll',
  '_mbSort',
  '_mbTick',
  '_mbView',
] as const;
type Board = LaterOf<typeof code, (typeof ofBoard)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Board {}
}
expose(later(code, ofBoard));

const page: Panel = {
  key: 'matches',
  label: 'Matches',
  icon: 'target',
  tables: ['on_market', 'property', 'buyer_need', 'scheduled_email'],
  open: async (place) => (await code()).openMatchesPage(place),
  refresh: async () => (await code()).refreshMatches(),
};

/** The page is there as long as buyers' searches can be kept. */
export let _mbOn = false;
export function _mbNavEnsure(isOn: boolean): void {
  _mbOn = isOn;
  ensurePage(page, isOn);
}
on._edtFollow(() => _mbNavEnsure(on._edtDef('buyer_need') !== undefined));
