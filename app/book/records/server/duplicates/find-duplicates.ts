import type { App } from '#core/server/app.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { _coNameCanon, otherSpelling } from '#book/companies/shared/company-name.ts';
import { _contactDupScore, _ctNameKey, keysToAsk, plainEmail, surestKeys } from '#book/contacts/shared/same-person.ts';
import { comparable, comparableName } from '../../shared/comparable.ts';
import { _jaroWinkler } from '../../shared/similarity.ts';
import type { DuplicateCandidate } from '../door.ts';
import { numberField } from './number-field.ts';
import { personIndex } from './person-index.ts';
import { isPersonType, personOf, type PersonType } from './person-places.ts';
import { readRows } from './read-rows.ts';
import { firstText, type Fields } from '../../shared/first-text.ts';
import { displayName } from '../../shared/record-name.ts';
import { websiteOf } from '../../shared/website.ts';

interface Scored {
  id: string;
  score: number;
  /** They share an address: no number of namesakes crowds this one out. */
  sure: boolean;
  read(): AnyRecord | null;
}

const mostCandidates = 5;
/** One more than is answered, for the record itself may be among them. */
const enough = mostCandidates + 1;

export async function _findDuplicates(app: App, type: Table, record: Fields, threshold = 0.85): Promise<DuplicateCandidate[]> {
  try {
    const scored = isPersonType(type) ? await scorePeople(app, type, record) : await scoreNames(app, type, record, threshold);
    const best = scored.filter(({ id, score }) => score >= threshold && id !== record['id']);
    best.sort((a, b) => Number(b.sure) - Number(a.sure) || b.score - a.score);
    const candidates = best.slice(0, mostCandidates).flatMap(({ id, score, read }) => {
      const found = read();
      return found ? [{ id, name: displayName(type, found).toLowerCase(), score: Math.round(score * 100), record: found }] : [];
    });
    return candidates.sort((a, b) => b.score - a.score);
  } catch (error) {
    app.log(`[duplicates] ${type}: ${(error as Error).message}`);
    return [];
  }
}

async function scorePeople({ use }: App, type: PersonType, record: Fields): Promise<Scored[]> {
  const person = personOf(record);
  const people = use(personIndex);
  const surest = await people.find(type, surestKeys(person), enough);
  const near = surest.length < enough ? await people.find(type, keysToAsk(person)) : surest;
  const key = type === 'contact' ? _ctNameKey(person.firstName, person.lastName) : '';
  return near
    .filter((one) => !one['_pendingConfirm'])
    .map((one) => {
      const other = personOf(one);
      const sameName = key !== '' && key === _ctNameKey(other.firstName, other.lastName);
      const score = Math.max(_contactDupScore(person, other), sameName ? 0.97 : 0);
      return { id: one.id, score, sure: person.email !== '' && comparable(person.email) === comparable(other.email), read: () => one };
    });
}

const numbersIn = (name: string): string[] => name.match(/\d+/g) ?? [];

/** Number 104 of a street is no second entry of number 18; a ZIP code that only one of two names has tells nothing. */
function nameScore(name: string, other: string): number {
  const [ours, theirs] = [numbersIn(name), numbersIn(other)];
  const isAnother = ours.some((one) => !theirs.includes(one)) && theirs.some((one) => !ours.includes(one));
  return isAnother ? 0 : _jaroWinkler(name, other);
}

/** Tells the names that are this one written otherwise: with accents or without, with the legal form or without. */
function spells(name: string): (other: string) => boolean {
  const [canon, spelled] = [_coNameCanon(name), otherSpelling(name)];
  return (other) => canon !== '' && (_coNameCanon(other) === canon || otherSpelling(other) === spelled);
}

/** Two deals with one name at two companies are two deals. */
function isElsewhere(deal: Fields, other: Fields): boolean {
  const differs = (field: string, keyOf: (text: string) => string): boolean | undefined => {
    const [ours, theirs] = [deal, other].map((one) => keyOf(firstText(one, field)));
    return ours && theirs ? ours !== theirs : undefined;
  };
  return differs('companyId', String) ?? differs('company', _coNameCanon) ?? false;
}

async function scoreNames(app: App, type: Table, record: Fields, threshold: number): Promise<Scored[]> {
  const { store } = app;
  const name = displayName(type, record);
  const email = plainEmail(firstText(record, 'email'));
  const website = type === 'company' ? websiteOf(record) : '';
  const number = numberField(app, type);
  const isAnother = (row: Fields & { id: string }): boolean => {
    if (type === 'opportunity') return isElsewhere(record, row);
    const [ours, theirs] = number ? [record, store.get(type, row.id) ?? {}].map((one) => comparable(firstText(one, number))) : [];
    return Boolean(ours && theirs && ours !== theirs);
  };
  const isSpelled = spells(name);
  const scored: Scored[] = [];
  const fields = [
    'companyName',
    'name',
    'title',
    'label',
    'firstName',
    'lastName',
    'email',
    'companyUrl',
    'url',
    'company',
    'companyId',
    '_pendingConfirm',
  ] as const;
  for await (const rows of readRows(store, type, fields)) {
    for (const row of rows) {
      const sure = email !== '' && email === comparable(firstText(row, 'email'));
      const sameSite = website !== '' && website === websiteOf(row);
      const called = displayName(type, row);
      const score = Math.max(nameScore(name, called), sure ? 0.98 : 0, isSpelled(called) ? 0.97 : 0, sameSite ? 0.92 : 0);
      if (score >= threshold && !row._pendingConfirm && !isAnother(row))
        scored.push({ id: row.id, score, sure, read: () => store.get(type, row.id) as AnyRecord | null });
    }
  }
  return scored;
}

export async function findRepeated({ use }: App, type: Table, record: Fields): Promise<AnyRecord | null> {
  if (!isPersonType(type)) return null;
  const firstName = comparableName(firstText(record, 'firstName', 'first_name'));
  const lastName = comparableName(firstText(record, 'lastName', 'last_name'));
  if (firstText(record, 'email') || !(firstName || lastName)) return null;
  const wanted = [firstName, lastName, comparableName(firstText(record, 'company'))].join('|');
  const near = await use(personIndex).find(type, keysToAsk({ firstName, lastName }));
  return (
    near.find((one) => ['firstName', 'lastName', 'company'].map((field) => comparableName(firstText(one, field))).join('|') === wanted) ??
    null
  );
}
