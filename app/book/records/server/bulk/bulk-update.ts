import { companies } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
import { contactStatusOf, liftsOptOut } from '#book/contacts/shared/contact-status.ts';
import type { Standing } from '#book/deals/shared/deal-routes.ts';
import { closesDeal, stoodBefore } from '#book/deals/shared/stages.ts';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { BulkResult, BulkUpdate, CloseReasons } from '../../shared/bulk-routes.ts';
import { CANONICAL_FIELDS_BY_TYPE } from '../../shared/canonical-fields.ts';
import { fieldsOf, isCounted, isProtected, labelOf, STAMPS } from '../../shared/columns.ts';
import { readRef, setRef } from '../../shared/ref-routes.ts';
import { columns, customTypes, fieldFormats } from '../door.ts';
import { refNamed } from '../links/point-refs.ts';
import { addedFields } from '../columns/available-fields.ts';
import { changedUnder, typedValue } from '../typed-value.ts';

/** What the page of one contact changes in the same way. */
const alsoOfContacts = ['status', 'textConsent', 'textConsentAt'];
/** Set by the store, or by moving a record to another account or person. */
const keptByApp = new Set([...STAMPS, 'companyId', 'contactId', 'partnerId']);

const isKept = (type: Table, field: string): boolean => isProtected(field) || keptByApp.has(field) || isCounted(type, field);

const setElsewhere = (app: App): ReadonlySet<string> => new Set(app.gather('setElsewhere').flatMap((named) => named(app)));

/** The fields that can be changed on many records at once. */
export function bulkFields(app: App, type: Table): string[] {
  const own =
    app.use(customTypes).all().get(type)?.fields ??
    fieldsOf(CANONICAL_FIELDS_BY_TYPE, type) ??
    app.use(columns).getEntityAvailableFields(type);
  const elsewhere = setElsewhere(app);
  const all = [...own, ...addedFields(app, type), ...(type === 'contact' ? alsoOfContacts : [])];
  return all.filter((field) => !isKept(type, field) && !elsewhere.has(field));
}

/** Why a field can't be changed on many records at once; empty when it can. */
export function whyNot(app: App, type: Table, field: string): string {
  if (isKept(type, field)) return `${labelOf(field)} is kept by the app and can’t be changed on many records at once.`;
  if (setElsewhere(app).has(field))
    return `${labelOf(field)} is set by your organization: what you change here would stay on this computer.`;
  return bulkFields(app, type).includes(field) ? '' : `${labelOf(field)} is no field of this type: add it in the Field Manager first.`;
}

/** The value as it is stored; undefined for one that the field doesn't know. */
export function checkedValue({ type, field, mode, value }: BulkUpdate): string | undefined {
  if (mode === 'clear') return '';
  return type === 'contact' && field === 'status' ? contactStatusOf(value) : value;
}

/** Gives the reason why a record kept its value; empty when it took the new one. */
async function updateOne(
  { store, now, use }: App,
  type: Table,
  id: string,
  asked: string,
  value: unknown,
  why: CloseReasons,
): Promise<string> {
  const record = store.get(type, id) as AnyRecord | null;
  if (!record) return 'This record was not found.';
  const field = changedUnder(type, record, asked);
  const typed = typeof value === 'string' ? typedValue(record[field], value) : value;
  if (typed === undefined) return `${labelOf(field)} is more than a text: change it on the record’s page.`;
  // What its own page refuses, such as an empty name.
  const read = use(fieldFormats).readTyped(type, { [field]: typed }, record);
  if (typeof read === 'string') return read;
  if (type === 'contact' && liftsOptOut(record, { [field]: typed }).length) return 'They opted out: only their own page lifts that.';
  const closed = closesDeal(type, field, record[field], typed) && {
    ...why,
    ...(why.closeReason && { closeReasonAt: new Date(now()).toISOString() }),
  };
  return store.patch(type, id, { [field]: typed, ...closed }, { reason: 'bulk-update' }).then(
    () => '',
    (error: Error) => error.message,
  );
}

/** A field that names another record is joined to it, as on the record's own page. */
async function pointOne({ api }: App, type: Table, id: string, field: string, reference: string): Promise<string> {
  const [refType, refId] = readRef(reference) ?? [];
  const answer = await api(setRef, { entityType: type, entityId: id, key: field, ...(refType && { refType, refId }) });
  return answer.ok ? '' : answer.error;
}

/** What a field of a record holds, as somebody would type it; undefined for what is more than a text. */
function heldAs({ store }: App, type: Table, id: string, asked: string): string | undefined {
  const record = store.get(type, id) as AnyRecord | null;
  const held = record?.[changedUnder(type, record, asked)] ?? '';
  return typeof held === 'string' || typeof held === 'number' ? String(held) : undefined;
}

/** Tells after a change of a deal's stage where the deal stood; nothing for any other change. */
function standingBefore({ store }: App, type: Table, id: string, field: string): () => Standing | undefined {
  const deal = type === 'opportunity' && field === 'stage' ? store.get('opportunity', id) : null;
  return () => (deal ? stoodBefore(deal, store.get('opportunity', id)?.stage) : undefined);
}

/** One record after another; one that fails stops none of the others. */
export async function updateEach(
  app: App,
  type: Table,
  ids: readonly string[],
  field: string,
  value: unknown,
  why: CloseReasons = {},
): Promise<BulkResult> {
  const results: BulkResult['results'] = [];
  const reference = await refNamed(app, type, field, value);
  for (const id of ids) {
    const was = reference === undefined ? heldAs(app, type, id, field) : undefined;
    const standing = standingBefore(app, type, id, field);
    const error =
      reference === undefined ? await updateOne(app, type, id, field, value, why) : await pointOne(app, type, id, field, reference);
    const stood = standing();
    results.push(error ? { ok: false, error } : { ok: true, ...(was !== undefined && { was }), ...(stood && { stood }) });
    const due = pause();
    if (due) await due;
  }
  if (field === 'company' && isJoined(type)) await app.use(companies).moveToNamed(type, ids);
  const succeeded = results.filter(({ ok }) => ok).length;
  return { ok: true, total: ids.length, succeeded, failed: ids.length - succeeded, results };
}
