import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { everyAddress } from '#core/shared/header-addresses.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { normal, num, pointsAt, str, yes } from '#packs/registry/shared/fields.ts';

export { isActive, num, pointsAt, str, yes };
import { isActive, seasonFor, type ClubMember, type ClubSeason, type Dues, type DuesPayment, type Person } from '../shared/club.ts';

export const cents = (amount: number): number => Math.round(amount * 100 + 1e-7) / 100;
export const money = (amount: number): string => amount.toLocaleString('en-US', { style: 'currency', currency: 'USD' });

export type Role = 'youth' | 'adult' | 'coach' | 'volunteer';
export function roleOf({ role }: ClubMember): Role {
  const text = str(role);
  if (/coach|trainer|instructor|captain|\bleader/i.test(text)) return 'coach';
  if (/volunteer|parent|helper|\bboard\b|president|chair|treasurer|secretary|manager|director|mechanic/i.test(text)) return 'volunteer';
  return /adult|master|senior/i.test(text) ? 'adult' : 'youth';
}
export const isRider = (member: ClubMember): boolean => ['youth', 'adult'].includes(roleOf(member));

export interface ContactIndex {
  byId: ReadonlyMap<string, Contact>;
  byName: ReadonlyMap<string, Contact>;
  byEmail: ReadonlyMap<string, Contact>;
}
export interface Club {
  members: ClubMember[];
  seasons: ClubSeason[];
  payments: DuesPayment[];
  current: ClubSeason | undefined;
  today: string;
}

export function load({ store }: App, today: string): Club {
  const seasons = store.getAll('club_season');
  return {
    members: store.getAll('club_member'),
    payments: store.getAll('dues_payment'),
    seasons,
    current: seasonFor(seasons, today),
    today,
  };
}

/** Only the people whom members name are looked up, not the whole book. */
export async function contactIndex({ store }: App, members: readonly ClubMember[]): Promise<ContactIndex> {
  const wanted = new Set(members.flatMap(namedContacts).flatMap((name) => [name, normal(name)]));
  const meant: string[] = [];
  await eachInSteps(await store.findLiteSoon('contact', ['firstName', 'lastName', 'name', 'email']), (row) => {
    if (wanted.has(row.id) || wanted.has(str(row.email).toLowerCase()) || wanted.has(normal(displayName('contact', row))))
      meant.push(row.id);
  });
  const contacts = store.findLeanIds('contact', meant);
  const byName = new Map(contacts.toReversed().map((contact) => [normal(displayName('contact', contact)), contact]));
  return {
    byId: new Map(contacts.map((contact) => [contact.id, contact])),
    byName,
    byEmail: new Map(contacts.flatMap((contact) => (contact.email ? [[contact.email.toLowerCase(), contact]] : []))),
  };
}

function namedContacts(member: { contact?: unknown; contactRef?: unknown }): string[] {
  const reference = readRef(member.contactRef)?.[1];
  const lines = str(member.contact).split(/[;\n]/);
  // Lists from elsewhere hold "Okafor, Dana".
  const lastFirst = lines.flatMap((line) => (/^[^,]+,[^,]+$/.test(line) ? line.split(',').toReversed().map(str).join(' ') : []));
  // As mail programs and phones copy people: "Dana Okafor <dana@okafor.example>".
  const addresses = str(member.contact).match(everyAddress) ?? [];
  const names = [...addresses, ...lines.flatMap((line) => line.split(',')).map(str), ...lastFirst];
  return [reference ?? '', ...names].filter(Boolean);
}

export function contactsOf(member: ClubMember, { byId, byName, byEmail }: ContactIndex): Contact[] {
  const found = new Set<Contact>();
  for (const named of namedContacts(member)) {
    // Another person may bear the name of one who is known by reference or address.
    const isKnown = [...found].some((contact) => normal(displayName('contact', contact)) === normal(named));
    const contact = isKnown ? undefined : (byId.get(named) ?? byEmail.get(named.toLowerCase()) ?? byName.get(normal(named)));
    if (contact) found.add(contact);
  }
  return [...found];
}

async function linkFamily(app: App, now: ClubMember, before: ClubMember): Promise<void> {
  const index = await contactIndex(app, [now, before]);
  const family = contactsOf(now, index);
  for (const { id } of family) await app.store.link(now.id, id);
  for (const gone of contactsOf(before, index)) if (!family.includes(gone)) await app.store.unlink(now.id, gone.id);
}

/** Both parents lead to their child, also one who is written down after the child. */
export async function followFamily(app: App, { table, action, record, previous }: Write): Promise<void> {
  if (action === 'delete') return;
  if (table === 'contact') return followParent(app, record as Contact, previous as Contact | undefined);
  if (table !== 'club_member') return;
  const [now, before] = [record, previous ?? { id: record.id }] as [ClubMember, ClubMember];
  // Whoever makes a member links the one person whom its field names.
  const isLinked = !previous && !/[,;\n@]/.test(str(now.contact));
  if (str(now.contact) !== str(before.contact) && !isLinked) await linkFamily(app, now, before);
}

