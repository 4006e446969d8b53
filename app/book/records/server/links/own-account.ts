import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Incoming, Store } from '#core/server/store.ts';
import { isTableName, tableName, type AnyRecord } from '#core/shared/records.ts';
import { isAccount } from '../../shared/entity-type.ts';
import { firstText } from '../../shared/first-text.ts';
import { isRefType, readRef } from '../../shared/ref-routes.ts';
import { saysWhose, type TypeDefinition } from '../../shared/type-definition.ts';
import { customTypes } from '../door.ts';

/** The fields by which a record of a type that the app doesn't bring may name its account. */
function namingFields(definition: TypeDefinition | undefined): string[] {
  const { type = '', fields = [], fieldTypes = {} } = definition ?? {};
  if (!definition || isAccount(type) || fields.includes('companyId')) return [];
  return fields.filter((field) => isRefType(fieldTypes[field]) && saysWhose(definition, field));
}

/** The account that a record names, or that of the first record that it names: a visit to a machine is one to the machine's owner. */
function accountNamed({ get }: Pick<Store, 'get'>, record: AnyRecord, fields: readonly string[]): string {
  const named = fields.flatMap((field) => {
    const [type = '', id = ''] = readRef(record[`${field}Ref`]) ?? [];
    return id && isTableName(type) ? [{ type, id }] : [];
  });
  const account = named.find(({ type }) => type === 'company') ?? named.find(({ type }) => isAccount(type));
  const others = named.filter(({ type }) => type !== 'contact').map(({ type, id }) => firstText(get(type, id) ?? {}, 'companyId'));
  return account?.id ?? others.find(Boolean) ?? '';
}

/**
 * In place: a record of the user's own type belongs to the account that it names, as a deal does. Its tasks stand there
 * too, and it reaches no colleague whom the account doesn't reach.
 */
export function placeAtAccount({ table, record, previous }: Incoming, { use, store }: App): void {
  const fields = namingFields(use(customTypes).all().get(table));
  if (!fields.length) return;
  const account = accountNamed(store, record, fields);
  if (account) record['companyId'] = account;
  else if (previous && record['companyId'] && record['companyId'] === accountNamed(store, previous, fields)) record['companyId'] = '';
}

/** Records from before their type said what its fields hold, or from an older version of the app. */
export async function placeAllAtAccounts(app: App): Promise<void> {
  for (const definition of app.use(customTypes).all().values()) {
    const fields = namingFields(definition);
    const type = tableName(definition.type);
    if (!fields.length) continue;
    const rows: AnyRecord[] = [];
    const read = ['companyId', ...fields.map((field) => `${field}Ref`)];
    await eachInSteps(await app.store.findLiteSoon(type, read), (row) => {
      if (!firstText(row, 'companyId') && accountNamed(app.store, row, fields)) rows.push(row);
    });
    for (const { id } of rows) {
      await app.store.patch(type, id, {}, { actor: 'system', reason: 'account' });
      const due = pause();
      if (due) await due;
    }
  }
}
