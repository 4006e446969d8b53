// Which account a record belongs to, and on which side of the wall between work and life that stands.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { Side } from '#mail/mailbox/shared/mailbox-side.ts';

const rememberedMs = 60_000;
const mostRemembered = 20_000;
/** What shows that business is done with a company. */
const evidence = new Set(['contact', 'opportunity', 'lead']);

export interface CompanySides {
  /** Throws when the side can't be told; empty for a company that stands on both, or is not on file. */
  sideOf(companyId: string): Side | '';
  /** Empty also for a company whose side can't be told. */
  _tsSideOfCompany(companyId: string): Side | '';
  /** A company that was written, or got its first record, may have changed its side. */
  noteWrite(write: Write): void;
}
export const companySides: Service<CompanySides> = service('the sides of accounts');

/** Every journalled write asks, an import's thousands too. */
export function makeCompanySides({ use, now, log }: App): CompanySides {
  const known = new Map<string, { side: Side | ''; at: number }>();
  function sideOf(id: string): Side | '' {
    const kept = known.get(id);
    if (kept && now() - kept.at < rememberedMs) return kept.side;
    const side = use(wall)._sideOf(id);
    if (known.size >= mostRemembered) known.clear();
    known.set(id, { side, at: now() });
    return side;
  }
  return {
    sideOf,
    _tsSideOfCompany(id) {
      try {
        return id ? sideOf(id) : '';
      } catch (error) {
        log(`[teamsync] the side of an account can’t be told: ${reasonOf(error)}`);
        return '';
      }
    },
    noteWrite({ table, record, action }) {
      if (table === 'company' || table === 'partner') known.delete(record.id);
      else if (table === 'email_rule') known.clear();
      else if (evidence.has(table)) {
        const id = text(record['companyId']);
        if (action === 'delete' || known.get(id)?.side !== 'work') known.delete(id);
      }
    },
  };
}

const text = (value: unknown): string => (typeof value === 'string' ? value : '');

export function _rsCompanyOf(table: string, record: AnyRecord): string {
  if (table === 'company') return record.id;
  return text(record['companyId']) || (record['entityType'] === 'company' ? text(record['entityId']) : '');
}

function stored({ store }: App, type: unknown, id: unknown): AnyRecord | null {
  return typeof type === 'string' && isTableName(type) && id ? store.get(type, text(id)) : null;
}

/** The company of a contact, or of the record that type and id name; empty when there is none. */
export function _tsCompanyFor(app: App, contactId: unknown, entityType?: unknown, entityId?: unknown): string {
  const contact = stored(app, 'contact', contactId);
  if (contact?.['companyId']) return text(contact['companyId']);
  const record = stored(app, entityType, entityId);
  if (!record) return '';
  return _rsCompanyOf(String(entityType), record) || text(stored(app, 'contact', record['contactId'])?.['companyId']);
}

export interface Root {
  type: string;
  rec: AnyRecord;
}

/** The account that a record belongs to, which decides whom it reaches; the record itself where there is none. */
export function _rsRootOf(app: App, type: string, rec: AnyRecord, passed: ReadonlySet<string> = new Set()): Root {
  if (type === 'company') return { type, rec };
  const company = stored(app, 'company', _rsCompanyOf(type, rec));
  if (company) return { type: 'company', rec: company };
  const seen = new Set([...passed, `${type}:${rec.id}`]);
  const parents = [rec['entityType'] !== type && [rec['entityType'], rec['entityId']], type !== 'contact' && ['contact', rec['contactId']]];
  for (const parent of parents) {
    if (!parent || seen.has(parent.join(':'))) continue;
    const found = stored(app, ...(parent as [unknown, unknown]));
    if (found) return _rsRootOf(app, String(parent[0]), found, seen);
  }
  return { type, rec };
}

export const nameOfAccount = (app: App, companyId: string): string => {
  const company = stored(app, 'company', companyId) ?? stored(app, 'partner', companyId);
  return text(company?.['name']) || text(company?.['companyName']);
};

export type SideOf = (companyId: string) => Side | '';

/** Whether a record may leave at all: nothing of a personal account does. Throws when that can't be told. */
export function _rsSideOk(app: App, table: Table | string, record: AnyRecord, sideOf: SideOf = app.use(companySides).sideOf): boolean {
  const [type, id] = record['entityType'] === 'contact' ? ['contact', record['entityId']] : ['contact', record['contactId']];
  const company = _rsCompanyOf(table, record) || text(stored(app, type, id)?.['companyId']);
  return !company || sideOf(company) !== 'life';
}
