import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _zvPlaceEditSave: 1,
  _spacePick: 1,
  _zvSideChip: 1,
});
