export {
  _smsAttachFilter,
  _smsAttachHome,
  _smsAttachOpen,
  _smsAttachSummary,
  _smsAttachTab,
  _smsClosePops,
  _smsEmojiOpen,
} from './popovers.ts';
export { _zvTextBack, _zvTextPop, _zvTextBack as _zvTextPopClose } from './dock.ts';
export { _smsFilesHtml, _smsKeep, _smsLightbox, _smsMacPick, _smsPictureGone } from './files.ts';
export { _smsAttach, _smsSt } from './state.ts';
export {
  _smsBubble,
  _smsClaim,
  _smsDay,
  _smsHtml,
  _smsInsert,
  _smsKey,
  _smsLoad,
  _smsLogAll,
  _smsLogOne,
  _smsLogRows,
  _smsPaint,
  _smsSend,
  _smsSendFile,
  _smsTyped,
  cardBody as _smsCard,
} from './thread.ts';
