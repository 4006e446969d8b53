export { _zvPlaceEditSave } from './details/form.ts';
export { _spacePick, _spaceSet, _zvSideChip } from './details/side.ts';
export {
  _billsBriefBodyHtml,
  _billsOpen,
  _billsRenderPage,
  _billsScanGo,
  _billsSetTab,
  _ordersBriefBodyHtml,
  _subsBriefBodyHtml,
} from './money/bills.ts';
export { _ntfCheck, _ntfEnabled, _ntfToggle } from './money/notices.ts';
export { _rcptCache, _rcptOpen, _rcptSave, _rcptToggle, _rcptUploadPick } from './money/receipts.ts';
export {
  _billViewEmail,
  _cmBackfill,
  _cmBillBack,
  _cmBillRow,
  _cmBillStatus,
  _cmOrderBack,
  _cmOrderRow,
  _cmOrderStatus,
  _orderUrl,
  _subRow,
  _trkUrl,
} from './money/rows.ts';
export { _placeDigestSum } from './places/digest.ts';
export { _placeKindCreate, _placeKindList, _placeKindNewRow, _placeKindPick, _placeKindSet } from './places/kinds.ts';
export {
  _peopleOpen,
  _peopleRenderPage,
  _placeCard,
  _placesOpen,
  _placesRenderPage,
  _placesScanGo,
  _placeWatermark,
} from './places/pages.ts';
