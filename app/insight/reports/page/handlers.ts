export {
  _brandKitSubmit,
  _editingBrandKitId,
  deleteBrandKit,
  editBrandKit,
  openBrandKits,
  renderBrandKitList,
  resetBrandKitForm,
  saveBrandKit,
} from './brand-kits/brand-kits.ts';
export { _renderLeadFunnel } from './lead-funnel.ts';
