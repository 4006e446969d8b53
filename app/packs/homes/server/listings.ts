import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import type { Config } from '#core/shared/config.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { isTableName, tableName, type TableName } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { customTypes } from '#book/records/server/door.ts';
import { carriedFields, type CarriedField } from '#book/records/shared/carried.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { Listing } from '../shared/home-records.ts';
import { contactIdOf, homeLabel, propertyIdOf } from '../shared/listing.ts';
import { contactIndex } from './contact-index.ts';

/** An agent field of a record type; a type with two of them comes twice. */
export interface CarriedType extends CarriedField {
  type: TableName;
  label: string;
}

/** A listing of whichever type, as a copy: take `_type` off before it is written back. */
export type FoundListing = Listing & { _type: TableName };

/** What a question is about. */
export interface AboutInfo {
  id: string;
  type: string;
  label: string;
}
export type ContactRole = 'agent' | 'buyer' | 'seller' | 'vendor' | 'lender' | 'inspector';

export interface Listings {
  _agentCarriedTypes(): CarriedType[];
  /** The types whose records are homes that an agent offers, each once. */
  onOffer(): CarriedType[];
  /** Whether a type is one of these. */
  isOffered(type: string): boolean;
  _bzFindListing(id: string): FoundListing | undefined;
  _bzAboutInfo(about: string): AboutInfo | undefined;
  /** By contact id; read anew once a minute at most. */
  _reContactRoles(): Promise<ReadonlyMap<string, readonly ContactRole[]>>;
  /** The user as an agent: the contact they chose, else the one with their address. */
  _bzMe(config?: Config): Promise<Contact | undefined>;
}

const _RE_ROLE_RX: readonly [ContactRole, RegExp][] = [
  ['agent', /\b(?:realtor|(?:listing|buyer.?s|selling|estate) agent|real estate|broker(?!age)|agent)\b/i],
  // Whoever buys for a company looks for no home, nor does a buyer's agent.
  [
    'buyer',
    new RegExp(
      rawLines`
        (?<!\b(?:assistant|chief|head|junior|lead|media|principal|purchasing|retail|senior|sr\.?|strategic|technical) )\b(?:home)?
        buyers?\b(?!['’]?s?['’]? (?:agent|broker|rep\b|representative|specialist))
      `,
      'i',
    ),
  ],
  [
    'seller',
    new RegExp(
      rawLines`
        \b(?:home)?sellers?\b(?!['’]?s?['’]? (?:agent|broker|rep\b|representative|specialist))|
        \bhome ?owners?\b(?!['’]? (?:association|insurance))
      `,
      'i',
    ),
  ],
  ['lender', /\b(?:loan officer|lender|mortgage)\b/i],
  ['inspector', /\binspector\b/i],
  ['vendor', /\b(?:vendor|contractor|stager|photographer|handyman|plumber|electrician|roofer)\b/i],
];
const _RE_ROLE_KEY_RX: readonly [ContactRole, RegExp][] = [
  ['agent', /agent/i],
  ['buyer', /buyer/i],
  ['seller', /seller|owner/i],
  ['vendor', /vendor|contractor|inspector|lender/i],
];
const rolesForMs = 60_000;
const idPart = /^(account|listing):([\w-]{1,32})$/;

