export * from './look/handlers.ts';
export * from './conversation/handlers.ts';
export * from './rail/handlers.ts';
export * from './reader/handlers.ts';
export * from './reply/handlers.ts';
export * from './actions/handlers.ts';
export * from './lists/handlers.ts';
export * from './mailboxes/handlers.ts';
export * from './mailboxes/muted-senders.ts';
export * from './mailboxes/trusted-senders.ts';
export {
  _zvInbAChoose,
  _zvInbAFile,
  _zvInbAToFileOpen,
  _zvInbAToFileReload,
  _zvToFileBack,
  _zvToFileDelete,
  _zvToFileMore,
} from './to-file/page.ts';
export { _zvToFileNew, _zvToFileNewAsk } from './to-file/new-record.ts';
export { _zvRepliesOpen, _zvRL, _zvRLDone, _zvRLMore, _zvRLShow, _zvRLSnooze, followQueue as _zvRLFollow } from './replies/lane.ts';
export { _zvRLDraft, _zvRLSend, _zvRLTyped } from './replies/answer.ts';
export { _zvRLGo, _zvRLRefresh } from './replies/queue.ts';
export { _zvQaInsert, _zvQaInsertMenu, _zvQaMenuCats, _zvQaMenuPut, _zvQaMenuStart, _zvQaInsert as _qaInsert } from './qa/insert.ts';
export {
  _inboxQaTable,
  _qaAnswers,
  _qaBadgeCheck,
  _qaBuildDocHtml,
  _qaCaptureCats,
  _qaCid,
  _qaCollect,
  _qaCopy,
  _qaData,
  _qaDraftAnswers,
  _qaInsertHtml,
  _qaLinkify,
  _qaLoaded,
  _qaOpen,
  _qaSaveDoc,
  _qaSrcId,
  _qaSrcText,
  _qaSubj,
  _qaThreadKey,
  _qaTyped,
  _zvCtxQa,
} from './qa/table.ts';
export { extractQuestions as _qaExtract } from '../shared/qa.ts';
