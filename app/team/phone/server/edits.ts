// What a phone changes on a record, by whichever door it comes.
import { storedKeys } from '#ai/tools/server/door.ts';
import { isAiProtected } from '#ai/tools/shared/protected-fields.ts';
import { companies } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { notes } from '#book/notes/server/door.ts';
import { fieldFormats, heirs } from '#book/records/server/door.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { App } from '#core/server/app.ts';
import { tokenHash } from '#core/server/http/secret.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import type { FieldConflict } from '../shared/log.ts';
import { phoneFields, type DealUpdate, type FieldEdit } from '../shared/near.ts';

const _DEVICE_EDITABLE: ReadonlySet<string> = new Set(['company', 'contact', 'note', 'activity', 'opportunity', 'lead']);

const asText = (value: unknown): string => (value && typeof value === 'object' ? JSON.stringify(value) : String(value ?? ''));
/** So much of a value stands in a conflict. */
export const longestKept = 300;
export const cut = (value: unknown): string => asText(value).slice(0, longestKept);

export interface Merged {
  id: string;
  applied: string[];
  conflicts: FieldConflict[];
  refused: string[];
}

/** Whoever has a direct line alone is shown with that as their phone, so that is the one which changes. */
function lineMeant(record: AnyRecord, numbers: unknown[]): string {
  return phoneFields.find((line) => record[line] && numbers.some((one) => asText(record[line]) === asText(one))) ?? 'phone';
}

/** A value lands only where the record still holds what the phone saw; what moved underneath stays, and is noted. */
export async function _deviceApplyEdit(app: App, edit: FieldEdit): Promise<Merged> {
  const { store, now, use } = app;
  const { entityType = '', entityId = '', fields, base = {}, capturedAt = '' } = edit;
  if (!entityType || !entityId) throw new Refusal('a record edit needs entityType and entityId');
  if (!_DEVICE_EDITABLE.has(entityType)) throw new Refusal(`this record type cannot be edited from a device: ${entityType}`);
  // The phone may not have heard of a merge yet.
  const id = use(heirs)(entityId);
  const record = store.get(tableName(entityType), id);
  if (!record) throw new Refusal('that record no longer exists here');
  const keyOf = storedKeys(app, entityType);
  const changes = new Map<string, unknown>();
  const [conflicts, refused]: [FieldConflict[], string[]] = [[], []];
  for (const [name, value] of Object.entries(fields)) {
    const seen = base[name] ?? base[keyOf(name)];
    const field = keyOf(name) === 'phone' ? lineMeant(record, [seen, value]) : keyOf(name);
    // What stands here already may be this very edit, sent again after its answer got lost.
    if (isAiProtected(field)) refused.push(field);
    else if ([seen, value].some((known) => asText(record[field]) === asText(known))) changes.set(field, value);
    else conflicts.push({ field, mine: cut(record[field]), theirs: cut(value), base: cut(seen) });
  }
  const read = use(fieldFormats).readTyped(entityType, Object.fromEntries(changes), record);
  if (typeof read === 'string') throw new Refusal(read);
  const written = { ...read, updatedByDevice: 'mobile' };
  if (changes.size) await store.patch(tableName(entityType), id, written, { onlyChanges: true });
  if (changes.has('company') && isJoined(entityType)) await use(companies).moveToNamed(entityType, [id]);
  if (conflicts.length) {
    const at = new Date(now()).toISOString();
    const conflictId = capturedAt ? `MCon-${tokenHash(JSON.stringify([id, capturedAt, fields])).slice(0, 8)}` : newId('MCon-');
    if (!store.get('mobile_conflict', conflictId))
      await store
        .put('mobile_conflict', { id: conflictId, entityType, entityId: id, conflicts, capturedAt, at, resolved: false })
        .catch(() => {});
  }
  return { id, applied: [...changes.keys()], conflicts, refused };
}

/** An amount with words around it is read by its digits, unless its points and commas may mean either. */
function amountIn(value: unknown): number {
  const text = String(value ?? '');
  return readAmount(text) ?? (/\d/.test(text) && !/[.,]/.test(text) ? Number(text.replace(/[^\d-]/g, '')) : NaN);
}

/** What does not read as a number or a day is passed over. */
function changesOf(deal: Opportunity, sent: DealUpdate): Partial<Opportunity> {
  const [stage, amount] = [sent.stage?.trim(), amountIn(sent.amount)];
  const [closeDate, nextStep] = [sent.closeDate?.slice(0, 10), sent.nextStep?.slice(0, 500).trim()];
  const isDay = closeDate !== undefined && /^(\d{4}-\d\d-\d\d)?$/.test(closeDate);
  return {
    ...(stage && stage !== deal.stage && { stage }),
    ...(amount >= 0 && amount !== amountIn(deal.amount) && { amount: String(amount) }),
    ...(isDay && closeDate !== (deal.closeDate ?? '').slice(0, 10) && { closeDate }),
    ...(nextStep !== undefined && nextStep !== (deal.nextStep ?? '').trim() && { nextStep }),
  };
}

/** The store notes the way of a deal's stages, under the name of the actor. */
export async function oppUpdate(app: App, sent: DealUpdate, actor = 'phone'): Promise<{ id: string; changed: string[]; unchanged?: true }> {
  const id = app.use(heirs)((sent.id || sent.oppId || '').trim());
  if (!id) throw new Refusal('no deal named');
  const deal = app.store.get('opportunity', id);
  if (!deal) throw new Refusal('no such deal');
  const changes = changesOf(deal, sent);
  const changed = Object.keys(changes);
  if (!changed.length) return { id, changed, unchanged: true };
  const outcome = /closed[\s_-]*(won|lost)/i.exec(changes.stage ?? '')?.[1]?.toLowerCase();
  const stamp = outcome && `${outcome}At`;
  const ended = stamp && !firstText(deal, stamp) && { [stamp]: new Date(app.now()).toISOString() };
  await app.store.patch('opportunity', id, { ...changes, ...ended }, { actor });
  if (changes.stage) {
    const text = `Stage moved from ${deal.stage || '—'} to ${changes.stage} from your phone.`;
    // The deal has moved, also where its note can't be written.
    await app
      .use(notes)
      .addNoteToEntity('opportunity', id, { kind: 'stage_change', channel: 'system', system: true, noteType: 'info', text })
      .catch(() => {});
  }
  return { id, changed };
}
