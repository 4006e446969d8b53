import type { Database } from 'better-sqlite3';
import type { AnyRecord } from '#core/shared/records.ts';
import { type PersonParts } from '#book/contacts/shared/person-name.ts';
import { mayShareName } from '#book/contacts/shared/same-person.ts';
import { haveOtherForms } from '#book/companies/shared/company-name.ts';
import { isSide } from '#mail/filing/shared/sides.ts';
import type { DuplicateGroup, DuplicateRecord } from '../../shared/duplicates.ts';
import { familyName, generationOf, matchKeys, numberKey } from './match-keys.ts';
import { isPersonType, personOf } from './person-places.ts';
import { _cfDayOf } from '../../shared/calendar-day.ts';
import { comparable } from '../../shared/comparable.ts';
import { firstText, type Fields } from '../../shared/first-text.ts';
import { isProtected, labelOf } from '../../shared/columns.ts';
import { displayName } from '../../shared/record-name.ts';
import { namedBeside } from '../../shared/ref-routes.ts';
import { websiteOf } from '../../shared/website.ts';

interface Joined {
  ids: string[];
  reasons: Set<string>;
  /** The first of the shared keys in their own order, so that the next scan finds the same one. */
  key: string;
}

/** Two Annas at one switchboard are two people; "O." may be "Orlick". */
const mayBeOne = (one: string, other: string): boolean => !one === !other && (one.startsWith(other) || other.startsWith(one));

/** A company that the user deals with at work and at home stands on file twice on purpose. */
const isSplit = (one: string, other: string): boolean => isSide(one) && isSide(other) && one !== other;

interface Seen {
  id: string;
  last: string;
  side: string;
  event: string;
  /** The company above this one. */
  parent: string;
  generation: string;
  /** A serial or article number. */
  number: string;
  /** Of a person. */
  names: PersonParts;
  /** Of a company. */
  firm: string;
  site: string;
}

/** Who registers for two events is a guest of both: one of two registrations would be missing from its event. So are father and son two, and pumps with a number each. */
const areTwo = (one: string, other: string): boolean => one !== '' && other !== '' && one !== other;

/** A company and its division or brand mostly share a website and a phone number; two divisions of one name may be one. */
const areKin = (one: Seen, other: Seen, reason: string): boolean =>
  one.parent === other.id || other.parent === one.id || (reason !== 'name' && one.parent !== '' && one.parent === other.parent);

/** Firms of one name in two countries, each with a website of its own. */
const areNamesakes = (one: Seen, other: Seen, reason: string): boolean =>
  reason === 'name' && areTwo(one.site, other.site) && haveOtherForms(one.firm, other.firm);

/** Whether two records that share something may be one. */
function mayJoin(one: Seen, other: Seen, reason: string, isPerson: boolean): boolean {
  const isApart = (['event', 'generation', 'number'] as const).some((field) => areTwo(one[field], other[field]));
  if (isApart || isSplit(one.side, other.side) || areKin(one, other, reason) || areNamesakes(one, other, reason)) return false;
  return mayBeOne(one.last, other.last) && (reason !== 'email' || !isPerson || mayShareName(one.names, other.names));
}

const noNames: PersonParts = { first: '', last: '' };

type Row = Fields & { id: string };

/** A record as it is compared; nothing for one that waits to be confirmed. */
function rowOf(text: string, isPerson: boolean): Row | undefined {
  const record = JSON.parse(text) as Row;
  if (record['_pendingConfirm']) return undefined;
  return isPerson ? Object.assign(record, personOf(record)) : record;
}

/** Deals and events of one day are several all the same. */
const isDay = (type: string, numberField: string): boolean => type === 'opportunity' || numberField === 'date';

function keysOf(type: string, row: Row, numberField: string): (readonly [reason: string, key: string])[] {
  const ownNumber =
    numberField && !isDay(type, numberField) ? [[labelOf(numberField).toLowerCase(), [numberKey(row, numberField)]] as const] : [];
  return [...matchKeys(type, row), ...ownNumber].flatMap(([reason, values]) =>
    [...new Set(values)].flatMap((value) => (value ? [[reason, `${reason}:${value}`] as const] : [])),
  );
}

/** What two records in a group say together. */
const both = (one: Seen, other: Seen): Seen => ({
  id: one.id,
  parent: one.parent,
  last: other.last.length > one.last.length ? other.last : one.last,
  side: isSide(one.side) ? one.side : other.side,
  event: one.event || other.event,
  generation: one.generation || other.generation,
  number: one.number || other.number,
  names: one.names.first ? one.names : other.names,
  firm: one.firm,
  site: one.site || other.site,
});

