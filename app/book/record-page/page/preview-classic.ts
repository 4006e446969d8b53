import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { readRecord } from './reload.ts';

/** What the page held, with what is stored over it wherever something is. */
async function withStored(type: string, id: string, held: Fields): Promise<Fields> {
  const stored = id ? ((await readRecord(type, id)) ?? {}) : {};
  return { ...held, ...Object.fromEntries(Object.entries(stored).filter(([, value]) => value !== null)) };
}

async function preview(type: string, id: string, record: Fields, otherwise: string): Promise<void> {
  const own = firstText(record, 'id') || id;
  const name = firstText(record, 'name') || otherwise || own;
  await on.renderEntityDetail(type, own, { ...record, id: own, name } as AnyRecord);
}

/** Shows the contact of the older contact page as a board of cards. */
export async function _previewContactOnEngine(): Promise<void> {
  const held = on.currentContactDetail;
  if (!held) return;
  const id = firstText(held, 'id', 'contactId', 'email');
  const record = await withStored('contact', id, held);
  const person = personName(record);
  await preview('contact', id, record, person || firstText(record, 'email'));
}

/** Shows the company of the older company page as a board of cards. */
export async function _previewCompanyOnEngine(): Promise<void> {
  const held = on.currentCompany;
  if (!held) return;
  const id = firstText(held, 'companyId', 'id', 'name');
  await preview('company', id, await withStored('company', id, held), firstText(held, 'name'));
}
