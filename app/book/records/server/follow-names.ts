import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { findByIds } from './links/find-by-id.ts';
import { firstText } from '../shared/first-text.ts';
import { displayName } from '../shared/record-name.ts';

const nameOf = (table: string, record: object): string => displayName(table, record);
const emailOf = (_: string, record: object): string => firstText(record, 'email');

interface Copy {
  of: string;
  on: string;
  idField: string;
  field: string;
  read(table: string, record: object): string;
}
const copy = (of: string, on: string, idField: string, field: string, read = nameOf): Copy => ({ of, on, idField, field, read });

/** What of a record stands beside its id on others, so that their lists need no second table. */
const copies: readonly Copy[] = [
  copy('company', 'contact', 'companyId', 'company'),
  copy('company', 'opportunity', 'companyId', 'company'),
  copy('company', 'lead', 'companyId', 'company'),
  copy('company', 'transcript', 'companyId', 'company'),
  copy('company', 'psi_audit', 'companyId', 'companyName'),
  copy('contact', 'opportunity', 'contactId', 'contactName'),
  copy('contact', 'opportunity', 'contactId', 'contactEmail', emailOf),
  copy('partner', 'contact', 'partnerId', 'partnerName'),
  copy('partner', 'contact', 'partnerId', 'company'),
  copy('partner', 'opportunity', 'partnerId', 'partnerName'),
  copy('partner', 'work_zone', 'partnerId', 'partnerName'),
  copy('followup', 'scheduled_email', 'followupId', 'followupName'),
  ...['company', 'contact', 'opportunity', 'partner'].map((of) => copy(of, 'prospect_room', 'entityId', 'entityName')),
];

/** What a record of `on` says of `record`, where these of its fields name that: by its id, or by a reference beside a name. */
export function copiesOf(on: string, pointing: object, { type, record }: { type: string; record: AnyRecord }): { [field: string]: string } {
  const named = copies.filter((one) => one.on === on && one.of === type && firstText(pointing, one.idField) === record.id);
  const own = named.flatMap(({ field, read }) => (read(type, record) ? [[field, read(type, record)]] : []));
  const name = displayName(type, record);
  const referring = Object.entries(pointing).flatMap(([key, value]) =>
    value === `${type}:${record.id}` && key.endsWith('Ref') ? key.slice(0, -3) : [],
  );
  return Object.fromEntries([...own, ...(name ? referring.map((field) => [field, name]) : [])]);
}

/** Gives a renamed record its new name, and a person's deals their new address, wherever these are copied. */
export async function followName({ table, record, previous }: Write, { store }: App): Promise<void> {
  if (!previous) return;
  for (const { on, idField, field, read } of copies.filter(({ of, read }) => of === table && read(of, record) !== read(of, previous))) {
    for (const { id } of await store.find(tableName(on), { [idField]: record.id })) {
      // Read anew each time: either record may have changed while the others were written.
      const now = read(table, store.get(tableName(table), record.id) ?? {});
      const holder: AnyRecord | null = store.get(tableName(on), id);
      if (now && holder?.[idField] === record.id && holder[field] !== now)
        await store.patch(tableName(on), id, { [field]: now }, { actor: 'system', reason: 'renamed' });
      await pause();
    }
  }
  if (displayName(table, record) === displayName(table, previous)) return;
  // What names it by a reference is linked with it.
  for (const { type, record: holder } of findByIds(store, store.getLinked(record.id)).values()) {
    const now: AnyRecord | null = store.get(tableName(table), record.id);
    const names = now ? Object.entries(copiesOf(type, holder, { type: table, record: now })) : [];
    const changed = names.filter(([field, name]) => typeof holder[field] === 'string' && holder[field] !== name);
    if (changed.length) await store.patch(type, holder.id, Object.fromEntries(changed), { actor: 'system', reason: 'renamed' });
    await pause();
  }
}
