import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

const rating: Loader<typeof import('./rating/dialog.ts')> = loader(() => import('./rating/dialog.ts'));
const ofRating = ['_dsfScope', '_oppDealClose', '_oppDealModal', '_oppDealPull', '_oppDealRender', '_oppDealSave'] as const;

type Rating = LaterOf<typeof rating, (typeof ofRating)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Rating {}
}
expose(later(rating, ofRating));
comesLater<typeof handlers>({
  _entityAddOpp: 1,
  openNewOpportunityModal: 1,
  _entityOppMenu: 1,
  _oppEndContract: 1,
  _roomOppAdd: 1,
  _edArrFill: 1,
  _eoLbl: 1,
  _pmImportPick: 1,
  _pmImportPreview: 1,
  _pmCopy: 1,
  _pmExport: 1,
  _pmRows: 1,
  _pmOppKey: 1,
  _pmOppSave: 1,
  _pmProductSave: 1,
  _zvOppReportPrint: 1,
});
