import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _crMenu: 1,
  _crResearchBtn: 1,
  _cfdLink: 1,
  _cfdPaint: 1,
  _cfdPick: 1,
  _crFindDeals: 1,
});
