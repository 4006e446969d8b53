import { _coNameCanon, otherSpelling } from '#book/companies/shared/company-name.ts';
import { mergedNames } from '#book/companies/shared/merged-names.ts';
import { isNamedBySite } from '#book/companies/shared/named-by-site.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { namesOf as namesIn } from '#book/contacts/shared/person-name.ts';
import { areOthers as arePeople, mayShareName } from '#book/contacts/shared/same-person.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { comparable, comparableName } from '#book/records/shared/comparable.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { websiteOf } from '#book/records/shared/website.ts';

/**
 * How a row of a file is found among the records of its type. Each key begins with the word for what it compares, which
 * the import history tells.
 */
export interface Identity {
  /** What the keys are made of. */
  fields: readonly string[];
  /** The keys that a record is kept under. */
  kept(record: Fields): string[];
  /** The keys that a row is looked for under, the surest first. */
  asked(row: Fields): string[];
  /** One key may stand for several records, as the name of a deal does. */
  isVague?: boolean;
  /** Whether a row may mean a record that has its key, where several have it. */
  mayMean?(row: Fields, record: Fields): boolean;
  /** Whether a row and a record are two, though they share a key. */
  areTwo?(row: Fields, record: Fields): boolean;
}

/** A person by their e-mail; by name and company where one of the two has none. */
const person: Identity = {
  fields: [...addressFields, 'firstName', 'lastName', 'name', 'company'],
  kept(record) {
    const { emails, named } = partsOf(record);
    return [...emails, ...named.map((name) => (emails.length ? `name ${name} with e-mail` : `name ${name}`))];
  },
  asked(row) {
    const { emails, named } = partsOf(row);
    const hasCompany = firstText(row, 'company') !== '';
    // A list of names alone gets its addresses by a later one. Who has a first name only may be anybody.
    const isTelling = hasCompany || namesIn(row).last !== '';
    if (emails.length) return [...emails, ...(isTelling ? named.map((name) => `name ${name}`) : [])];
    return named.flatMap((name) => [`name ${name}`, ...(hasCompany ? [`name ${name} with e-mail`] : [])]);
  },
  mayMean: (row, record) => mayShareName(namesIn(row), namesIn(record)),
  // A list that has Ben at info@ says nothing of Ann, who is on file there.
  areTwo: arePeople,
};

function partsOf(record: Fields): { emails: string[]; named: string[] } {
  const emails = addressesHeld(record).map((email) => `email ${email}`);
  const { first, last } = namesIn(record);
  const name = comparableName(`${withoutTitle(first)} ${last}`);
  return { emails, named: name ? [`${name} at ${_coNameCanon(firstText(record, 'company'))}`] : [] };
}

/**
 * A company by its name; without the legal form only where the websites don't say otherwise. One that mail brought in, and
 * that has no name of its own yet, by its website, or by a name that the website writes in one word.
 */
const company: Identity = {
  fields: ['companyName', 'name', 'companyUrl', 'url', '_namedBySite', '_mergedNames'],
  kept(record) {
    const { exact, canon, site } = namesOf(record);
    if (!exact) return [];
    const before = mergedNames(record).map((name) => `name ${comparableName(name)} (merged)`);
    const other = otherSpelling(nameOf(record));
    return [
      `name ${exact}`,
      `name ${canon} (any)`,
      `name ${canon} (${site})`,
      ...(isNamedBySite(record) ? [`website ${site}`, `name ${inOneWord(canon)} (in one word)`] : []),
      `name ${other} (written out, any)`,
      `name ${other} (written out, ${site})`,
      ...before,
    ];
  },
  asked(row) {
    const { exact, canon, site } = namesOf(row);
    if (!exact) return [];
    const likely = site
      ? [`name ${canon} (${site})`, `name ${canon} ()`, `website ${site}`]
      : [`name ${canon} (any)`, `name ${inOneWord(canon)} (in one word)`];
    const other = otherSpelling(nameOf(row));
    const alike = site ? [`name ${other} (written out, ${site})`, `name ${other} (written out, )`] : [`name ${other} (written out, any)`];
    return [`name ${exact}`, ...likely, `name ${exact} (merged)`, ...alike];
  },
  // A list that has a name twice, each with a website of its own, means two firms of one name; so does a CRM that has both.
  mayMean: (row, record) => !haveOtherSites(row, record),
  areTwo: (row, record) => haveOtherSites(row, record) && outsideIds.some((field) => areOthers(row, record, field)),
};

function haveOtherSites(row: Fields, record: Fields): boolean {
  const [mine, theirs] = [websiteOf(row), websiteOf(record)];
  return mine !== '' && theirs !== '' && mine !== theirs;
}

const inOneWord = (name: string): string => name.replace(/[^\p{L}\p{N}]/gu, '');

