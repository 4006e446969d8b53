export { _fmChoicesOf, _fmKindOf } from '../fields/declared.ts';
export { _fmLabelInput, _fmOfferLabels } from '../fields/labels.ts';
export {
  _fmDeleted,
  _fmFields,
  _fmKeyMap,
  _fmNews,
  _fmRegister,
  _globalCustomColumns,
  _hiddenMetaFields,
  FM_PROTECTED,
  FM_TYPES,
  loadGlobalCustomColumns,
} from '../fields/registered.ts';
export { _loadCustomEntityNav } from './nav.ts';
