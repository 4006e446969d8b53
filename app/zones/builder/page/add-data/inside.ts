// What the dialog's own controls call by name.
export { _adImportDetect, _adImportMap } from '../../shared/add-data.ts';
export {
  _AD,
  _ADI,
  _adDelete,
  _adEditExisting,
  _adImportDrop,
  _adImportOver,
  _adImportRead,
  _adImportUse,
  _adKind,
  _adList,
  _adLoadList,
  _adRender,
  _adSave,
  _adSet,
  closeAddData,
} from './modal.ts';