const nameOf = (record: Fields): string => firstText(record, 'companyName', 'name');

function namesOf(record: Fields): { exact: string; canon: string; site: string } {
  const name = nameOf(record);
  return { exact: comparableName(name), canon: _coNameCanon(name), site: websiteOf(record) };
}

/**
 * Two deals with one name at two companies are two deals. So are last year's "Renewal" and this year's: the day on which they began
 * tells them apart, though it may be corrected while a deal is open.
 */
const deal: Identity = {
  fields: ['name', 'title', 'company', 'startedAt', 'stage'],
  isVague: true,
  kept(record) {
    const { name, since } = dealParts(record);
    if (!name) return [];
    const isLoose = !since || isOpen(record);
    return [...(since ? [`${name} since ${since}`] : []), name, ...(isLoose ? [`${name} (open or undated)`] : [])];
  },
  asked(row) {
    const { name, since } = dealParts(row);
    return !name ? [] : since ? [`${name} since ${since}`, `${name} (open or undated)`] : [name];
  },
};

function dealParts(record: Fields): { name: string; since: string } {
  const name = comparable(firstText(record, 'name', 'title'));
  return {
    name: name && `name ${name} at ${_coNameCanon(firstText(record, 'company'))}`,
    since: _cfDayOf(firstText(record, 'startedAt')),
  };
}

function named(nameOf: (record: Fields) => string, fields: readonly string[]): Identity {
  const keys = (record: Fields): string[] => [nameOf(record)].filter(Boolean).map((name) => `name ${name}`);
  return { fields, kept: keys, asked: keys, isVague: true };
}

/** Price lists have many sizes under one name, each with a number of its own. A product on file without one may be any of them. */
const product: Identity = {
  fields: ['name', 'sku'],
  isVague: true,
  kept(record) {
    const [sku, name] = ['sku', 'name'].map((field) => comparable(firstText(record, field)));
    return [sku && `sku ${sku}`, name && `name ${name}`, name && !sku && `name ${name} (without a number)`].filter(Boolean) as string[];
  },
  asked(row) {
    const [sku, name] = ['sku', 'name'].map((field) => comparable(firstText(row, field)));
    return sku ? [`sku ${sku}`, `name ${name} (without a number)`] : [`name ${name}`];
  },
};

/** Next year's summer party is another, with guests of its own. One on file without a day may be any of them. */
const event: Identity = {
  fields: ['name', 'date'],
  isVague: true,
  kept(record) {
    const { name, day } = eventParts(record);
    return name ? [`${name} on ${day}`, name] : [];
  },
  asked(row) {
    const { name, day } = eventParts(row);
    return !name ? [] : day ? [`${name} on ${day}`, `${name} on `] : [name];
  },
};

function eventParts(record: Fields): { name: string; day: string } {
  const name = comparable(firstText(record, 'name'));
  return { name: name && `name ${name}`, day: _cfDayOf(firstText(record, 'date')) };
}

const known: { readonly [type: string]: Identity } = {
  contact: person,
  lead: person,
  company,
  partner: company,
  vendor: company,
  opportunity: deal,
  product,
  event,
  marketing_event: event,
};

export function identityOf(type: string, matchKey: string): Identity {
  return withOutsideId(Object.hasOwn(known, type) ? known[type]! : named((record) => comparable(firstText(record, matchKey)), [matchKey]));
}

/** The ids that records have in the CRMs they came from. */
const outsideIds = ['hubspotId', 'pipelineCrmId'] as const;
const areOthers = (one: Fields, other: Fields, field: string): boolean => {
  const [id, otherId] = [firstText(one, field), firstText(other, field)];
  return id !== '' && otherId !== '' && id !== otherId;
};
/** Such a key stands for one record, however many rows have it. */
export const isOutsideId = (key: string): boolean => outsideIds.some((field) => key.startsWith(`${field} `));

/** A record that came from another CRM is known by its id there. Only others can be taken for it by a vague name. */
function withOutsideId(identity: Identity): Identity {
  const idsOf = (record: Fields): string[] =>
    outsideIds.flatMap((field) => (firstText(record, field) ? [`${field} ${firstText(record, field)}`] : []));
  const own = (keys: string[]): string[] => keys.map((key) => `${key} (of our own)`);
  return {
    ...identity,
    fields: [...identity.fields, ...outsideIds],
    kept(record) {
      const [ids, keys] = [idsOf(record), identity.kept(record)];
      return [...ids, ...keys, ...(identity.isVague && !ids.length ? own(keys) : [])];
    },
    asked(row) {
      const [ids, keys] = [idsOf(row), identity.asked(row)];
      return [...ids, ...(ids.length && identity.isVague ? own(keys) : keys)];
    },
  };
}
