import type { App } from '#core/server/app.ts';
import { companies, partnerIndex } from '#book/companies/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { keptRecords } from '#team/sync/server/door.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import { text } from './values.ts';

/** Names accounts, and finds them by the names that the feed gives. */
export interface Accounts {
  nameOf(id: unknown): string;
  idOf(name: string): string;
  /** The account of an entry by its name here; the entry may bear an older one. */
  nowCalled(entry: TeamEntry): string;
  isWork(id: unknown): boolean;
  /** Whether a record may be told of. Only what others will read leaves anything out: all that the user keeps to themselves. */
  isTold(record: object): boolean;
}

export const aboutFields = ['id', 'companyId', 'partnerId', 'entityId', 'contactId', 'opportunityId'] as const;

export async function accountsOf(app: App, forOthers = false): Promise<Accounts> {
  const { store, use } = app;
  const [index, partners, sideOf] = await Promise.all([use(companies).index(), partnerIndex(store), use(wall)._wallSideMap()]);
  const kept = forOthers ? await keptRecords(app) : new Set<string>();
  const names = new Map<string, string>();
  const named = (table: 'company' | 'partner', id: string): Named => store.findLiteIds(table, ['name', 'companyName'], [id])[0];
  const idOf = (name: string): string => (name && (index.named(name) ?? partners.named(name))) || '';
  function nameOf(id: unknown): string {
    const key = text(id);
    if (!key) return '';
    const known = names.get(key) ?? (firstName(named('company', key)) || firstName(named('partner', key)));
    names.set(key, known);
    return known;
  }
  return {
    idOf,
    nameOf,
    nowCalled: ({ account, entityRef: { company = '' } }) => nameOf(idOf(account || company)) || company,
    isWork: (id) => sideOf(text(id)) !== 'life',
    isTold(record) {
      const { teamSyncOff, ...fields } = record as Partial<Record<string, unknown>>;
      return !forOthers || (!teamSyncOff && !aboutFields.some((field) => kept.has(text(fields[field]))));
    },
  };
}
type Named = { name?: unknown; companyName?: unknown } | undefined;
const firstName = (row: Named): string => text(row?.name) || text(row?.companyName);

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
