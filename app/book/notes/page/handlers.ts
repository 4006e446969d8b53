import { openNoteWindow } from './window/window.ts';
import type { NoteTarget } from './window/composer.ts';

export { _fmtNotesSummary, _notesSummarize } from './account-summary.ts';
export { _ceNotesCache } from './card/cache.ts';
export { _zvNotesShowOlder } from './card/card.ts';
export { _zvNoteEditCancel, _zvNoteEditOpen, _zvNoteEditSave, _zvNoteEditUndo } from './card/edit.ts';
export {
  _zvNotesAiToggle,
  _zvNotesApplyFilters,
  _zvNotesFiltersToggle,
  _zvNotesKindSet,
  _zvNotesShowAi,
  _zvNotesViewSet,
} from './card/filters.ts';
export { _deleteNote, _noteMetaModal, _setNoteMeta } from './card/meta.ts';
export { _noteBoxKey, _noteBoxPaste, _noteBoxTyped, _zvTlNoteCompose } from './card/note-box.ts';
export { _zvNoteJumpTo, _zvNoteRowToggle } from './card/open-row.ts';
export { _roomNoteSave, _roomNoteTyped } from './card/room.ts';
export { _noteTasksAdd, _noteTasksOpen } from './card/tasks.ts';
export { _zvNoteTxBody, _zvNoteTxToggle } from './card/transcript.ts';
export { _zvTlMailHide } from './card/hide-mail.ts';
export { _aiInsightsModal } from './internal/overlay.ts';
export { _internalTeamAdded } from './internal/section.ts';
export { _internalSummarize } from './internal/summarize.ts';
export { _noteEvaluateMeeting } from './meeting/evaluate.ts';
export { _noteEvalPricingHtml } from './meeting/evaluation.ts';
export { _clientIsMeeting, _noteMeetingPills } from './meeting/pills.ts';
export { _mentionAttach, _mentionCtx, _mentionOnInput, _mentionParseAt } from './mentions/box.ts';
export { _mentionRemove, _mentionRenderChips, _noteMentionChips } from './mentions/chips.ts';
export { _mentionClear, _mentionGet, _mentionInit, _mentions, _noteMentionsTake } from './mentions/lists.ts';
export { _noteRelateOpen, _noteRelateSave, _noteRelState } from './mentions/relate.ts';
export { _mentionGroupHead, _mentionSearch, _mentionSelect, _mentionShowDD } from './mentions/suggestions.ts';
export { _autoTagContactsFromText } from './mentions/tag-names.ts';
export {
  _fetchEmailNotesForCompany,
  _fetchEmailNotesForContact,
  _logStatusEvent,
  _pullNoteContacts,
  addContactNote,
  deleteCompanyNote,
  deleteContactNote,
  loadCompanyNotesRollup,
  refreshContactNotes,
  refreshContactNotes as loadCompanyNotes,
  refreshContactNotes as loadContactNotes,
  refreshContactNotes as refreshCompanyNotes,
  renderCompanyNotesLog,
  renderCompanyNotesRollup,
  renderContactNotesLog,
  setCompanyNotesFilter,
  setCoNotesFilter,
  setNotesFilter,
  toggleNoteExpanded,
} from './notes-and-sends.ts';
export { _noteBodyHtml, _noteToggleNid } from './text/body.ts';
export { _noteHasTable, _noteTableHtml } from './text/table.ts';
export {
  _entityNoteTypeChange,
  _entityPullNoteContacts,
  _entitySaveNote,
  _noteDateIso,
  _noteTextTyped,
  _zvNoteTypeLabel,
} from './window/composer.ts';
export { _noteFileKey, _zvNoteFileClear, _zvNoteFilePick, _zvNoteFileSearch } from './window/filing.ts';
export { _zvNoteBack } from './window/left.ts';
export { _zvNoteClose, _zvNoteEsc, _zvNoteSave } from './window/window.ts';
export { _noteEvalHeadClean, _noteEvalItemText } from '../shared/evaluation.ts';
export {
  _noteDateOf,
  _noteIsMeeting,
  _noteTs,
  _sortNotesDesc,
  _zvActLabel,
  _zvNoteBucket,
  _zvNoteFirstLine,
  _zvNoteHeadline,
  _zvNoteIsTx,
} from '../shared/row.ts';
export { _emailSendsToNotes, _isEmailNote, getSeqGroup } from '../shared/notes-and-sends.ts';
export { _notesDetectTasks, _zvTidySubject } from '../shared/detect-tasks.ts';
export { _notesClauseIsSpeech, _notesLooksLikeTranscript } from '../shared/speech.ts';
export { _clientToneScore, _noteToneInfo } from '../shared/tone.ts';

/** Opens the note window, from any page and for any record. */
export function _zvNoteOpen(target?: Partial<NoteTarget>): void {
  openNoteWindow(target);
}
export function _noteLogCall(): void {
  openNoteWindow(undefined, 'call');
}
