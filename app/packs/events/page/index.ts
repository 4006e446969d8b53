import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _zvInviteToEvent: 1,
  _zvInviteToEventPick: 1,
});
