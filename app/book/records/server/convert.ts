import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { isTableName, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { convertRecord, isPartner, person, shape } from '../shared/convert.ts';
import { displayName } from '../shared/record-name.ts';
import { customTypes } from './door.ts';
import { makeReferenceScan, retyped } from './merge/references.ts';
import { recordType } from './record-type.ts';

const why = { reason: 'converted' };

interface Conversion {
  from: string;
  to: TableName;
  id: string;
  name: string;
}

/** What named a partner that is an ordinary account now. A deal that it brought to a customer goes on naming it. */
function asAccount(table: string, row: AnyRecord, id: string, name: string): Partial<AnyRecord> {
  if (table === 'email_rule') return row['kind'] === 'partner' ? { kind: undefined } : {};
  if (row['partnerId'] !== id || (table !== 'contact' && table !== 'opportunity')) return {};
  if (row['companyId']) return { partnerId: undefined };
  return { companyId: id, company: name, partnerId: undefined, partnerName: undefined };
}

/** The fields of another record that change with the conversion. Notes, tasks and mail name any account by `companyId`. */
function changesOf(table: string, row: AnyRecord, { from, to, id, name }: Conversion): Partial<AnyRecord> {
  const refiled = retyped(row, { id, from, to });
  // Whoever stood under a company stands under none now.
  if (from === 'company' && table === 'company' && row['parentCompanyId'] === id) return { ...refiled, parentCompanyId: '' };
  if (isPartner(from) && to === 'company') return { ...refiled, ...asAccount(table, row, id, name) };
  if (from !== 'company' || row['companyId'] !== id) return refiled;
  if (table === 'contact') return { ...refiled, ...person({ id: row.id }, to, id, name), companyId: undefined };
  if (table === 'opportunity') {
    const partner = isPartner(to) && !row['partnerId'] && { partnerId: id, partnerName: name };
    return { ...refiled, ...partner, companyId: undefined, company: undefined };
  }
  return table === 'email_rule' && isPartner(to) && !row['kind'] ? { kind: 'partner' } : refiled;
}

/** The old record goes last, so a conversion that stops half-way is finished by asking again. */
async function convert(app: App, record: AnyRecord, from: TableName, to: TableName): Promise<void> {
  const { store } = app;
  const { id } = record;
  const name = displayName(from, record);
  // It is new to colleagues, and this user's: whose company it was hears of it as everybody does.
  await store.put(to, shape({ ...record, name, syncedFromInstall: undefined }, to), why);
  for await (const { table, id: at } of makeReferenceScan(app, [id])()) {
    const row = at === id ? null : store.get(table, at);
    const changes = row ? changesOf(table, row, { from, to, id, name }) : {};
    if (!Object.keys(changes).length) continue;
    await store.patch(table, at, changes, why);
    // Who loses the account's id loses its link with it, and stays linked all the same.
    if ('companyId' in changes) await store.link(id, at);
    await pause();
  }
  await store.remove(from, id, why);
}

const accounts = ['company', 'partner'] as const;

/** What a colleague filed under an account, while another turned that into a partner or back into a company, follows. */
async function refile({ store }: App, id: string): Promise<void> {
  const [to, both] = accounts.filter((type) => store.get(type, id));
  if (!to || both) return;
  const from = to === 'partner' ? 'company' : 'partner';
  const name = displayName(to, store.get(to, id) ?? {});
  for (const table of ['contact', 'opportunity'] as const) {
    for (const row of await store.find(table, from === 'company' ? { companyId: id } : { partnerId: id })) {
      const changes = changesOf(table, { ...row }, { from, to: tableName(to), id, name });
      if (Object.keys(changes).length) await store.patch(table, row.id, changes, { ...why, actor: 'system' });
    }
  }
}

/** The account and what is filed under it may come in either order. */
export function followConversion({ action, table, record, previous, actor }: Write, app: App): void {
  if (actor !== 'sync') return;
  const isAccount = accounts.some((type) => type === table) && action !== 'update';
  const isFiled = (table === 'contact' || table === 'opportunity') && action !== 'delete';
  const named = (['companyId', 'partnerId'] as const).flatMap((field) => {
    const id = String(record[field] ?? '');
    return id && id !== previous?.[field] && !app.store.get(field === 'companyId' ? 'company' : 'partner', id) ? id : [];
  });
  for (const id of isAccount ? [record.id] : isFiled ? named : [])
    app.after(`what was filed under ${id}, which is of another type now`, 0, () => refile(app, id));
}

export const answerConvert: Answered = answer(
  convertRecord,
  { fromType: recordType, id: z.string(), toType: z.string() },
  async ({ fromType: from, id, toType }, app) => {
    const [to, known] = [toType.trim().toLowerCase(), app.use(customTypes)._svTypeKnown];
    if (!isTableName(to) || from === to || !known(from) || !(isPartner(to) || known(to)))
      return refuse(400, 'A record can only become one of another type of the book.');
    const record = app.store.get(from, id);
    if (!record) return refuse(404, 'That record is not on file any more.');
    await convert(app, record, from, to);
    return { ok: true, type: to, id };
  },
);
