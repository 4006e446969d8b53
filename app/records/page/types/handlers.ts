import type { TypeDefinition } from '../../shared/type-definition.ts';

export { _fmDeleted, _fmFields, _fmKeyMap, _globalCustomColumns, _hiddenMetaFields, FM_PROTECTED, FM_TYPES, loadGlobalCustomColumns } from '../fields/registered.ts';
export { _fmUnhide, renderHiddenFieldsList } from '../fields/hidden-fields.ts';
export { _loadCustomEntityNav } from './nav.ts';

/** Opens the editor of a record type: empty for a new one. */
export async function _etModalOpen(def?: TypeDefinition | null): Promise<void> {
  await (await import('./screen.ts')).openEditor(def);
}

/** Opens the editor on a type that users, packs or imports brought. */
export async function _etEditType(type: string): Promise<void> {
  await (await import('./screen.ts')).editType(type);
}

/** Adds the presets of these keys that are missing here, and gives the labels of those it added. Never fails. */
export async function _etEnablePackPresets(keys?: readonly string[] | null): Promise<string[]> {
  return keys?.length ? (await import('./screen.ts')).enablePresets(keys) : [];
}
