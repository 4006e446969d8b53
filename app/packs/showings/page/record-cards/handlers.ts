export {
  _SDADV,
  _sdAdviceHtml,
  _sdFbContactHtml,
  _sdFbHtml,
  _sdFbPersonHtml,
  _sdFbScoreHtml,
  _sdFeedbackOut,
  _sdSummaryOut,
} from './feedback.ts';
export { _sdCountLabel, _sdFmt, _sdPeopleHtml, _sdPublishHtml, _sdRowsHtml, _sdSpan, _sdTimelineHtml } from './draw.ts';
export { _SD_MAX_STOPS, _sdBlankStop, _sdCollect, _sdPeopleList, _sdRec, _sdStops } from './hand.ts';
export { _bzFullBuilder, _sdPeopleRefresh, _sdPersonFind, _sdPersonLink, _sdPersonUnlink } from './people.ts';
export {
  _SD_FIELD_MAP,
  _sdApplyListing,
  _sdHeadlineFrom,
  _sdPickListing,
  _sdPlaceChoose,
  _sdPlaceCreate,
  _sdPlaceHide,
  _sdPlaceHover,
  _sdPlaceKey,
  _sdPlacePress,
  _sdPlaceRows,
  _sdPlaceSel,
  _sdPlaceShow,
  _sdPlaceT,
  _sdPlaceType,
  _sdReadField,
  _sdResolveFromLinks,
} from './places.ts';
export {
  _vqAddSave,
  _vqBank,
  _vqEditSave,
  _vqFail,
  _vqForm,
  _vqMakeDefault,
  _vqMove,
  _vqRemove,
  _vqRepaint,
  _vqSaveBank,
  _vqSaveDay,
  _vqSelected,
  _vqTick,
  _vqTyped,
} from './questions.ts';
export {
  _sdHdrRefresh,
  _sdPhotoDrop,
  _sdPhotoFromFile,
  _sdPhotoOver,
  _sdPhotoPicked,
  _sdRepaint,
  _sdShrinkPhoto,
  _sdStopAdd,
  _sdStopDrop,
  _sdStopToggle,
} from './rows.ts';
export { _sdPublishDay, _sdSaveStops } from './save.ts';
