export { _txCap, _txRec, _txReattachMic, _txReattachSysAudio, _txT0, _txTick, _txToggleRecord, _zvMeetCtx } from './calls/recording.ts';
export { _callsOpen, _txChooseDevice, _txLoad, _txMore, _txShowRecording, _txStatus, _zvMeetRecentLoad } from './calls/panel.ts';
export { _txPoll, _txRetry, _txSaveUnsent, _txSend, _txSendAgain, _txSendLeft, _txUpload } from './calls/sending.ts';
export { _txCopy, _txDelete, _txFile, _txOpen } from './calls/transcript.ts';
export { _zvClipOffer, _zvClipOfferGo } from './offers/copied.ts';
export {
  _cfgClearMeetDeclined,
  _cfgMeetOfferLoad,
  _cfgSaveMeetOffer,
  _cfgSaveMeetPrep,
  _meetSettingsOpen,
  _zvMeetDecline,
  _zvMeetingEnded,
  _zvMeetingOffer,
  _zvMeetingRenamed,
  _zvMeetingRoster,
  _zvMeetLivePoll,
  _zvMeetPendingAnswer,
  _zvMeetPendingAsk,
  _zvMeetRecordStart,
  _zvMeetRequestAccess,
} from './offers/offers.ts';
export { _zvShowModal } from './show-modal.ts';
export { _zvCapAfterMeeting, _zvMeetKeepApply, _zvMeetKeepReset } from './capture.ts';
export { _zvMeetingAfter, _zvMeetingHeld, chipFor, heldHtml } from './held/chip.ts';
export { _zvMeetingFix, _zvMeetingFixPaint, _zvMeetingFixPick, _zvMeetingFixSave, _zvMeetingFixTo, _zvMeetingMerge } from './held/fix.ts';
export { _zvMeetingNote, _zvMeetingNoteSave } from './held/note.ts';
