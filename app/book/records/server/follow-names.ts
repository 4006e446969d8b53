import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { displayName } from '../shared/record-name.ts';

/** Where the name of a record stands beside its id on others, so that their lists need no second table. */
const copies: readonly (readonly [of: string, on: string, idField: string, nameField: string])[] = [
  ['company', 'contact', 'companyId', 'company'],
  ['company', 'opportunity', 'companyId', 'company'],
  ['contact', 'opportunity', 'contactId', 'contactName'],
  ['partner', 'contact', 'partnerId', 'partnerName'],
  ['partner', 'opportunity', 'partnerId', 'partnerName'],
];

/** Gives a renamed record its new name wherever it is copied. */
export async function followName({ table, record, previous }: Write, { store }: App): Promise<void> {
  const places = copies.filter(([of]) => of === table);
  if (!places.length || !previous || displayName(table, record) === displayName(table, previous)) return;
  for (const [, on, idField, nameField] of places) {
    for (const { id } of await store.find(tableName(on), { [idField]: record.id })) {
      // Read anew each time: either record may have changed while the others were written.
      const name = displayName(table, store.get(tableName(table), record.id) ?? {});
      const holder: AnyRecord | null = store.get(tableName(on), id);
      if (name && holder?.[idField] === record.id && holder[nameField] !== name)
        await store.patch(tableName(on), id, { [nameField]: name }, { actor: 'system', reason: 'renamed' });
      await pause();
    }
  }
}