export function makeListings(app: App): Listings {
  const { store } = app;
  const registry = (): ReadonlyMap<string, { label?: string; fieldTypes?: { [field: string]: string }; isPlace?: boolean }> =>
    app.use(customTypes).all();

  // Each write of any table asks, so it is worked out once for each state of the registry.
  const byRegistry = new WeakMap<object, CarriedType[]>();
  function _agentCarriedTypes(): CarriedType[] {
    const types = registry();
    const known =
      byRegistry.get(types) ??
      [...types].flatMap(([type, definition]) =>
        isTableName(type) ? carriedFields(definition).map((field) => ({ type, label: definition.label || type, ...field })) : [],
      );
    byRegistry.set(types, known);
    return known;
  }
  const once = (types: CarriedType[]): CarriedType[] =>
    [...new Map(types.toReversed().map((one) => [one.type, one])).values()].toReversed();

  function _bzFindListing(id: string): FoundListing | undefined {
    for (const { type } of id ? once(_agentCarriedTypes()) : []) {
      const found = store.get(type, id);
      if (found) return { ...(found as Listing), _type: type };
    }
    return undefined;
  }

  function _bzAboutInfo(about: string): AboutInfo | undefined {
    const [, kind, id = ''] = idPart.exec(about) ?? [];
    if (kind === 'account') {
      const company = store.get('company', id);
      return company ? { id, type: 'company', label: firstText(company, 'name', 'companyName') } : undefined;
    }
    const listing = kind === 'listing' ? _bzFindListing(id) : undefined;
    return listing && { id, type: listing._type, label: homeLabel(listing, store.get('property', propertyIdOf(listing))) };
  }

  async function readRoles(): Promise<ReadonlyMap<string, readonly ContactRole[]>> {
    const roles = new Map<string, ContactRole[]>();
    const types = registry();
    if (!types.has('buyer_zone')) return roles;
    const known = await app.use(contactIndex)();
    const add = (given: unknown, role: ContactRole): void => {
      const id = text(given).replace(/^contact:/, '');
      const has = roles.get(id) ?? [];
      if (known.has(id) && !has.includes(role)) roles.set(id, [...has, role]);
    };
    await eachInSteps(await store.findLiteSoon('contact', ['contactType', 'title', 'jobTitle', 'role']), (contact) => {
      const words = ['contactType', 'title', 'jobTitle', 'role']
        .map((field) => firstText(contact, field))
        .join('\n')
        .trim();
      if (words) for (const [role, pattern] of _RE_ROLE_RX) if (pattern.test(words)) add(contact.id, role);
    });
    for (const [type, { fieldTypes = {} }] of types) {
      const named = Object.keys(fieldTypes).flatMap((key) => {
        const role = /^ref(?::contact)?$/.test(fieldTypes[key]!) && _RE_ROLE_KEY_RX.find(([, pattern]) => pattern.test(key))?.[0];
        return role ? [{ key, role }] : [];
      });
      if (!named.length || !isTableName(type)) continue;
      const records = await store.findLiteSoon(
        tableName(type),
        named.flatMap(({ key }) => [key, `${key}Ref`]),
      );
      await eachInSteps(records, (record) => {
        for (const { key, role } of named) add(firstText(record, `${key}Ref`) || contactIdOf(record[key]), role);
      });
    }
    for (const type of ['buyer_zone', 'showing_day'].filter((name) => types.has(name)).map(tableName))
      await eachInSteps(await store.findLiteSoon(type, []), ({ id }) => store.getLinked(id).forEach((person) => add(person, 'buyer')));
    if (types.has('buyer_need'))
      await eachInSteps(await store.findLiteSoon('buyer_need', ['buyerRef']), ({ buyerRef }) => add(buyerRef, 'buyer'));
    return roles;
  }
  let sinceMinute = 0;
  const _reContactRoles = keptBy(
    app,
    'the roles of contacts',
    () => (app.now() - sinceMinute < rolesForMs ? sinceMinute : (sinceMinute = app.now())),
    readRoles,
  );

  async function _bzMe(config: Config = app.loadConfig()): Promise<Contact | undefined> {
    const chosen = config.agentContactId && store.get('contact', config.agentContactId);
    if (chosen) return chosen;
    const id = config.userEmail && (await app.use(contactIndex)()).byEmail(config.userEmail);
    return (id && store.get('contact', id)) || undefined;
  }

  return {
    _agentCarriedTypes,
    onOffer: () => once(_agentCarriedTypes().filter(({ side }) => side === 'carries')),
    isOffered: (type) => _agentCarriedTypes().some((one) => one.side === 'carries' && one.type === type),
    _bzFindListing,
    _bzAboutInfo,
    _reContactRoles,
    _bzMe,
  };
}
