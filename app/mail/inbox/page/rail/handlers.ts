export * from './actions.ts';
export {
  _inboxDocsColHtml,
  _inboxDocsCountRefresh,
  _inboxFileAllDocs,
  _inboxFileDoc,
  _inboxFiledDocs,
  _zvRailAcctDocsHtml,
  _zvRailLoadAcctDocs,
} from './documents.ts';
export { _contactMergeDup, _contactsMergeReview, _contactsMergeReviewSkip, _zvDupIgnore, _zvDupPairs } from './duplicates.ts';
export * from './enrich.ts';
export * from './people.ts';
export * from './rail.ts';
export { _inboxSecCount, _inboxSecOpen, _inboxSecOpenLoad, _inboxSecOpenSave, _inboxToggleSec } from './sections.ts';
export * from './verbs.ts';
export {
  _ddAddPrev,
  _inboxDdCtxPop,
  _inboxDdCtxPush,
  _inboxLoadDrafts,
  _inboxLoadOpps,
  _inboxLoadTasks,
  _inboxOppsHtml,
  _inboxTaskDone,
  _inboxTasksHtml,
  _inboxWorkAdd,
} from './work.ts';
