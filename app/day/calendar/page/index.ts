import { on } from '#core/page/handlers.ts';
import { comesLater } from '#core/page/whole-page.ts';
import type { ActivityType } from '../shared/activity-types.ts';
import type * as handlers from './handlers.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** The user's own list, as Settings hold it; empty until it is read, or when there is none. */
    _activityTypes: readonly ActivityType[];
  }
}
on._activityTypes = [];
comesLater<typeof handlers>({
  _actAddClose: 1,
  _actAddOpen: 1,
  _actFormKey: 1,
  _actToggleContact: 1,
  _actTypeChanged: 1,
  _activityAdd: 1,
  _activityDelete: 1,
  _activityInvite: 1,
  _activitySettle: 1,
  _actCalConflictCheck: 1,
  _activityDetailModal: 1,
  _activityEditSave: 1,
  _actShowNote: 1,
  _isMeetingType: 1,
});
