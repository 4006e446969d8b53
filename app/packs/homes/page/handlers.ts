export { _zaVerb } from '../shared/zone-signals.ts';
export { _offerContract } from './contract.ts';
export { _bnCoverCache, _bnFillCovers, _reAboutHtml, _reAboutOpen, _reCoversKick } from './covers.ts';
export * from './gates.ts';
export { _piHtml, _piShow, _piUpload } from './inspections.ts';
export { _LFB_SEG, _lfbChips, _lfbScale, _lfbTiles } from './listing/bars.ts';
export { ensurePage } from './own-pages.ts';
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
export { _lbHtml, _lbRow } from './matches/buyers-card.ts';
export { _lbFitBar, _lbFitBarCore, _lbWhyChips } from './matches/fit.ts';
export {
  _bmBarHtml,
  _bmChks,
  _bmEmail,
  _bmOnCheck,
  _bmPicked,
  _bmSelectAll,
  _bmSfx,
  _bmShowingDay,
  _bmWho,
  _bnMatchesHtml,
  _bnRunMatches,
} from './matches/homes-list.ts';
export { _bnAgain, _bnEdit, _bnMoney, _bnSave, _bnShow, _bnStart, _bnStatus, _bnTyped } from './matches/needs-card.ts';
export { _mbNavEnsure, _mbOn } from './matches/page.ts';
export { _lbAct, _lbBarHtml, _lbChks, _lbHome, _lbOnCheck, _lbPicked, _lbSelectAll, _lbSfx } from './matches/people-bar.ts';
export { _mbResult, _mbReview } from './matches/result.ts';
export { _mbState } from './matches/state.ts';
export { _lbWhyMiss } from '../shared/score.ts';
export { _lrBuild } from './report.ts';
export { _txMs, _txMsDate, _txMsState, _txMsTone } from './timeline.ts';
export { _reZonesNavEnsure } from './zones-page/nav.ts';
export { _cfavList, _cfavOpen, _ziListingHtml } from './interest/favorites.ts';
export {
  _ziAnswer,
  _ziAnswerBox,
  _ziAnswerEdit,
  _ziAnswerKey,
  _ziListingQuestionsHtml,
  _ziQuestionRow,
  _ziQuestionsHtml,
  _ziReload,
  _ziTyped,
  _ziWaiting,
} from './interest/questions.ts';
export { _cfavWhen } from './interest/read.ts';
