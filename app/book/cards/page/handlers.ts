export {
  _ccAiFieldControl,
  _ccAiPullLatestField,
  _ccAiResolvePrompt,
  _ccAiRunField,
  _ccAiSourceChange,
  _ccFindBlock,
  _ccPopulatePromptLib,
} from './custom/ai-field.ts';
export {
  _ccBlockInputChange,
  _ccBlockKindChange,
  _ccBlockModal,
  _ccBlockSave,
  _ccPopulateBound,
  _ccPopulateComponents,
  _ccPopulateExisting,
  _ccPopulateRelFields,
} from './custom/block-dialog.ts';
export { _ccBlockAdd, _ccBlockEdit, _ccBlockMove, _ccBlockRemove, _ccFieldSave } from './custom/blocks.ts';
export { _ccCompPickChange, _ccComponentFields, _ccComponentRender, _ccEditData } from './custom/components.ts';
export { _ccAvailableFields, _ccRegisterField, _fieldDefRemove, _fieldDefsCache, _fieldDefSet } from './custom/field-defs.ts';
export { _ccFlattenValue, readable as _ccReadable } from './custom/flatten.ts';
export { _ccEntryFromRegDef, _ccRegCache, _ccRegistryLoad, _ccRegistrySyncFromLayout } from './custom/registry.ts';
export { _ccCardEdit, _lmAddCustomCard } from './custom/section.ts';
export {
  _ccClAdd,
  _ccClRemove,
  _ccClToggle,
  _ccEnter,
  _ccLkAdd,
  _ccLkRemove,
  _ccTbAddRow,
  _ccTbCell,
  _ccTbRemoveRow,
} from './custom/structured.ts';
export {
  _ccConvertToTable,
  _ccTableEditorMount,
  _ccTableEditorRender,
  _ccTbAiFx,
  _ccTbColLbl,
  _ccTbDrop,
  _ccTbFormula,
  _ccTbMore,
  _ccTbSet,
} from './custom/table-editor.ts';
export { _ccFmtNum, _ccTableViewHtml } from './custom/table-view.ts';
export { _ccEditClose, _ccEditOpen, _ccEditSave } from './custom/text-card.ts';
export { _zvDeepEnrich, _zvSetCompanyUrl } from './suggestions/company.ts';
export { _zvGuessEmail, _zvGuessEmailSave, _zvLinkCompanyFromText } from './suggestions/contact.ts';
export { _zvNaCache, _zvNaSharedCtx } from './suggestions/context.ts';
export { _zvNaDismiss, _zvSuggestRefreshAll } from './suggestions/dismissed.ts';
export { _zvRunPromptChip } from './suggestions/run-prompt.ts';
export { _zvLiFind } from './suggestions/suggest.ts';
