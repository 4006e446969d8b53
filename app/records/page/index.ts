import { expose } from '#core/page/handlers.ts';
import { comesLater } from '#core/page/whole-page.ts';
import './custom/index.ts';
import './duplicates/index.ts';
import type * as handlers from './handlers.ts';
import { addListPanels, goCustomEntity } from './lists/panels.ts';
import './review/index.ts';
import { _builtinEntityDef, _edtDef, _edtDefByType } from './types.ts';
import './types/index.ts';
import { _loadCustomEntityNav } from './types/nav.ts';

interface Types {
  _builtinEntityDef: typeof _builtinEntityDef;
  _edtDef: typeof _edtDef;
  readonly _edtDefByType: typeof _edtDefByType;
  goCustomEntity: typeof goCustomEntity;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Types {}
}
expose({ _builtinEntityDef, _edtDef, _edtDefByType, goCustomEntity } satisfies Types);
comesLater<typeof handlers>({
  _acctTeamCellStr: 1, _etRowVal: 1, _cfDayIn: 1, _etIsNumeric: 1, _cfActive: 1, _cfMatch: 1, _cfNorm: 1, _etAddSelectedToList: 1,
  _etDoAddToList: 1, _zvAddToList: 1, _zvListWriteType: 1, _etExport: 1, _etExportPick: 1, _exportAllDatabase: 1, _exportAllPick: 1,
  _etShowFailed: 1, _etWhichFailed: 1, _etShowPickerModal: 1, _etGatherEntityRecordOptions: 1, _contactInvite: 1, _contactRetryBounced: 1,
  _ceDvShare: 1, _etShareSelected: 1, _etOpenTags: 1, _tagApply: 1, _tagRmToggle: 1, _tagSuggest: 1, _bulkPreview: 1, applyBulkUpdate: 1,
  closeBulkUpdateModal: 1, openBulkUpdate: 1, _entityInitials: 1, _etLiCell: 1, _etLiInfo: 1, _renderSeqNameOnly: 1, _renderSeqStatusPill: 1,
  _seqStatusForRow: 1, _ceFieldsAdd: 1, _ceFieldsOpen: 1, _ceFieldsRender: 1, _ceFieldsSave: 1, _ceFieldsShow: 1, _ceFieldsKey: 1,
  _etHdrDragLeave: 1, _etHdrDragOver: 1, _etHdrDragStart: 1, _etHdrDrop: 1, _etHeaderContextMenu: 1, _etHideCol: 1, _etRenameCol: 1,
  _mcDragLeave: 1, _mcDragOver: 1, _mcDragStart: 1, _mcDrop: 1, _mcKey: 1, _mcShow: 1, _resetColumnsToDefault: 1, applyManageColumns: 1,
  closeManageColumns: 1, openManageColumns: 1, _cancelCellEdit: 1, _cellEdit: 1, _commitCellEdit: 1, _etDeleteSelected: 1, _updateLocalRecord: 1,
  openCompanyById: 1, _etDeleteOpen: 1, _fillOwnerDatalist: 1, _requireOwner: 1, _etClearColFilters: 1, _etColFire: 1, _etColKey: 1, _etCfAll: 1,
  _etCfCondChanged: 1, _etCfSearch: 1, _etCfSyncAll: 1, _etColFilterApply: 1, _etColFilterClose: 1, _etOpenColFilter: 1, _etSourceRows: 1,
  _qfClick: 1, _qfHtml: 1, _qfLoad: 1, _qfOn: 1, _qfRestore: 1, _etRenderRelChip: 1, _getColumnConfig: 1, _invalidateColumnCache: 1,
  renderEntityTable: 1, _etSizeScrollWrap: 1, _etCheckAll: 1, _etClearSelection: 1, _etRowCheck: 1, _etUpdateSelBar: 1, _getSelectionForType: 1,
  _etApproach: 1, _etSortBy: 1, _etSortVal: 1, _persistEntitySort: 1, _etColResizeStart: 1, _ceClearFilters: 1, _clearNavFilters: 1,
  _etClearFilters: 1, _updateClearFiltersBtn: 1, filterCompanyList: 1, loadCompanyList: 1, loadContacts: 1, _allContactsNarrow: 1,
  drillAllContact: 1, fetchAllContacts: 1, loadAllContacts: 1, _customEntityLoad: 1, _etImportInto: 1, _etNewRecord: 1, _etOpenAgain: 1,
  filterOppList: 1, loadOpportunities: 1, _etApplyRelFilter: 1, _etClearRelFilter: 1, _etOpenRelFilter: 1, _accountShare: 1, _rrPruneDangling: 1,
  _rrUnlink: 1, _rrColsOpen: 1, _rrColsSave: 1, _rrColsTick: 1, _rrColsUp: 1, _rrColLabel: 1, _rrDefaultKeys: 1, _svApply: 1, _svDelete: 1,
  _svEnroll: 1, _svGetFilters: 1, _svOpenAndApply: 1, _svSaveCurrent: 1, _svLoad: 1, _svTypeLabel: 1, _svOpenMenu: 1, _svPick: 1,
  _svRebuildMenu: 1, _svSubmit: 1,
});
addListPanels();
void _loadCustomEntityNav();
