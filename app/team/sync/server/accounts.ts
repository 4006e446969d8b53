// Which account a record belongs to, and on which side of the wall between work and life that stands.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { isTableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isPrivateSend, type Side } from '#mail/mailbox/shared/mailbox-side.ts';
import type { MailRow } from '#mail/mailbox/shared/message.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { mayTravel } from './records/fields.ts';

const rememberedMs = 60_000;
const mostRemembered = 20_000;
/** What shows that business is done with a company. */
const evidence = new Set(['contact', 'opportunity', 'lead']);

export interface CompanySides {
  /** Throws when the side can't be told; empty for a company that stands on both, or is not on file. */
  sideOf(companyId: string): Side | '';
  /** Empty also for a company whose side can't be told. */
  _tsSideOfCompany(companyId: string): Side | '';
  /** Whether a sent mail is the user's own business, whoever got it. */
  isPrivateSend(mail: Partial<MailRow>): boolean;
  /** A company that was written, or got its first record, may have changed its side. */
  noteWrite(write: Write): void;
}
export const companySides: Service<CompanySides> = service('the sides of accounts');

/** Every journalled write asks, an import's thousands too. */
export function makeCompanySides({ use, now, log, config, loadConfig }: App): CompanySides {
  let settings = { version: -1, config: {} as Config };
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
    isPrivateSend(mail) {
      const version = config.version();
      if (settings.version !== version) settings = { version, config: loadConfig() };
      return isPrivateSend(mail, settings.config);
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

/** Partners are accounts like companies; people and deals there name them in a field of their own. */
export const isAccount = (type: unknown): type is 'company' | 'partner' => type === 'company' || type === 'partner';
const accountNamedIn = (record: AnyRecord | null): string => text(record?.['companyId']) || text(record?.['partnerId']);

export function _rsCompanyOf(table: string, record: AnyRecord): string {
  if (isAccount(table)) return record.id;
  return accountNamedIn(record) || (isAccount(record['entityType']) ? text(record['entityId']) : '');
}

function stored({ store }: App, type: unknown, id: unknown): AnyRecord | null {
  return typeof type === 'string' && isTableName(type) && id ? store.get(type, text(id)) : null;
}

/** The account of a contact, or of the record that type and id name; empty when there is none. */
export function _tsCompanyFor(app: App, contactId: unknown, entityType?: unknown, entityId?: unknown): string {
  const ofContact = accountNamedIn(stored(app, 'contact', contactId));
  if (ofContact) return ofContact;
  const record = stored(app, entityType, entityId);
  if (!record) return '';
  return _rsCompanyOf(String(entityType), record) || accountNamedIn(stored(app, 'contact', record['contactId']));
}

export interface Root {
  type: string;
  rec: AnyRecord;
}

/** The account that a record belongs to, which decides whom it reaches; the record itself where there is none. */
export function _rsRootOf(app: App, type: string, rec: AnyRecord, passed: ReadonlySet<string> = new Set()): Root {
  if (isAccount(type)) return { type, rec };
  const account = accountWith(app.store, _rsCompanyOf(type, rec));
  if (account) return { type: account.type, rec: account.record as AnyRecord };
  const seen = new Set([...passed, `${type}:${rec.id}`]);
  const parents = [rec['entityType'] !== type && [rec['entityType'], rec['entityId']], type !== 'contact' && ['contact', rec['contactId']]];
  for (const parent of parents) {
    if (!parent || seen.has(parent.join(':'))) continue;
    const found = stored(app, ...(parent as [unknown, unknown]));
    if (found) return _rsRootOf(app, String(parent[0]), found, seen);
  }
  return { type, rec };
}

/** What is written about something takes no part in whom that reaches, but stays with the user where that does. */
const writtenAbout: ReadonlySet<string> = new Set(['note', 'activity', 'email_send']);

/** The people whom a record of a type of the user's own is about; those whom its pack says may be left out of it are none. */
export function clientsOf(app: App, type: string, record: AnyRecord): AnyRecord[] {
  if (!app.use(customTypes).all().has(type)) return [];
  const isLeftOut = app.gather('leftOut').some((types) => Object.hasOwn(types, type));
  const named = isLeftOut ? [] : Object.keys(record).flatMap((field) => (field.endsWith('Ref') ? contactIn(record[field]) : []));
  const others = app.gather('clients').flatMap((idsOf) => idsOf(type, record, app));
  return [...new Set([...named, ...others])].flatMap((id) => stored(app, 'contact', id) ?? []);
}

const contactIn = (reference: unknown): string[] => {
  const [type, id] = readRef(reference) ?? [];
  return type === 'contact' && id ? [id] : [];
};

const aboutClients = (app: App, type: string): [string, readonly string[]][] =>
  app.gather('leftOut').flatMap((types) => Object.entries(types[type] ?? {}));

const namesKept = (app: App, reference: unknown): boolean =>
  contactIn(reference).some((id) => {
    const person = stored(app, 'contact', id);
    return person && (isKept(app, 'contact', person) || !_rsSideOk(app, 'contact', person));
  });

/** What a home or the like doesn't tell colleagues: all that it holds of a person who is kept to oneself. */
export function fieldsLeftOut(app: App, type: string, record: AnyRecord): ReadonlySet<string> {
  return new Set(aboutClients(app, type).flatMap(([field, held]) => (namesKept(app, record[field]) ? [field, ...held] : [])));
}

/**
 * What of a pack's record goes to somebody whom the user gives it by hand. They may be anybody, so its client stays out whoever that
 * is, and so does what is for the user's own side.
 */
export function forOthers(app: App, type: string, record: Fields): Fields {
  const definition = app.use(customTypes).all().get(type);
  if (!definition) return record;
  const kept = Object.keys(record).filter((field) => field.endsWith('Ref') && namesKept(app, record[field]));
  const staysHere = new Set([
    ...aboutClients(app, type).flat(2),
    ...app.gather('ownSideFields').flatMap((types) => types[type] ?? []),
    ...(definition.hiddenFields ?? []),
    ...kept.flatMap((field) => [field, field.slice(0, -'Ref'.length)]),
  ]);
  return Object.fromEntries(Object.entries(record).filter(([field]) => field === 'id' || (mayTravel(field) && !staysHere.has(field))));
}

/** Whether the user keeps a record to themselves, be it by its account or by the person or deal that it is about. */
export function isKept(app: App, table: string, record: AnyRecord, root: Root = _rsRootOf(app, table, record)): boolean {
  if (record.teamSyncOff || root.rec.teamSyncOff) return true;
  if (clientsOf(app, root.type, root.rec).some((person) => isKept(app, 'contact', person))) return true;
  if (!writtenAbout.has(table)) return false;
  const about = isAccount(record['entityType']) ? null : stored(app, record['entityType'], record['entityId']);
  if ((about ?? stored(app, 'contact', record['contactId']))?.teamSyncOff) return true;
  // What was said in a meeting is filed on the account, whomever it was with.
  const meeting = table === 'note' ? stored(app, 'activity', record['activityId']) : null;
  return meeting !== null && isKept(app, 'activity', meeting);
}

export const nameOfAccount = (app: App, companyId: string): string => {
  const company = accountWith(app.store, companyId)?.record as AnyRecord | undefined;
  return text(company?.['name']) || text(company?.['companyName']);
};

export type SideOf = (companyId: string) => Side | '';

/** Whether a record may leave at all: nothing of a personal account or from a private mailbox does. Throws when that can't be told. */
export function _rsSideOk(app: App, table: Table | string, record: AnyRecord, sideOf: SideOf = app.use(companySides).sideOf): boolean {
  if (table === 'email_send' && app.use(companySides).isPrivateSend(record as Partial<MailRow>)) return false;
  const [type, id] = record['entityType'] === 'contact' ? ['contact', record['entityId']] : ['contact', record['contactId']];
  const account = _rsCompanyOf(table, record) || accountNamedIn(stored(app, type, id));
  if (account && sideOf(account) === 'life') return false;
  return clientsOf(app, table, record).every((person) => _rsSideOk(app, 'contact', person, sideOf));
}
