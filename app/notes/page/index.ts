import { comesLater } from '#core/page/whole-page.ts';
import type * as handlers from './handlers.ts';

comesLater<typeof handlers>({
  _fmtNotesSummary: 1, _notesSummarize: 1, _zvNotesShowOlder: 1, _zvNoteEditCancel: 1, _zvNoteEditOpen: 1, _zvNoteEditSave: 1,
  _zvNoteEditUndo: 1, _zvNotesAiToggle: 1, _zvNotesApplyFilters: 1, _zvNotesFiltersToggle: 1, _zvNotesKindSet: 1, _zvNotesViewSet: 1,
  _deleteNote: 1, _noteMetaModal: 1, _setNoteMeta: 1, _noteBoxKey: 1, _noteBoxPaste: 1, _zvTlNoteCompose: 1, _zvNoteJumpTo: 1,
  _zvNoteRowToggle: 1, _roomNoteSave: 1, _zvNoteTxBody: 1, _zvNoteTxToggle: 1, _zvTlMailHide: 1, _aiInsightsModal: 1, _internalSummarize: 1,
  _noteEvaluateMeeting: 1, _noteEvalPricingHtml: 1, _clientIsMeeting: 1, _noteMeetingPills: 1, _mentionAttach: 1, _mentionCtx: 1,
  _mentionOnInput: 1, _mentionParseAt: 1, _mentionRemove: 1, _mentionRenderChips: 1, _noteMentionChips: 1, _mentionClear: 1, _mentionGet: 1,
  _mentionInit: 1, _noteMentionsTake: 1, _noteRelateOpen: 1, _noteRelateSave: 1, _mentionGroupHead: 1, _mentionSearch: 1, _mentionSelect: 1,
  _mentionShowDD: 1, _autoTagContactsFromText: 1, _noteBodyHtml: 1, _noteToggleNid: 1, _noteHasTable: 1, _noteTableHtml: 1,
  _entityNoteTypeChange: 1, _entityPullNoteContacts: 1, _entitySaveNote: 1, _noteDateIso: 1, _noteTextTyped: 1, _zvNoteTypeLabel: 1,
  _noteFileKey: 1, _zvNoteFileClear: 1, _zvNoteFilePick: 1, _zvNoteFileSearch: 1, _zvNoteClose: 1, _zvNoteEsc: 1, _zvNoteSave: 1,
  _noteEvalHeadClean: 1, _noteEvalItemText: 1, _noteDateOf: 1, _noteIsMeeting: 1, _noteTs: 1, _sortNotesDesc: 1, _zvActLabel: 1,
  _zvNoteBucket: 1, _zvNoteFirstLine: 1, _zvNoteHeadline: 1, _zvNoteIsTx: 1, _notesClauseIsSpeech: 1, _notesLooksLikeTranscript: 1,
  _clientToneScore: 1, _noteToneInfo: 1, _zvNoteOpen: 1, _noteLogCall: 1,
});
