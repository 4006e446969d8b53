export { _bnCoverCache, _bnFillCovers, _reAboutHtml, _reAboutOpen, _reCoversKick } from './covers.ts';
export * from './gates.ts';
export { _piHtml, _piShow, _piUpload } from './inspections.ts';
export {
  _PH_MAX,
  _phAdd,
  _phCopyFrom,
  _phCoverDataUrl,
  _phCoverDocs,
  _phDocs,
  _phFileName,
  _phGallery,
  _phReadDataUrl,
  _phRefresh,
  _phRemove,
  _phSaveOrder,
  _phSetCover,
  _phSourceOffer,
  _phSrc,
  _phToast,
} from './photos/gallery.ts';
export { _phOrdered, _phOrderOf } from '../shared/photos.ts';
export {
  _phViewClose,
  _phViewGo,
  _phViewKey,
  _phViewMakeCover,
  _phViewOpen,
  _phViewPaint,
  _phViewRemove,
  _phViewState,
  _phViewStep,
} from './photos/viewer.ts';
export { _txMs, _txMsDate, _txMsState, _txMsTone } from './timeline.ts';
