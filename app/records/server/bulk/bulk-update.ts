import { contactStatusOf } from '#contacts/shared/contact-status.ts';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Table } from '#core/shared/records.ts';
import type { BulkResult, BulkUpdate } from '../../shared/bulk-routes.ts';
import { CANONICAL_FIELDS_BY_TYPE } from '../../shared/canonical-fields.ts';
import { fieldsOf, isProtected, labelOf } from '../../shared/columns.ts';
import { columns, customTypes } from '../door.ts';
import { addedFields } from '../columns/available-fields.ts';

/** What the page of one contact changes in the same way. */
const alsoOfContacts = ['status', 'textConsent'];
/** Set by the store, or by moving a record to another account or person. */
const keptByApp = new Set(['createdAt', 'updatedAt', 'companyId', 'contactId', 'partnerId']);

/** Why a field can't be changed on many records at once; empty when it can. */
export function whyNot(app: App, type: Table, field: string): string {
  const own = app.use(customTypes).all().get(type)?.fields ?? fieldsOf(CANONICAL_FIELDS_BY_TYPE, type) ?? app.use(columns).getEntityAvailableFields(type);
  const writable = [...own, ...addedFields(app, type), ...(type === 'contact' ? alsoOfContacts : [])];
  if (isProtected(field) || keptByApp.has(field)) return `${labelOf(field)} is kept by the app and can't be changed on many records at once.`;
  return writable.includes(field) ? '' : `${labelOf(field)} is no field of this type: add it in the Field Manager first.`;
}

/** The value as it is stored; undefined for one that the field doesn't know. */
export function checkedValue({ type, field, mode, value }: BulkUpdate): string | undefined {
  if (mode === 'clear') return '';
  return type === 'contact' && field === 'status' ? contactStatusOf(value) : value;
}

/** One record after another; one that fails stops none of the others. */
export async function updateEach({ store }: App, type: Table, ids: readonly string[], change: { [field: string]: string }): Promise<BulkResult> {
  const results: BulkResult['results'] = [];
  for (const id of ids) {
    const written = await store.patch(type, id, change, { reason: 'bulk-update' }).catch((error: Error) => error);
    if (written instanceof Error) results.push({ ok: false, error: written.message });
    else results.push(written ? { ok: true } : { ok: false, error: 'This record was not found.' });
    const due = pause();
    if (due) await due;
  }
  const succeeded = results.filter(({ ok }) => ok).length;
  return { ok: true, total: ids.length, succeeded, failed: ids.length - succeeded, results };
}
