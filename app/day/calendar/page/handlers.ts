export { _actAddClose, _actAddOpen, _actFormKey, _actFormTyped, _actToggleContact, _actTypeChanged } from './activities/add-form.ts';
export { _actSayDone, _activityAdd, _activityDelete, _activityInvite, _activitySettle } from './activities/add.ts';
export { _activitiesCache } from './activities/cache.ts';
export { _actCalConflictCheck } from './activities/conflicts.ts';
export { _activityDetailModal, _activityEditSave, _actShowNote } from './activities/edit.ts';
export { _activityInviteAgain } from './activities/new-time.ts';
export { _isMeetingType, DEFAULT_ACTIVITY_TYPES } from '../shared/activity-types.ts';
