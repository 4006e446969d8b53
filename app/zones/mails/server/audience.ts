// Who may read a zone's part of the digest: its own side, never its customers, who are what the digest is about.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import { roster } from '#team/organization/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import { zoneDesk } from '#zones/hub/server/door.ts';
import type { Viewer } from '#zones/hub/shared/payload.ts';
import type { Zone, ZoneRow } from '#zones/hub/shared/zone.ts';
import { addressList, plainAddress, type Colleague, type Recipient } from '../shared/digest.ts';

type PartnerPeople = ReadonlyMap<string, string[]>;
const mostColleagues = 500;

export async function liveZones(app: App): Promise<ZoneRow[]> {
  return (await app.use(zoneDesk).rows()).filter(({ published, archivedAt }) => published && !archivedAt);
}

/** The addresses behind ids that name a partner or one of its people. */
export async function _zoneDigestPartnerPeople(store: Store, ids: string[]): Promise<PartnerPeople> {
  const people = new Map<string, string[]>(ids.map((id) => [id, []]));
  if (!ids.length) return people;
  const add = (id: string, address: string): unknown => plainAddress(address) && people.get(id)?.push(plainAddress(address));
  for (const partner of store.findLiteIds('partner', ['email', 'contactEmail'], ids)) {
    for (const field of ['email', 'contactEmail']) add(partner.id, firstText(partner, field));
  }
  for (const company of store.findLiteIds('company', ['isPartner', '_etype', 'companyEmail', 'email'], ids)) {
    if (company.isPartner || company._etype === 'partner') add(company.id, firstText(company, 'companyEmail', 'email'));
  }
  const homed = await store.findAny('contact', { companyId: ids, partnerId: ids });
  for (const contact of [...store.findLiteIds('contact', ['email'], ids), ...homed]) {
    for (const field of ['id', 'partnerId', 'companyId']) add(firstText(contact, field), firstText(contact, 'email'));
  }
  return people;
}

export function _zoneDigestAudience(zone: Zone, me: string, partnerPeople: PartnerPeople): Set<string> {
  const { viewers = {}, team = [], partners = [], partnerIds = [] } = zone.content ?? {};
  // A Work Zone is read by colleagues and partners: there they are whom the digest is about.
  const isOwnSide = ({ kind = '', role = '' }: Viewer): boolean => /^(team|partner)$/i.test(kind) || /^internal$/i.test(role);
  const ownSide = zone.variant === 'work' ? [] : Object.values(viewers).filter(isOwnSide);
  const addresses = [
    ...[...ownSide, ...team, ...partners].map(({ email }) => email),
    ...['ownerEmail', 'createdByEmail', 'owner', 'sellerEmail', 'assignedTo'].map((field) => firstText(zone, field)),
    ...('teamEmails' in zone && Array.isArray(zone.teamEmails) ? zone.teamEmails : []),
    ...partnerIds.flatMap((id) => partnerPeople.get(id) ?? []),
  ];
  return new Set([me.toLowerCase(), ...addresses.map(plainAddress).filter(Boolean)]);
}

/** A zone with the addresses of those who may hear of it. */
export interface CoveredZone {
  row: ZoneRow;
  audience: Set<string>;
}

/** The zones that the digest covers. One that a teammate shared is for the user alone: its team hears from its owner. */
export async function coveredZones(app: App): Promise<CoveredZone[]> {
  const { userEmail, zoneDigestScope } = app.loadConfig();
  const me = plainAddress(userEmail);
  const rows = (await liveZones(app)).filter(({ teamZone }) => !teamZone || zoneDigestScope === 'all');
  const read: (CoveredZone & { partnerIds: string[] })[] = [];
  await eachInSteps(rows, (row) => {
    const zone = row.teamZone ? null : app.store.get('prospect_room', row.id);
    read.push({
      row,
      audience: zone ? _zoneDigestAudience(zone, me, new Map()) : new Set([me]),
      partnerIds: zone?.content?.partnerIds ?? [],
    });
  });
  // Partners are looked up for all zones at once, so that no zone's content is held meanwhile.
  const people = await _zoneDigestPartnerPeople(
    app.store,
    read.flatMap(({ partnerIds }) => partnerIds),
  );
  return read.map(({ row, audience, partnerIds }) => ({
    row,
    audience: new Set([...audience, ...partnerIds.flatMap((id) => people.get(id) ?? [])]),
  }));
}

export const nameOf = ({ entityName, title }: Pick<Zone, 'entityName' | 'title'>): string => entityName || title || 'Zone';

/** Whoever is on a zone gets the digest unasked, and so only while they take mail. */
export async function recipientsOf(app: App, covered: CoveredZone[]): Promise<Recipient[]> {
  const { userEmail, zoneDigestEmails } = app.loadConfig();
  const listed = new Set([plainAddress(userEmail), ...addressList(zoneDigestEmails)]);
  const onPages: string[] = [];
  for (const email of new Set(covered.flatMap(({ audience }) => [...audience])))
    if (!app.use(teammates).hasLeft(email) && !(await whyNoMail(app, email))) onPages.push(email);
  return [...new Set([...listed, ...onPages])].filter(Boolean).map((email) => ({
    email,
    auto: !listed.has(email),
    zones: covered.filter(({ audience }) => audience.has(email)).map(({ row }) => nameOf(row)),
  }));
}

/** The organization's people and whoever is on file at its domain, then connections. */
export async function colleaguesOf({ store, use, loadConfig }: App): Promise<Colleague[]> {
  const me = plainAddress(loadConfig().userEmail);
  const domain = me.split('@')[1];
  const ending = domain && !isFreeMail(domain) ? `@${domain}` : undefined;
  const found = new Map<string, Colleague>();
  const add = (one: Colleague): unknown => one.email && one.email !== me && !found.has(one.email) && found.set(one.email, one);
  for (const member of await use(roster)()) {
    const email = plainAddress(member.email);
    add({ email, org: true, name: member.name || email });
  }
  await eachInSteps(await store.findLiteSoon('contact', ['email', 'firstName', 'lastName', 'isConnection']), (contact) => {
    const email = plainAddress(contact.email);
    const org = ending !== undefined && email.endsWith(ending);
    if (org || contact.isConnection) add({ email, org, name: personName(contact) || email });
    return found.size < mostColleagues;
  });
  return [...found.values()].sort((a, b) => Number(b.org) - Number(a.org) || a.name.localeCompare(b.name));
}
