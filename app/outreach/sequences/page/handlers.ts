export { _bulkEnrollGo, _bulkEnrollPicked, _bulkUnenrollGo, openBulkEnrollModal, openBulkUnenrollModal } from './bulk.ts';
export { _ctTextConsentChip, _ctTextConsentToggle } from './card.ts';
export { _zvAbCall, _zvAbStart, _zvAbStop } from './editor/ab-rows.ts';
export { _seqCancel, _zvAcctOptionsHtml, deleteSequence, editSequence, newSequence, saveSequence } from './editor/editor.ts';
export {
  _seqStepAdd,
  _seqStepKind,
  _seqStepMove,
  _seqStepNewTemplate,
  _seqStepRemove,
  _seqStepSet,
  _zvSwMode,
  _zvSwWait,
  renderSeqSteps,
} from './editor/steps.ts';
export {
  _followupsDay,
  _followupsOpen,
  loadFollowups,
  onFollowupCheck,
  renderFollowupDay,
  renderFollowups,
  runFollowupScript,
} from './follow-ups.ts';
export {
  _fuBulkDelete,
  _fuDeleteWarnings,
  _seqBulkDelete,
  _shareSequence,
  _zvArchBadge,
  _zvArchive,
  _zvArchQS,
  _zvArchShow,
  _zvArchSwitch,
} from './list/actions.ts';
export { _seqPanelOpen, _seqTemplatesChanged, _seqTicked, _zvSeqTab, loadSequencesPanel } from './list/panel.ts';
export { _zvSeqTplOpen, _zvSeqTplPick, _zvSeqTplSearch } from './list/templates.ts';
export {
  _schedRequeue,
  bulkSchedAction,
  bulkSchedPushToday,
  bulkSchedReschedule,
  cancelScheduledItem,
  resumeScheduledItem,
  sendScheduledNow,
} from './queue/actions.ts';
export { _humanRelativeTime } from './queue/cells.ts';
export { _scheduleEditId, applyScheduleEdit, closeScheduleEditModal, openScheduleEditModal, schedPreview } from './queue/dialogs.ts';
export {
  _refreshScheduledNavBadge,
  _schedActiveTab,
  _schedAlso,
  _schedClearDay,
  _schedPanelOpen,
  _scheduledLastPoll,
  _scheduledPendingCount,
  _updateScheduledNavCount,
  loadScheduledQueue,
  loadScheduledStats,
  schedFilterToday,
  switchSchedTab,
  _schedHeld,
} from './queue/queue.ts';
export { _testOpen, _testSubstitute, loadTestFollowups, runTest, updateTest } from './test-sender.ts';
