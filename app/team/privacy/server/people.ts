import type { App } from '#core/server/app.ts';
import type { EmailCandidate } from '#book/contacts/shared/contact.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type AnyRecord, type TableName, tableName } from '#core/shared/records.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { phoneFields } from '#outreach/texts/shared/phone.ts';

/** The record types whose people one writes to. */
export const personTables = ['contact', 'lead'] as const;
export type PersonTable = (typeof personTables)[number];
export const isPersonTable = (table: unknown): table is PersonTable => personTables.some((one) => one === table);

/** These hold people too. A vendor may as well be a firm, so only who is chosen by the record itself is taken for one. */
const furtherTables = [tableName('club_member'), tableName('vendor')];
export const leftTable = 'privacy_left';
export const holdsPeople = (table: unknown): boolean => isPersonTable(table) || furtherTables.some((one) => one === table);

/** A person of the book, read without the rest of the record. */
export interface Person {
  type: PersonTable | TableName | typeof leftTable;
  id: string;
  name: string;
  emails: string[];
  company: string;
  title: string;
  /** The fields read, objects as their JSON text; shared, so change none. */
  row: Fields;
}
export interface Reachable extends Person {
  type: PersonTable;
}

export const EMAIL_KEYS = ['email', 'altEmail', 'email2', 'workEmail', 'personalEmail'] as const;
/** By what somebody is found, in their record and in what others wrote. */
const identifying = [
  ...EMAIL_KEYS,
  ...phoneFields,
  'emails',
  'emailCandidates',
  'name',
  'firstName',
  'lastName',
  'company',
  'companyName',
  'companyId',
  'partnerId',
  'jobTitle',
  'title',
] as const;
const fields = [
  ...identifying,
  'createdAt',
  'doNotContact',
  'erasedBefore',
  'erasedAllowed',
  'retentionKeep',
  'syncedFromInstall',
  'teamSyncOff',
] as const;

export function parsed(json: unknown): unknown {
  if (typeof json !== 'string') return json;
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

const hasAt = (address: string): boolean => address.indexOf('@') > 0;

/** In lower case, the person's first address first. */
export function emailsOf(record: Fields): string[] {
  const single = EMAIL_KEYS.map((field) => String(record[field] ?? '').toLowerCase()).filter((one) => hasAt(one) && !/\s/.test(one));
  const list = parsed(record['emails']);
  const listed = (Array.isArray(list) ? list : []).map((one: unknown) =>
    String((typeof one === 'string' ? one : (one as { email?: unknown } | null)?.email) ?? '').toLowerCase(),
  );
  const candidates = parsed(record['emailCandidates']);
  // One that was only guessed may be somebody else's.
  const further = (Array.isArray(candidates) ? (candidates as EmailCandidate[]) : []).flatMap(({ address, convention }) =>
    convention ? [] : String(address ?? '').toLowerCase(),
  );
  return [...new Set([...single, ...[...listed, ...further].filter(hasAt)])];
}

/** Each list is worked out anew only after a write of its tables. They are shared: change nothing in them. */
export interface People {
  all(): Promise<readonly Reachable[]>;
  /** Club members and vendors, and whom a colleague erased while this install still holds something of theirs. */
  further(): Promise<readonly Person[]>;
}

function peopleIn<Type extends Person['type']>({ store }: App, tables: readonly Type[]): () => Promise<(Person & { type: Type })[]> {
  let kept: { version: string; read: Promise<(Person & { type: Type })[]> } | undefined;

  async function read(): Promise<(Person & { type: Type })[]> {
    const found: (Person & { type: Type })[] = [];
    for (const type of tables) {
      await eachInSteps(await store.findLiteSoon(type, fields), (row) => {
        found.push({
          type,
          id: row.id,
          name: personName(row) || firstText(row, 'name'),
          emails: emailsOf(row),
          company: firstText(row, 'company', 'companyName'),
          title: firstText(row, 'jobTitle', 'title'),
          row,
        });
      });
    }
    return found;
  }
  return () => {
    const version = tables.map((table) => store.tableVersion(table)).join('.');
    if (kept?.version !== version) {
      kept = { version, read: read() };
      kept.read.catch(() => (kept = undefined));
    }
    return kept.read;
  };
}

export const people: Service<People> = service('the people of the book');

export function makePeople(app: App): People {
  const [others, left] = [peopleIn(app, furtherTables), peopleIn(app, [leftTable])];
  return {
    all: peopleIn(app, personTables),
    async further() {
      // What points to them names the record that they had.
      const gone = (await left()).map((person): Person => ({ ...person, type: app.store.get(leftTable, person.id)?.was ?? 'contact' }));
      return [...(await others()), ...gone];
    },
  };
}

/** Of a person's record, by what they can be found. */
export const identityOf = (record: AnyRecord): Fields => Object.fromEntries(identifying.map((field) => [field, record[field]]));

export async function forgetLeft({ store }: App, ids: ReadonlySet<string>, emails: ReadonlySet<string>): Promise<void> {
  for (const row of store.getAll(leftTable))
    if (ids.has(row.id) || emailsOf({ ...row }).some((address) => emails.has(address)))
      await store.remove(leftTable, row.id, { actor: 'privacy' });
}
