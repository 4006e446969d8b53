// How what somebody shared becomes a record of the user's own.
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { newId, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { accountWith, companies, partnerIndex } from '#book/companies/server/door.ts';
import { isJoined, joined } from '#book/companies/shared/joined.ts';
import { people } from '#book/contacts/server/door.ts';
import { namesOf } from '#book/contacts/shared/person-name.ts';
import { _ctNameKey } from '#book/contacts/shared/same-person.ts';
import { deals } from '#book/deals/server/door.ts';
import { isClosed } from '#book/deals/shared/stages.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { isElsewhere } from '#book/records/shared/one-address.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { _shareReadValue, hasValue } from '../../shared/payload.ts';
import { plainName } from '../../shared/plain-name.ts';
import { plainAddress } from '../../shared/transport.ts';

declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    /** The address of the teammate whose zone it shows. */
    sharedBy?: string;
  }
}

/** With what the ids of each begin. */
const builtIn = new Map(
  Object.entries({
    contact: 'Cont',
    company: 'Comp',
    opportunity: 'Opp',
    lead: 'Lead',
    product: 'Prod',
    note: 'Note',
    activity: 'Act',
    oneoff_template: 'Tpl',
    sequence: 'Seq',
    document: 'Doc',
  }),
);

export function _shareableTypes(app: App): string[] {
  return [...new Set([...builtIn.keys(), ...app.use(customTypes).withGrid()])];
}

/** Ids, files, stamps, audiences and what is put away mean something in the sender's book only; here they could point at the user's own. */
const sendersOwn = new RegExp(rawLines`
  ^(?:
    id|_.*|.*Ids?|(?:created|updated)By.*|updatedAt|synced.*|shared(?:[A-Z].*)?|archived.*|shareWith|teamSyncOff|acceptedAt|entityType|
    attachments|fromAccount|system|eventProspects|listItems
  )$
`);

export function ownFields(type: string, payload: Fields): Fields {
  const read = Object.entries(payload).map(([key, value]) => [key, _shareReadValue(type, key, value)] as const);
  return Object.fromEntries(read.filter(([key, value]) => hasValue(value) && !sendersOwn.test(key)));
}

const compared = [
  'stage',
  'name',
  'companyName',
  'title',
  'label',
  'firstName',
  'lastName',
  'email',
  'url',
  'company',
  'companyId',
  'partnerId',
  'text',
  'subject',
  'city',
  'zip',
] as const;

/** What a mail's text says: one of the same name may say something else. */
const wordsOf = (text: Fields = {}): string => ['name', 'subject', 'body', 'htmlBody'].map((field) => firstText(text, field)).join('\n');

/** Accounts that are not on file are told apart by their names. */
function worksThereToo(row: Fields, shared: Fields): boolean {
  const [home, there] = [row, shared].map((one) => firstText(one, 'companyId', 'partnerId'));
  const [named, other] = [row, shared].map((one) => plainName(firstText(one, 'company')));
  return home === there && Boolean(home || !named || !other || named === other);
}

/** A person's name, as people are told apart by it: Dr. Eva Weiss is Eva Weiß. */
function personKey(person: Fields): string {
  const { first, last } = namesOf(person);
  return _ctNameKey(first, last) || plainName(displayName('contact', person));
}

/** Whoever is on file at the same account without any address is no second person once one is known. */
async function contactOf(app: App, shared: Fields, email: string): Promise<string | undefined> {
  const known = app.use(notes).getContactIdByEmail(email);
  const companyId = firstText(shared, 'companyId', 'partnerId');
  if (known || !companyId) return known ?? undefined;
  const key = personKey(shared);
  const colleagues = await app.use(people).of({ companyId });
  return colleagues.find(({ record }) => !record.email && key !== '' && personKey({ ...record }) === key)?.id;
}

/** People are the same by their address; what belongs to an account, by its name there; anything else by its name or its host. */
async function matchOf(app: App, type: TableName, shared: Fields): Promise<string | undefined> {
  const [name, site, email] = [displayName(type, shared), websiteOf(shared), plainAddress(shared['email'])];
  if (type === 'company') {
    const index = await app.use(companies).index();
    return (name && index.named(name)) || (site.length > 3 ? index.at(site) : undefined);
  }
  if (type === 'contact' && email) return contactOf(app, shared, email);
  if (type === 'note' || type === 'activity') return undefined;
  if (type === 'followup' || type === 'oneoff_template')
    return app.store.getAll(type).find((own) => wordsOf({ ...own }) === wordsOf(shared))?.id;

  const isPerson = type === 'contact' || type === 'lead';
  const keyOf = (row: Fields): string => (isPerson ? personKey(row) : plainName(displayName(type, row)));
  const key = keyOf(shared);
  const isSame = (row: Fields): boolean => {
    if (type === 'lead' && email) return plainAddress(row['email']) === email;
    if (isPerson) return key !== '' && worksThereToo(row, shared) && keyOf(row) === key;
    const isNamesake = key !== '' && keyOf(row) === key;
    // Last year's renewal is over, and none of this year's.
    if (type === 'opportunity') return isNamesake && worksThereToo(row, shared) && isClosed(row) === isClosed(shared);
    return (isNamesake && !isElsewhere(row, shared)) || (type !== 'product' && site.length > 3 && websiteOf(row) === site);
  };
  let found: string | undefined;
  await eachInSteps(await app.store.findLiteSoon(type, compared), (row) => {
    if (isSame(row)) found = row.id;
    return !found;
  });
  return found;
}

