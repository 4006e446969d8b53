import { ask } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { recordLinks } from '../../shared/link-routes.ts';
import { relatedIds } from '../../shared/related-ids.ts';
import { _etGatherEntityRecordOptions, type RecordOption } from '../bulk/record-options.ts';
import { _etShowPickerModal } from '../bulk/picker.ts';
import { _entityRelFilter, _entityRenderOpts, idOf } from '../grid/state.ts';
import { wordFor } from '../types.ts';
import { drawAgain, rowsWith } from './list.ts';

const idFields = ['companyId', 'contactId', 'partnerId', 'accountId', 'parentId'];
const nameFields = ['company', 'companyName', 'accountName'];

/** Lets the user choose a record whose own the grid then shows. */
export async function _etOpenRelFilter(type: string): Promise<void> {
  const options = await _etGatherEntityRecordOptions();
  if (!options.length) return void showToast('No entity records to filter by yet.');
  _etShowPickerModal(
    `Filter ${wordFor(type, 2)} by relationship`,
    `Show only the ${wordFor(type, 2)} that are linked to the record you choose.`,
    options,
    (option) => _etApplyRelFilter(type, option),
  );
}

function namesTarget(row: AnyRecord, { id, label }: RecordOption): boolean {
  return idFields.some((field) => row[field] && row[field] === id) || (label !== '' && nameFields.some((field) => row[field] === label));
}

/** The rows that are linked to the record, name it in a field, or belong to the account it shares. */
async function relatedTo(type: string, target: RecordOption): Promise<Set<string>> {
  const links = await ask(recordLinks, { id: target.id });
  if (!links.ok) throw new Error(links.error);
  const ids = new Set(links.links.filter(({ id, entityType }) => id && (!entityType || entityType === type)).map(({ id }) => id));
  const idField = _entityRenderOpts[type]?.idField;
  const rows = await rowsWith(type, [...idFields, ...nameFields]).catch(() => []);
  for (const row of rows) if (namesTarget(row, target)) ids.add(idOf(row, idField));
  const shared = isTableName(type) ? await ask(relatedIds, { targetId: target.id, type }) : undefined;
  if (shared?.ok) for (const id of shared.ids) if (id) ids.add(id);
  return ids;
}

export async function _etApplyRelFilter(type: string, option: RecordOption): Promise<void> {
  const { id: targetId, type: targetType, label: targetLabel } = option;
  try {
    const ids = await relatedTo(type, option);
    _entityRelFilter[type] = { targetId, targetType, targetLabel, ids };
    await drawAgain(type);
    if (!ids.size) showToast(`No ${wordFor(type, 2)} are linked to "${targetLabel}"`);
  } catch (error) {
    showToast({ kind: 'error', title: `Error: ${(error as Error).message}` });
  }
}

export async function _etClearRelFilter(type: string): Promise<void> {
  delete _entityRelFilter[type];
  await drawAgain(type);
}
