import { on } from '#core/page/handlers.ts';
import { isProtected } from '#book/records/shared/columns.ts';
import { loadTypeDefinitions } from '../type-definitions.ts';
import { definitionOf } from './field-keys.ts';

const ownKeys: ReadonlySet<string> = new Set([
  'id',
  'cardId',
  'createdAt',
  'updatedAt',
  'entityType',
  'entityId',
  '_pendingConfirm',
  'hiddenFields',
  '_hiddenFields',
  'links',
  'name',
  'nam',
]);

/** Adds fields to the type of the open record, and chooses which its records' cards show. */
export async function _ceDvManageFieldsFromEngine(): Promise<void> {
  const { type, record } = on._entityDetailState ?? {};
  if (!type || !record) return void on.showToast({ kind: 'warning', title: 'Open a record first' });
  await loadTypeDefinitions();
  const { fields: own = ['name'], hiddenFields = [] } = definitionOf(type) ?? {};
  const fields = [...new Set([...own, ...(on._fmFields[type] ?? [])])];
  const declared = new Set(fields.map((key) => key.toLowerCase()));
  const recordOnly = Object.keys(record).filter((key) => {
    const value = record[key];
    if (ownKeys.has(key) || isProtected(key)) return false;
    return !declared.has(key.toLowerCase()) && value !== '' && ['string', 'number', 'boolean'].includes(typeof value);
  });
  const hidden = new Set([...hiddenFields, ...(on._hiddenCardFields?.[type] ?? [])]);
  on._ceDvManageFields({ type, fields, hidden, recordOnly });
}