export interface Materialized {
  id: string;
  outcome: 'created' | 'merged' | 'existing';
}
export interface Accepting {
  /** Fills the empty fields of a record that matches. */
  merge: boolean;
  stamps: { sharedBy: string; sharedFromRoom?: string };
  /** The record that was made of it before. */
  knownId?: string | undefined;
}

export async function _materializeAccount(
  app: App,
  entityType: string,
  shared: Fields,
  { merge, stamps, knownId }: Accepting,
): Promise<Materialized> {
  const [{ store }, type] = [app, tableName(entityType)];
  const existing: AnyRecord | null = store.get(type, knownId ?? (await matchOf(app, type, shared)) ?? '');
  if (!existing) {
    const id = newId(`${builtIn.get(type) ?? (type === 'followup' ? 'Fu' : type)}-`, 8);
    await store.put(type, {
      ...shared,
      ...stamps,
      id,
      ...(type === 'company' && { companyId: id }),
      acceptedAt: new Date(app.now()).toISOString(),
    });
    return { id, outcome: 'created' };
  }
  // Whoever works somewhere already stays there.
  const isHome = (key: string): boolean => type === 'contact' && /^(?:company|partner)(?:Id|Name)$/.test(key);
  const home = firstText(existing, 'companyId', 'partnerId');
  const isGap = (key: string): boolean => key !== 'createdAt' && !hasValue(existing[key]) && !(home && isHome(key));
  const gaps = Object.entries(shared).filter(([key, value]) => hasValue(value) && isGap(key));
  if (!merge || !gaps.length) return { id: existing.id, outcome: 'existing' };
  await store.patch(type, existing.id, { ...Object.fromEntries(gaps), sharedBy: existing['sharedBy'] || stamps.sharedBy });
  return { id: existing.id, outcome: 'merged' };
}

/** A person or a deal goes out with the name of its account, for an id means nothing in another book. */
export function accountNameOf({ store }: App, type: string, record: Fields): Fields {
  const account = isJoined(type) && !record['company'] && accountWith(store, firstText(record, 'companyId', 'partnerId'));
  return account ? { company: account.name } : {};
}

/** A shared person or deal names its account; in the user's book it belongs to the one of that name. */
export async function accountNamedIn(app: App, type: string, payload: Fields): Promise<{ companyId?: string }> {
  const account = isJoined(type) && firstText(payload, 'company');
  if (!account) return {};
  const index = await app.use(companies).index();
  const companyId = index.named(account) ? index.onlyNamed(account) : (await partnerIndex(app.store)).named(account);
  return companyId ? { companyId } : {};
}

const isFields = (value: unknown): value is Fields => typeof value === 'object' && value !== null && !Array.isArray(value);
const rowsOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isFields) : []);

/**
 * What the sender has corrected of a template since the user added it replaces the user's copy, unless they have written in
 * that themselves: sequences go on with it, and no two templates of one name differ by a price.
 */
async function correctCopies({ store }: App, templates: readonly Fields[], sharedBy: string): Promise<boolean> {
  if (!templates.length || !sharedBy) return false;
  const added = (await store.find('shared_with_me', { fromEmail: sharedBy })).filter(({ acceptedAt }) => acceptedAt);
  const sent = added.flatMap(({ entityType, payload = {} }) => (entityType === 'followup' ? [payload] : rowsOf(payload['templates'])));
  const copies = store.getAll('followup').filter((own) => firstText({ ...own }, 'sharedBy') === sharedBy);
  let isCorrected = false;
  for (const template of templates) {
    // A sequence that waited for long may bring an older state of its templates.
    const earlier = sent.filter((one) => one['id'] === template['id'] && firstText(one, 'updatedAt') <= firstText(template, 'updatedAt'));
    for (const copy of copies) {
      const words = wordsOf({ ...copy });
      const taken = words !== wordsOf(template) && earlier.find((one) => wordsOf(one) === words);
      if (!taken) continue;
      const gone = Object.keys(ownFields('followup', taken)).map((field) => [field, undefined]);
      await store.patch('followup', copy.id, { ...Object.fromEntries(gone), ...ownFields('followup', template) });
      isCorrected = true;
    }
  }
  return isCorrected;
}