async function followParent(app: App, contact: Contact, previous: Contact | undefined): Promise<void> {
  const namesOf = (one: Contact): string[] => [normal(displayName('contact', one)), str(one.email).toLowerCase()].filter(Boolean);
  const known = new Set(previous && namesOf(previous));
  const news = new Set(namesOf(contact).filter((name) => !known.has(name)));
  if (!news.size) return;
  for (const { id, ...named } of await app.store.findLiteSoon('club_member', ['contact', 'contactRef'])) {
    const isChild = namedContacts(named).some((name) => news.has(normal(name)) || news.has(name.toLowerCase()));
    const member = isChild && app.store.get('club_member', id);
    if (member) await linkFamily(app, member, member);
  }
}

export const personOf = (contact: Contact): Person => ({
  id: contact.id,
  name: displayName('contact', contact),
  email: str(contact.email),
});

/**
 * The member's own season, else the current one; none where the member names one that is not there. Of several that share the
 * name, as those of two years often do, it is the one of today.
 */
export function seasonOf(member: ClubMember, { seasons, current, today }: Club): ClubSeason | undefined {
  if (!str(member.season)) return current;
  return seasonFor(
    seasons.filter((season) => pointsAt(member, 'season', season)),
    today,
  );
}

export const needsMatch = ({ status }: DuesPayment): boolean => /needs a match/i.test(str(status));
export const counts = (payment: DuesPayment): boolean => !needsMatch(payment) && !/not dues/i.test(str(payment.status));
export const isFor = (payment: DuesPayment, member: ClubMember): boolean =>
  payment.memberId ? payment.memberId === member.id : pointsAt(payment, 'member', member);

/** The season that a payment is for. Those of two years often share a name: then the day tells, where no reference does. */
export function paidSeason(payment: DuesPayment, seasons: readonly ClubSeason[]): ClubSeason | undefined {
  const meant = str(payment.season) ? seasons.filter((one) => pointsAt(payment, 'season', one)) : seasons;
  return seasonFor(meant, str(payment.paidDate));
}
export const inSeason = (payment: DuesPayment, season: ClubSeason, seasons: readonly ClubSeason[]): boolean =>
  paidSeason(payment, seasons) === season;
/** What a payment keeps of the member whom it is for. */
export const ofMember = ({ id, name }: ClubMember): Pick<DuesPayment, 'member' | 'memberId' | 'memberRef'> => {
  return { member: str(name), memberId: id, memberRef: `club_member:${id}` };
};
/** What a payment keeps of its season. */
export const ofSeason = (season: ClubSeason | undefined): Pick<DuesPayment, 'season' | 'seasonRef'> =>
  season ? { season: str(season.name), seasonRef: `club_season:${season.id}` } : { season: '' };

export function duesOf(member: ClubMember, season: ClubSeason | undefined, { payments, seasons }: Club): Dues {
  const isWaived = yes(member.duesWaived);
  const owed = isWaived ? 0 : num(member.duesAmount) || num(season?.duesAmount);
  const own = payments
    .filter((payment) => counts(payment) && isFor(payment, member) && (!season || inSeason(payment, season, seasons)))
    .toSorted((a, b) => str(b.paidDate).localeCompare(str(a.paidDate)));
  const paid = own.reduce((sum, { amount }) => sum + num(amount), 0);
  return {
    owed,
    paid: cents(paid),
    balance: Math.max(0, cents(owed - paid)),
    status: isWaived ? 'Waived' : owed <= 0 ? 'No dues set' : paid >= owed - 0.005 ? 'Paid' : paid > 0 ? 'Partial' : 'Unpaid',
    lastPaid: str(own[0]?.paidDate),
    payments: own.map(({ id, name, payer, amount, paidDate, method, paymentNote }) => ({
      id,
      // One that was typed or imported may say who paid in its name alone.
      payer: str(payer) || str(name),
      amount: num(amount),
      paidDate: str(paidDate),
      method: str(method),
      note: str(paymentNote),
    })),
  };
}

/** Keeps what was worked out on the member, for grids and lists; tells whether anything changed. */
export async function writeBack({ store }: App, member: ClubMember, { status, paid, lastPaid }: Dues): Promise<boolean> {
  const now = { duesStatus: status, duesPaid: paid ? String(paid) : '', duesPaidDate: lastPaid };
  if (Object.entries(now).every(([field, value]) => str(member[field as keyof typeof now]) === value)) return false;
  await store.patch('club_member', member.id, now, { actor: 'system' });
  return true;
}