/** Groups a type's records: whoever shares a key with any member of a group is in it. Those whose `numberField` differs are several, and those who share it are one. */
export function findGroups(db: Database, type: string, numberField = ''): DuplicateGroup[] {
  const isPerson = isPersonType(type);
  /** Of each key those who are nobody before them. */
  const firstWith = new Map<string, Seen[]>();
  const groupOf = new Map<string, Joined>();
  for (const text of db.prepare<[], string>(`SELECT data FROM "${type}" ORDER BY rowid`).pluck().iterate()) {
    const row = rowOf(text, isPerson);
    if (!row) continue;
    const seen = seenOf(type, row, numberField);
    for (const [reason, key] of keysOf(type, row, numberField)) {
      const own = reason === 'phone' && isPerson ? { ...seen, last: familyName(row) } : seen;
      const known = firstWith.get(key);
      const at = known ? known.findIndex((one) => mayJoin(one, own, reason, isPerson)) : -1;
      if (!known) firstWith.set(key, [own]);
      else if (at < 0) known.push(own);
      else {
        join(groupOf, known[at]!.id, row.id, reason, key);
        known[at] = both(known[at]!, own);
      }
    }
  }
  const read = db
    .prepare<[string], string>(`SELECT data FROM "${type}" WHERE id IN (SELECT value FROM json_each(?)) ORDER BY rowid`)
    .pluck();
  return [...new Set(groupOf.values())].map((joined) => {
    const records = read.all(JSON.stringify(joined.ids)).map((text) => JSON.parse(text) as AnyRecord);
    return describeGroup(type, joined, records);
  });
}

function seenOf(type: string, row: Row, numberField: string): Seen {
  const isPerson = isPersonType(type);
  const given = numberField && firstText(row, numberField);
  return {
    id: row.id,
    last: '',
    side: firstText(row, 'space'),
    event: type === 'lead' ? firstText(row, 'eventId') : '',
    parent: firstText(row, 'parentCompanyId'),
    generation: isPerson ? generationOf(row) : '',
    number: isDay(type, numberField) ? _cfDayOf(given) : comparable(given),
    names: isPerson ? { first: firstText(row, 'firstName'), last: firstText(row, 'lastName') } : noNames,
    firm: type === 'company' ? displayName(type, row) : '',
    site: type === 'company' ? websiteOf(row) : '',
  };
}

function join(groupOf: Map<string, Joined>, a: string, b: string, reason: string, key: string): void {
  const [large, small] = [a, b]
    .map((id) => groupOf.get(id) ?? { ids: [id], reasons: new Set<string>(), key })
    .sort((one, other) => other.ids.length - one.ids.length) as [Joined, Joined];
  if (large !== small) {
    large.ids.push(...small.ids);
    for (const id of small.ids) groupOf.set(id, large);
    for (const id of [a, b]) groupOf.set(id, large);
  }
  for (const known of small.reasons) large.reasons.add(known);
  large.reasons.add(reason);
  large.key = [large.key, small.key, key].sort()[0]!;
}

function describeGroup(type: string, { reasons, key }: Joined, records: AnyRecord[]): DuplicateGroup {
  const described = records.map((record) => describeRecord(type, record));
  // Every install must choose the same: two colleagues who each kept the other's would be left with none.
  const [keeper] = described.toSorted(
    (a, b) => b.fields - a.fields || (a.createdAt || '9999').localeCompare(b.createdAt || '9999') || a.id.localeCompare(b.id),
  );
  return { key, reason: [...reasons].join(', '), suggestId: keeper!.id, records: described };
}

function describeRecord(type: string, record: AnyRecord): DuplicateRecord {
  const companyId = type === 'company' ? '' : firstText(record, 'companyId');
  return {
    id: record.id,
    name: displayName(type, record),
    email: firstText(record, 'email'),
    company: firstText(record, 'company') || namedBeside(record),
    ...(companyId && { companyId }),
    url: firstText(record, 'companyUrl', 'url'),
    jobTitle: firstText(record, 'jobTitle'),
    phone: firstText(record, 'phone'),
    createdAt: firstText(record, 'createdAt'),
    updatedAt: firstText(record, 'updatedAt'),
    fields: Object.entries(record).filter(([field, value]) => !isProtected(field) && isFilled(value)).length,
  };
}

export function isFilled(value: Fields[string]): boolean {
  if (value === null || value === undefined) return false;
  return typeof value === 'object' ? Object.keys(value).length > 0 : String(value).trim() !== '';
}