/** What a sequence does, with the words of its templates in the place of their ids. */
const stepsSaid = (steps: Fields[], template: (id: string) => Fields | undefined): Fields[] =>
  steps.map(({ followupId, ab: _ab, anchor: _anchor, tunedFrom: _from, tunedAt: _at, ...step }) => ({
    ...step,
    says: wordsOf(template(String(followupId ?? ''))),
  }));

/** Its templates come first, and its steps name the user's copies. Tests and events stay behind. */
async function adoptSequence(app: App, payload: Fields, accepting: Accepting): Promise<Materialized> {
  const { steps, source: _, ...sequence } = ownFields('sequence', isFields(payload['sequence']) ? payload['sequence'] : payload);
  const templates = rowsOf(payload['templates']);
  const said = stepsSaid(rowsOf(steps), (id) => templates.find((one) => one['id'] === id));
  const ownTemplate = (id: string): Fields => ({ ...app.store.get('followup', id) });
  const known = app.store
    .getAll('sequence')
    .filter(({ name = '' }) => plainName(name) === plainName(firstText(sequence, 'name')))
    .find((own) => isDeepStrictEqual(stepsSaid(rowsOf(own.steps), ownTemplate), said));
  if (known) return { id: known.id, outcome: 'existing' };
  const copies = new Map<string, string>();
  for (const template of templates) {
    // A template of the same name may say something else, so each is copied.
    const { id } = await _materializeAccount(app, 'followup', ownFields('followup', template), { ...accepting, knownId: '' });
    copies.set(firstText(template, 'id'), id);
  }
  const own = rowsOf(steps).map(({ ab: _ab, anchor: _anchor, tunedFrom: _from, ...step }) => ({
    ...step,
    followupId: copies.get(firstText(step, 'followupId')) ?? '',
  }));
  return _materializeAccount(app, 'sequence', { ...sequence, steps: own }, { ...accepting, knownId: '' });
}

/** A window on a teammate's zone. */
async function adoptZone({ store }: App, payload: Fields, sharedBy: string): Promise<Materialized> {
  const [roomToken, url] = [firstText(payload, 'roomToken'), firstText(payload, 'url')];
  if (!roomToken) throw new Refusal('That zone came without its link.');
  const [known] = await store.find('prospect_room', { roomToken });
  if (known) return { id: known.id, outcome: 'existing' };
  const fields = ['title', 'entityName', 'entityType', 'subjectId', 'variant'];
  const named = Object.fromEntries(fields.map((key) => [key, firstText(payload, key)]));
  const zone = { ...named, id: newId('Room-', 8), roomToken, url: /^https?:\/\//i.test(url) ? url : '', teamZone: true, sharedBy };
  return { id: (await store.put('prospect_room', zone)).id, outcome: 'created' };
}

async function adoptDocument(app: App, payload: Fields): Promise<Materialized> {
  const bytes = Buffer.from(firstText(payload, 'data'), 'base64');
  if (!bytes.length) throw new Refusal('Only the name of that document was shared, not its file.');
  const [filename, mimeType] = [firstText(payload, 'filename') || 'file', firstText(payload, 'mimeType')];
  return { id: (await app.use(documentFiling).fileInFolder('Shared with me', filename, mimeType, bytes)).id, outcome: 'created' };
}

/** People and deals may be added before their account, and deals before their people. */
export async function joinOthers(app: App, type: string, id: string): Promise<void> {
  if (type === 'company') for (const one of joined) await app.use(companies).joinNamed(one);
  if (type === 'opportunity') await app.use(deals).joinPeople([id]);
  else if (type === 'company' || type === 'contact') await app.use(deals).joinPeople();
}

/** What may be sent as a single record, and taken as one. */
export function travelsAlone(app: App, type: string): boolean {
  return [..._shareableTypes(app), 'followup', 'zone'].includes(type);
}

export interface Adopted {
  id: string;
  createdNew: boolean;
  /** The user's copy of a template took over what its sender had changed. */
  corrected: boolean;
}

export async function adopt(app: App, type: string, payload: Fields, sharedBy: string): Promise<Adopted> {
  if (!travelsAlone(app, type)) throw new Refusal(`You keep no records of the kind “${type}” to add this to.`);
  if (!Object.keys(payload).length) throw new Refusal('That share holds no record.');
  // Whoever adds a person that they know gets the phone number that they lacked.
  const accepting = { merge: true, stamps: { sharedBy } };

  async function byType(): Promise<Materialized> {
    if (type === 'zone') return adoptZone(app, payload, sharedBy);
    if (type === 'sequence') return adoptSequence(app, payload, accepting);
    if (type === 'document') return adoptDocument(app, payload);
    return _materializeAccount(app, type, { ...ownFields(type, payload), ...(await accountNamedIn(app, type, payload)) }, accepting);
  }
  const corrected = await correctCopies(app, type === 'followup' ? [payload] : rowsOf(payload['templates']), sharedBy);
  const { id, outcome } = await byType();
  if (outcome !== 'existing') await joinOthers(app, type, id);
  return { id, createdNew: outcome === 'created', corrected };
}
