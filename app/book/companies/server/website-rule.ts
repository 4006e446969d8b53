import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { domOf } from '#core/shared/domain.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Company } from '../shared/company.ts';

/** What a write of an account leaves to set right. */
export interface Plan {
  patch: Partial<Company>;
  /** The site's domain now, and before. */
  domain: string;
  was: string;
  /** The site moved, so its logo may be another. */
  refetch: boolean;
}
export interface Needs {
  db: Pick<App['store'], 'get' | 'patch'>;
  refetch(table: string, id: string): Promise<unknown>;
  log: App['log'];
}

type Account = 'company' | 'partner';
const isAccount = (table: string): table is Account => table === 'company' || table === 'partner';

/** Keeps the two website fields of an account together; nothing for a new record, which is taken as it came. */
export function plan({ action, table, record, previous }: Write): Plan | undefined {
  if (!isAccount(table) || action === 'delete' || !previous) return undefined;
  const site = leadOf(record, previous);
  const was = domOf(previous.companyUrl) || domOf(previous.url);
  const refetch = site.moved && was !== '' && site.domain !== was;
  const patch: Partial<Company> = {
    ...site.patch,
    ...(refetch && { companyLogoTriedAt: '', companyLogoTriedDomain: '' }),
    ...(isLogoByHand(record, previous) && { companyLogoFrom: 'user', companyLogoDomain: '' }),
  };
  return Object.keys(patch).length ? { patch, domain: site.domain, was, refetch } : undefined;
}

/** Which of the two fields says where the site is, and what the other must take from it. */
function leadOf(record: AnyRecord, previous: AnyRecord): { domain: string; moved: boolean; patch: Partial<Company> } {
  const [shown, older] = [domOf(record.companyUrl), domOf(record.url)];
  const follow = { url: String(record.companyUrl ?? '').trim() };
  if (shown && shown !== domOf(previous.companyUrl)) return { domain: shown, moved: true, patch: older === shown ? {} : follow };
  if (older && older !== shown && older !== domOf(previous.url)) {
    return { domain: older, moved: true, patch: { companyUrl: String(record.url).trim() } };
  }
  return { domain: shown, moved: false, patch: shown && older && shown !== older ? follow : {} };
}

/** Another picture with the same origin: somebody put it there. */
function isLogoByHand(record: AnyRecord, previous: AnyRecord): boolean {
  const { companyLogo, companyLogoFrom, companyLogoDomain } = record;
  const isOther = Boolean(companyLogo && previous.companyLogo && companyLogo !== previous.companyLogo);
  const sameOrigin =
    (companyLogoFrom || '') === (previous.companyLogoFrom || '') && (companyLogoDomain || '') === (previous.companyLogoDomain || '');
  return isOther && sameOrigin && companyLogoFrom !== 'user' && Boolean(companyLogoFrom || companyLogoDomain);
}

/** The rule as a write hook. Its own write passes the hook again and finds nothing left to do. */
export function makeOnWrite({ db, refetch, log }: Needs): (write: Write) => Promise<Plan | null> {
  const atWork = new Set<string>();

  async function apply(write: Write, table: Account): Promise<Plan | null> {
    const { id } = write.record;
    const record = { ...(db.get(table, id) ?? write.record) };
    const found = plan({ ...write, record });
    if (!found) return null;
    await db.patch(table, id, found.patch);
    // The logo takes seconds, and the site may be corrected meanwhile.
    atWork.delete(`${table}:${id}`);
    const moved = `${found.was && ` (was ${found.was})`}${found.refetch ? '; fetching its logo' : ''}`;
    log(`[company] ${record.companyName || record.name || id}: website is now ${found.domain}${moved}`);
    if (found.refetch) await refetch(table, id).catch(() => {});
    return found;
  }
  return async function onWrite(write) {
    const { table, record } = write;
    const key = `${table}:${record.id}`;
    if (!isAccount(table) || !plan(write) || atWork.has(key)) return null;
    atWork.add(key);
    try {
      return await apply(write, table);
    } finally {
      atWork.delete(key);
    }
  };
}
