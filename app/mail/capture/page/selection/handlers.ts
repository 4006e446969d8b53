export * from './account.ts';
export * from './lead.ts';
export { _leadCtxCopy, _zvCtxCopy, _zvCtxCopyItem, _zvCtxItem } from './menu.ts';
export {
  _packClip,
  _packClipFilter,
  _packClipOpen,
  _packClipPick,
  _placeAsAccount,
  _placeClip,
  _placeClipOpen,
  _placeCreate,
  _placeOpen,
  _placePartsHtml,
  _placeReRead,
} from './packs.ts';
export * from './people.ts';
export { _evtCtxSelFull, _evtCtxSelText, _selCtxAccount, _zvCtxImgSrc, _zvCtxLinkHref } from './pressed.ts';
