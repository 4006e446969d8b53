export { _inboxBarItems, _inboxBarItemsSave, _ZV_BAR_DEFAULT } from './bar-items.ts';
export * from './bar.ts';
export * from './company-lookup.ts';
export { _inboxFavs, _inboxStarredNames, _inboxToggleFav } from './favourites.ts';
export * from './filing.ts';
export { _inboxFlagPick, _inboxFlagPickBulk, _inboxFlagSet, _inboxFlagSetBulk, _ZV_FLAG_COLORS, _zvFlagNow, _zvFlagSvg } from './flags.ts';
export * from './folders.ts';
export {
  _inboxArchiveIds,
  _inboxArchiveThread,
  _inboxBulkArchive,
  _inboxBulkDone,
  _inboxBulkRefresh,
  _inboxDeleteIds,
  _inboxDeleteIdsCsv,
  _inboxDeleteRefresh,
  _inboxDeleteThread,
  _inboxDoneIds,
  _inboxFlatBulk,
  _inboxSpamIds,
  _inboxSrchArchiveSel,
  _inboxThrBulk,
  _inboxUndoClear,
  _inboxUndoDelete,
  _zvCtxArchive,
  _zvCtxDone,
} from './mailbox.ts';
export { _inboxPopClose, _inboxPopEnter } from './popover.ts';
export { _inboxMarkMsgs, _inboxMarkMsgsQuietly, _inboxMarkReadLocal } from './read.ts';
export * from './rename.ts';
export * from './task.ts';
export {
  _inboxReply,
  _zvCtxContactOf,
  _zvCtxConvertCompany,
  _zvCtxFolderMove,
  _zvCtxFolderPick,
  _zvCtxGroupFromMsg,
  _zvCtxMsgById,
  _zvCtxMsgFetch,
  _zvCtxMute,
  _zvCtxReply,
  _zvCtxSenderBits,
  _zvCtxSetVal,
  _zvFiledAcctName,
  _zvRowDraft,
  _zvRowSnooze,
} from './row-acts.ts';
export { _zvLeadFromMail, _zvLeadOpen } from './lead-from-mail.ts';
export { _zvCtxRow } from './row-menu.ts';
