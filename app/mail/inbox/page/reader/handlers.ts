export { _inboxSizeFrame, _inboxToggleOrigMsg, _inboxWireFrameImages, _mailFrameListen } from './frame.ts';
export { _zvLinkAsk, _zvLinkGo, _zvLinkGuard, _zvLinkGuardFrame } from './link-guard.ts';
export {
  _inboxAttFind,
  _inboxAttOpen,
  _inboxBubbleRepaint,
  _inboxCurMsgFrom,
  _inboxCurMsgId,
  _inboxOpenMsg,
  _inboxOpenOriginal,
  _inboxOpenThread,
  _inboxRerenderOpenMsg,
  _inboxThreadCompany,
} from './open.ts';
export { _inboxRenderMsgFull } from './views.ts';
