export {
  _ddAiPick,
  _ddAiPromptsHtml,
  _ddAiRecommend,
  _ddAiRun,
  _ddAiRunCompetitor,
  _ddAiTask,
  _ddLoadAi,
  _ddResultCard,
  _ddRunAi,
} from './ai-runs.ts';
export {
  _apolloFindState,
  _apolloImportGo,
  _ddApolloContacts,
  _ddApolloEnrich,
  _ddApolloFind,
  _ddEnrich,
  _ddRunIcp,
  _ddRunLighthouse,
} from './enrich.ts';
export {
  _ddDealReport,
  _ddEmailReportHtml,
  _ddOpenSaved,
  _ddReportCompany,
  _ddReportHtml,
  _ddReportPdf,
  _ddReportSavePdf,
  _ddSavedDelete,
  _ddSavedEmail,
  _ddSavedPdf,
  _ddSavedReports,
} from './report.ts';
export { _ddIsCardSection, _ddLoadCardSection } from './card-door.ts';
export { _ddBriefWide, _ddComposeExpand, _ddFitWidths, _ddScrollHint } from './columns.ts';
export * from './compose.ts';
export { _ddContactSave, _ddContactsHtml, _ddSetPrimary } from './contacts.ts';
export * from './conversation.ts';
export { _ddAddOpp, _ddAddOppSave, _ddOppFields, _ddOppsHtml } from './deals.ts';
export { _ddAddField, _ddAiDescribe, _ddDetailsSave, _ddDetailsView, _ddNeverField } from './details.ts';
export { _ddDocsHtml } from './documents.ts';
export {
  _ddEmailFilterThreads,
  _ddEmailQ,
  _ddEmailSearchInput,
  _ddPickThread,
  _ddSecOpen,
  _ddThreadListHtml,
  _ddThreadTab,
  _ddToggleSec,
} from './emails.ts';
export { _ddRecAdd, _ddRecFind, _ddRecStaged } from './people-to-add.ts';
export { _ddEnrollSeq, _ddEnrollSubmit } from './enroll.ts';
export { _ddLoadHeaderScores, _ddOpenRecord, _ddRenderHeader } from './header.ts';
export { _ddCreateInviteFromRec, _ddInviteSave, _ddInviteSuggestion, _ddRecommendInvite } from './invite.ts';
export { _ddExtractDateTime, _ddMeetingIntent } from '#day/calendar/shared/asked-time.ts';
export { _ddLinkDo, _ddLinkPicker } from './links.ts';
export { _ddCompaniesHtml, _ddFilteredCompanies, _ddLoadList, _ddSetFilter, _ddToggleStar } from './list.ts';
export { _ddAddNote, _ddAddNoteSave, _ddAddNoteSave2, _ddNotesSection } from './notes.ts';
export { _ddOpenFor, _ddRefresh, _ddSelectCompany, _ddSetEntityType, loadDeepDive } from './open.ts';
export { _ddSaveRecord } from './save.ts';
export {
  _DD_SECTIONS,
  _ddAddSection,
  _ddAddSectionMenu,
  _ddLoadSection,
  _ddOfferableSections,
  _ddOrderedSections,
  _ddPick,
  _ddRemoveSection,
  _ddSecDrag,
  _ddSecDragKey,
  _ddSecDrop,
  _ddSecKey,
  _ddSecOver,
  _ddSectionsFor,
  _ddSelectSection,
  _ddToolbar,
} from './sections.ts';
export { _ddFetchRatings, _ddFetchTimeline, _ddRatingsBlockHtml, _ddRatingsReportHtml, _ddTimelineHtml } from './standing.ts';
export { _ddAddTask, _ddCtTypeChanged, _ddTaskSave, _ddTaskTypeChanged } from './tasks.ts';
export { _ddTeamAdd, _ddTeamAddSave, _ddTeamOwner, _ddTeamRemove } from './team.ts';
export {
  _ddCreateTask,
  _ddDiscardDraft,
  _ddExtractAddrs,
  _ddThreadActions,
  _ddThreadPeople,
  _ddThreadPeopleHtml,
} from './thread-actions.ts';
export { _ddWorkspace, _ddWsBack } from './workspace.ts';
export { _ddZoneEdit, _ddZoneViewCount } from './zones.ts';
