export { _fmUnhide, renderHiddenFieldsList } from './fields/hidden-fields.ts';
export { _acctTeamCellStr, _etRowVal } from '../shared/cell-value.ts';
export { _etIsNumeric } from '../shared/cell-order.ts';
export { _cfActive, _cfMatch, _cfNorm } from '../shared/column-filter.ts';
export { _cfDayIn } from '../shared/typed-day.ts';
export { _etAddSelectedToList, _etDoAddToList, _zvAddToList, _zvListWriteType } from './bulk/add-to-list.ts';
export { _etExport, _etExportPick, _exportAllDatabase, _exportAllPick } from './bulk/export.ts';
export { _etShowFailed, _etWhichFailed } from './bulk/failures.ts';
export { _etShowPickerModal } from './bulk/picker.ts';
export { _etGatherEntityRecordOptions } from './bulk/record-options.ts';
export { _contactInvite, _contactRetryBounced } from './bulk/contacts.ts';
export { _ceDvShare, _etShareSelected } from './bulk/share.ts';
export { _etOpenTags, _tagApply, _tagRmToggle, _tagState, _tagSuggest } from './bulk/tags.ts';
export { _bulkPreview, _bulkState, applyBulkUpdate, closeBulkUpdateModal, openBulkUpdate } from './bulk/update.ts';
export { _entityInitials } from './cells/name-cell.ts';
export { _defaultFormatters } from './cells/default-formatters.ts';
export { _etLiCell, _etLiInfo } from './cells/linkedin.ts';
export { _renderSeqNameOnly, _renderSeqStatusPill, _seqStatusForRow } from './cells/sequence-status.ts';
export {
  _ceFieldsAdd,
  _ceDvManageFields,
  _ceFieldsRender,
  _ceFieldsSave,
  _ceFieldsShow,
  _ceFieldsState,
  _ceFieldsKey,
} from './columns/card-fields.ts';
export {
  _etHdrDrag,
  _etHdrDragLeave,
  _etHdrDragOver,
  _etHdrDragStart,
  _etHdrDrop,
  _etHeaderContextMenu,
  _etHideCol,
  _etRenameCol,
} from './columns/header-columns.ts';
export {
  _manageColumnsState,
  _mcDragIdx,
  _mcDragLeave,
  _mcDragOver,
  _mcDragStart,
  _mcDrop,
  _mcKey,
  _mcShow,
  _resetColumnsToDefault,
  applyManageColumns,
  closeManageColumns,
  openManageColumns,
} from './columns/manage.ts';
export { _activeCellEdit, _cancelCellEdit, _cellEdit, _commitCellEdit } from './editing/cell-edit.ts';
export { _etDeleteSelected } from './editing/delete.ts';
export { _updateLocalRecord } from './editing/local-record.ts';
export { openCompanyById } from './editing/open-company.ts';
export { _etDeleteOpen } from './editing/delete-open.ts';
export { _fillOwnerDatalist, _ownerPromptResolve, _requireOwner } from './editing/owner.ts';
export { _etClearColFilters } from './filters/active.ts';
export { _etColFire, _etColKey } from './filters/filter-row.ts';
export {
  _etCfAll,
  _etCfCondChanged,
  _etCfSearch,
  _etCfSyncAll,
  _etColFilterApply,
  _etColFilterClose,
  _etOpenColFilter,
  _etSourceRows,
} from './filters/funnel.ts';
export { _qfCache, _qfClick, _qfHtml, _qfLoad, _qfOn, _qfRestore } from './filters/quick-filters.ts';
export { _etRenderRelChip } from './filters/related-chip.ts';
export { _columnConfigCache, _getColumnConfig, _invalidateColumnCache } from './grid/column-config.ts';
export { renderEntityTable } from './grid/render.ts';
export { _etSizeScrollWrap } from './grid/scroll-region.ts';
export { _etCheckAll, _etClearSelection, _etRowCheck, _etUpdateSelBar, _getSelectionForType } from './grid/selection.ts';
export { _etApproach, _etSortBy } from './grid/sort-by.ts';
export { _etSortVal } from './grid/sort.ts';
export {
  _entityFullRows,
  _entityRelFilter,
  _entityRenderOpts,
  _entityRows,
  _entitySelection,
  _entitySort,
  _etExportState,
  _persistEntitySort,
} from './grid/state.ts';
export { _etColResizeStart } from './grid/widths.ts';
export { _ceClearFilters, _clearNavFilters, _etClearFilters, _updateClearFiltersBtn } from './lists/clear-filters.ts';
export { _companyTypeFilter, filterCompanyList, loadCompanyList, loadContacts } from './lists/companies.ts';
export { _allContactsNarrow, _allContactsParams, drillAllContact, fetchAllContacts, loadAllContacts } from './lists/contacts.ts';
export { _customEntityLoad } from './lists/custom.ts';
export {
  _newEntityAccounts,
  _newEntityOpen,
  _newEntityOpenKnown,
  _newEntitySaveAnyway,
  _newEntityPicker,
  _newEntitySave,
  _newEntitySuggest,
  closeNewEntityModal,
  saveNewEntity,
} from './lists/new-modal.ts';
export { _etImportInto, _etNewRecord, _etOpenAgain } from './lists/new-record.ts';
export { filterOppList, loadOppList, loadOpportunities } from './lists/opportunities.ts';
export { _etApplyRelFilter, _etClearRelFilter, _etOpenRelFilter } from './lists/related-filter.ts';
export { _accountShare } from './custom/account-card.ts';
export { _rrPruneDangling, _rrUnlink } from './related/card.ts';
export { _rrColsOpen, _rrColsSave, _rrColsTick, _rrColsUp } from './related/chooser.ts';
export { _rrColLabel, _rrDefaultKeys } from './related/columns.ts';
export { _svApply, _svDelete, _svEnroll, _svGetFilters, _svOpenAndApply, _svSaveCurrent } from './views/saved-views.ts';
export { _svCache, _svLoad, _svLoadedAt, _svTypeLabel } from './views/view-cache.ts';
export { _svDrop, _svOpenMenu, _svPick, _svRebuildMenu, _svSubmit } from './views/views-menu.ts';
