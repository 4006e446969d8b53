import { getDomain } from 'tldts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { LinkChange, Store } from '#core/server/store.ts';
import { isTableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { placeInAddress } from '#book/companies/shared/whole-address.ts';
import { mendedParts } from '#book/contacts/shared/person-name.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { plainAddress } from '#mail/mailbox/shared/account-query.ts';
import { isFirms, isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { countDone } from './rules.ts';

// Mail headers, spreadsheets and clips once left records in shapes that are wrong but look right. These sweeps change
// only what is provably wrong, and never file anew what is filed.

const bySystem = { actor: 'system' };

/** The records of a table for which `repairOf` has something to change are changed; gives their number. */
async function repairEach(app: App, type: Table, fields: string[], repairOf: (record: object) => object | undefined): Promise<number> {
  const { store } = app;
  const ids: string[] = [];
  await store.eachLite(type, fields, (row) => void (repairOf(row) && ids.push(row.id)));
  return countDone(app, ids, async (id) => {
    // Somebody may have written it since it was listed.
    const repair = repairOf(store.get(type, id) ?? {});
    return repair && store.patch(type, id, repair, bySystem);
  });
}

function repairedName(contact: object): { firstName: string; lastName: string } | undefined {
  const [given, last, whole] = ['firstName', 'lastName', 'name'].map((field) => firstText(contact, field)) as [string, string, string];
  const first = !given && !last && whole.indexOf(',') > 0 && !whole.includes('@') ? whole : given;
  if (!/[,\\]/.test(first + last)) return undefined;
  const parts = mendedParts(first, last);
  return parts.first === first && parts.last === last ? undefined : { firstName: parts.first, lastName: parts.last };
}

export async function _contactNameRepairSweep(app: App): Promise<void> {
  const count = await repairEach(app, 'contact', ['firstName', 'lastName', 'name'], repairedName);
  if (count) app.log(`[names] repaired ${count} comma/backslash-mangled contact name(s)`);
}

/** Answers to a person's mail were once stored with the person's id in place of their account's. */
export async function _sentAccountRepairSweep(app: App): Promise<void> {
  const count = await repairEach(app, 'email_send', ['companyId'], (sent) => {
    const person = app.store.get('contact', firstText(sent, 'companyId'));
    return person ? { companyId: person.companyId || person.partnerId } : undefined;
  });
  if (count) app.log(`[mail] filed ${count} sent mail(s) under the account of the person they were filed under`);
}

const squeezed = (name: string): string => name.toLowerCase().replace(/[^a-z0-9]/g, '');
const squeezedName = (account: object): string => squeezed(firstText(account, 'name', 'companyName'));
const addressFields = ['companyAddress', 'address'];

function repairedAddress(company: object): object | undefined {
  const name = squeezedName(company);
  const repairs = addressFields.flatMap((field) => {
    const parts = firstText(company, field).split(/[,\n]/).map(text).filter(Boolean);
    // "Harlow, Inc." has a comma of its own.
    const end = parts.findIndex((_, at) => squeezed(parts.slice(0, at + 1).join('')) === name);
    const rest = parts.slice(end + 1);
    // Who sits at "Union Station, Denver, CO 80202" may be called after the place: the only number there is the town's.
    const isStreet = /\d/.test(rest[0] ?? '') || rest.filter((part) => /\d/.test(part)).length > 1;
    return end >= 0 && name.length >= 3 && isStreet ? [[field, rest.join(', ')]] : [];
  });
  return repairs.length ? Object.fromEntries(repairs) : undefined;
}

export async function _companyAddrRepairSweep(app: App): Promise<void> {
  const count = await repairEach(app, 'company', ['name', 'companyName', ...addressFields], repairedAddress);
  if (count) app.log(`[addr] stripped the company name from ${count} saved address(es)`);
}

const placeFields = ['companyCity', 'companyState', 'companyZip', 'companyCountry'];

/** Accounts from before an address gave its town and state have neither in lists, though the map shows them there. */
export async function _companyTownSweep(app: App): Promise<void> {
  const count = await repairEach(app, 'company', ['companyAddress', ...placeFields], (company) =>
    firstText(company, ...placeFields.slice(0, 3)) ? undefined : placeInAddress(company),
  );
  if (count) app.log(`[addr] read town and state of ${count} account(s) out of the address`);
}

const siteFields = ['companyUrl', 'url', 'website', 'domain'];
const noAccounts = new Set('company contact opportunity lead product shared_room note activity document event list'.split(' '));
const registrable = (domain: string): string => getDomain(domain, { allowPrivateDomains: true }) ?? domain;

/** The registrable domain of an account's site; empty without one. */
export function _acctRecDom(account: object): string {
  const site = ownDomain(firstText(account, ...siteFields));
  return site && registrable(site);
}

/** The types of accounts beside companies: partners, then those of the user's own. */
export function _acctTypeSet({ use }: App): Set<Table> {
  return new Set<Table>(['partner', ...[...use(customTypes).all().keys()].filter(isTableName).filter((type) => !noAccounts.has(type))]);
}

/** What an account claims people by: the domain of its site or, without one, its name. Empty when it claims nobody. */
function claimOf(account: object): string {
  const site = _acctRecDom(account);
  if (site) return isFirms(site) ? site : '';
  const name = squeezedName(account);
  return name.length >= 4 ? name : '';
}

interface Orphan {
  id: string;
  /** The list of accounts that they were taken off, as its JSON text. */
  takenOff: string;
  /** By which an account may claim them. Names hold no dot and domains do, so the two never meet. */
  claims: string[];
}
const wasTakenOff = ({ takenOff }: Orphan, accountId: string): boolean => takenOff.includes(JSON.stringify(accountId));

interface Claimant {
  kind: Table;
  id: string;
  name: string;
  /** Of two that claim somebody, the lower comes first. */
  rank: number;
}

/** The contacts under no account whose address tells of a firm that is not the user's own. */
async function orphansOf({ store, loadConfig }: App): Promise<Orphan[]> {
  const own = [..._ownMailDomains(loadConfig())];
  const orphans: Orphan[] = [];
  await store.eachLite('contact', ['email', 'companyId', 'partnerId', 'takenOff'], ({ id, email, companyId, partnerId, takenOff }) => {
    const domain = companyId || partnerId ? undefined : /^[^@]+@(.+)/.exec(plainAddress(email))?.[1];
    if (!domain || isFreeMail(domain) || own.some((one) => domain === one || domain.endsWith(`.${one}`))) return;
    const site = registrable(domain);
    orphans.push({ id, takenOff: text(takenOff), claims: [...new Set([site, domain, squeezed(site.split('.')[0]!)])] });
  });
  return orphans;
}

/** Notes whom somebody takes off an account: they may have left it, whatever their address says. */
export function noteTakenOff(contact: AnyRecord, previous: AnyRecord | undefined): void {
  const [home, before] = [contact, previous].map((record) => record?.['companyId'] || record?.['partnerId']);
  const former = [contact['takenOff'] ?? []].flat().filter((id) => id !== home);
  const takenOff = home || !before ? former : [...new Set([...former, before])];
  if (takenOff.length) contact['takenOff'] = takenOff;
  else delete contact['takenOff'];
}

/** The same of an account that has its people by their links alone. */
export async function noteUnlinked(app: App, { action, a, b }: LinkChange): Promise<void> {
  const { store } = app;
  if (action !== 'unlink') return;
  for (const [contactId, accountId] of [
    [a, b],
    [b, a],
  ] as const) {
    const contact = store.get('contact', contactId);
    const isAlone = contact && !contact.companyId && !contact.partnerId && !contact.takenOff?.includes(accountId);
    if (isAlone && [..._acctTypeSet(app)].some((type) => store.text(type, accountId)))
      await store.patch('contact', contactId, { takenOff: [...(contact.takenOff ?? []), accountId] }, bySystem);
  }
}

/** False where the contact has a home by now. */
async function adopt(store: Store, contactId: string, { kind, id, name }: Omit<Claimant, 'rank'>): Promise<boolean> {
  const contact = store.get('contact', contactId);
  const home = kind === 'company' ? { companyId: id } : kind === 'partner' ? { partnerId: id } : undefined;
  if (!contact || contact.companyId || contact.partnerId || (!home && store.getLinked(contactId).includes(id))) return false;
  await store.patch('contact', contactId, { ...home, company: contact.company || name }, bySystem);
  await store.link(id, contactId);
  return true;
}

/** Files the contacts without an account whose address is at this account's domain under it; gives their number. */
export async function _adoptOrphanContactsFor(app: App, kind: Table, account: { id: string }): Promise<number> {
  const claim = account.id && claimOf(account);
  const claimed = claim ? (await orphansOf(app)).filter((one) => one.claims.includes(claim) && !wasTakenOff(one, account.id)) : [];
  return countDone(app, claimed, ({ id }) =>
    adopt(app.store, id, { kind, id: account.id, name: firstText(account, 'name', 'companyName') }),
  );
}

/** The accounts that claim each of some domains and names: companies first, then partners, then the other types. */
async function claimantsOf(store: Store, kinds: readonly Table[], wanted: readonly Orphan[]): Promise<Map<string, Claimant[]>> {
  const claimants = new Map<string, Claimant[]>();
  await eachInSteps(wanted, ({ claims }) => claims.forEach((claim) => claimants.set(claim, [])));
  let rank = 0;
  for (const kind of kinds) {
    await eachInSteps(await store.findLiteSoon(kind, ['name', 'companyName', ...siteFields]), (account) => {
      claimants.get(claimOf(account))?.push({ kind, id: account.id, name: firstText(account, 'name', 'companyName'), rank: (rank += 1) });
    });
  }
  return claimants;
}

export async function _orphanAdoptSweep(app: App): Promise<void> {
  const { store } = app;
  const orphans = await orphansOf(app);
  if (!orphans.length) return;
  const kinds: Table[] = ['company', ..._acctTypeSet(app)];
  const claimants = await claimantsOf(store, kinds, orphans);
  const total = await countDone(app, orphans, async (orphan) => {
    const { id, claims } = orphan;
    const all = claims.flatMap((claim) => claimants.get(claim) ?? []);
    const claiming = all.filter((account) => !wasTakenOff(orphan, account.id)).toSorted((a, b) => a.rank - b.rank);
    // A link alone counts as a home: who has one goes to no other account.
    const homes = claiming.length ? store.getLinked(id).filter((linked) => kinds.some((kind) => store.text(kind, linked))) : [];
    const first = claiming.find((account) => homes.every((home) => home === account.id));
    return first && adopt(store, id, first);
  });
  if (total) app.log(`[adopt] homed ${total} orphan contact(s) under the account whose domain their email carries`);
}
