export { _inboxSizeFrame, _inboxToggleOrigMsg, _inboxWireFrameImages } from './frame.ts';
export * from './open.ts';
export { _inboxRenderMsgFull } from './views.ts';
