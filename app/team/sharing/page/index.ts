import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _shareEntityNote: 1,
  _shareResolveRooms: 1,
  _roomAddNoteInline: 1,
  _roomAddOpp: 1,
  _roomLifecycleTypes: 1,
  _roomLoadCardData: 1,
  _roomEntityCtx: 1,
  _roomMountFor: 1,
  loadSharedRoom: 1,
  _roomSectionBody: 1,
});
