import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { singularInSentence } from '../../shared/type-label.ts';
import { _etShowPickerModal } from '../bulk/picker.ts';
import { _getSelectionForType } from '../grid/selection.ts';
import { customDefinition, customType } from './state.ts';

const kinds = [
  { key: 'company', label: 'Companies…', plural: 'companies', page: 'companies' },
  { key: 'contact', label: 'Contacts…', plural: 'contacts', page: 'allcontacts' },
] as const;

/** Leads to the records that can go into the ticked list; there the list is offered first. */
export function _ceAddRecordsToSelected(): void {
  const type = customType();
  const singular = customDefinition() ? singularInSentence(type, customDefinition() ?? undefined) : 'record';
  const { ids, items } = _getSelectionForType(type);
  const [list] = items;
  if (ids.length !== 1 || !list)
    return void showToast({ kind: 'info', title: 'Pick one', msg: `Tick exactly one ${singular} to add records into.` });
  const name = String(list['name'] || list['ListName'] || list.id);
  const says = `Pick what to add. They are linked to this ${singular} and appear in its Related Records.`;
  _etShowPickerModal(`Add records to ${name}`, says, kinds, ({ plural, page }) => {
    on._zvAddToListTarget = { id: list.id, name };
    showToast({ kind: 'info', title: `Pick the ${plural}`, msg: `Tick the rows you want, then press "+ Add to list" and choose ${name}.` });
    void on.goPanel(page);
  });
}
