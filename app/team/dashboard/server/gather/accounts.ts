import type { App } from '#core/server/app.ts';
import { companies } from '#book/companies/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { text } from './values.ts';

/** Names accounts, and finds them by the names that the feed gives. */
export interface Accounts {
  nameOf(id: unknown): string;
  idOf(name: string): string;
  isWork(id: unknown): boolean;
}
export async function accountsOf({ store, use }: App): Promise<Accounts> {
  const [index, sideOf] = await Promise.all([use(companies).index(), use(wall)._wallSideMap()]);
  const names = new Map<string, string>();
  return {
    idOf: (name) => (name && index.named(name)) || '',
    isWork: (id) => sideOf(text(id)) !== 'life',
    nameOf(id) {
      const key = text(id);
      if (!key) return '';
      const known = names.get(key) ?? firstName(store.findLiteIds('company', ['name', 'companyName'], [key])[0]);
      names.set(key, known);
      return known;
    },
  };
}
const firstName = (row: { name?: unknown; companyName?: unknown } | undefined): string => text(row?.name) || text(row?.companyName);

/** The account that a call is filed under, and the name that shows beside its link. */
export function _tsCallCompanyRef(
  accounts: Pick<Accounts, 'nameOf' | 'idOf'>,
  call: { companyId?: unknown; company?: unknown; companyName?: unknown },
  companyOf: () => string,
): { id: string; name: string } {
  const own = accounts.nameOf(call.companyId);
  if (own) return { id: text(call.companyId), name: own };
  const named = text(call.company).trim() || text(call.companyName).trim();
  if (named) return { id: accounts.idOf(named), name: named };
  const id = companyOf();
  const name = accounts.nameOf(id);
  return name ? { id, name } : { id: '', name: '' };
}
