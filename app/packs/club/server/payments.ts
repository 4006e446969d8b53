/** Payments of dues: typed by the treasurer, told by Venmo's mails, and given to the members whom they are for. */
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Incoming, Store, Write } from '#core/server/store.ts';
import { capital } from '#core/shared/capital.ts';
import { newId, type AnyRecord } from '#core/shared/records.ts';
import { amountMeant } from '#book/records/shared/field-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { dayKey, normal } from '#packs/registry/shared/fields.ts';
import {
  methods,
  seasonFor,
  type Assigned,
  type Assignment,
  type ClubMember,
  type ClubSeason,
  type Dues,
  type DuesPayment,
  type PaymentToMark,
} from '../shared/club.ts';
import { paidBySubject, venmoParse, type VenmoPayment } from '../shared/venmo.ts';
import { noMember, today } from './dues.ts';
import {
  cents,
  contactIndex,
  contactsOf,
  duesOf,
  isActive,
  isFor,
  load,
  needsMatch,
  num,
  ofMember,
  ofSeason,
  paidSeason,
  seasonOf,
  str,
  writeBack,
  type Club,
  type ContactIndex,
} from './records.ts';
import { titles } from './titles.ts';

/**
 * A payment that was given to another member on its page or in a list counts for that one: the id goes with the name, and
 * nobody is asked any more whose it is.
 */
export function followMember({ table, record, previous }: Incoming, store: Store): void {
  if (table !== 'dues_payment' || !previous) return;
  const [payment, before] = [record, previous] as [DuesPayment, DuesPayment];
  if (payment.memberId !== before.memberId || (payment.member === before.member && payment.memberRef === before.memberRef)) return;
  const named = readRef(payment.memberRef)?.[1];
  const isRenamed = !named && payment.memberId && normal(store.get('club_member', payment.memberId)?.name) === normal(payment.member);
  if (!isRenamed) payment.memberId = named ?? '';
  const isAsked = payment.status === before.status && needsMatch(payment);
  if (named && isAsked) Object.assign(payment, { status: 'Matched', suggest: undefined });
}

export async function recordPayment(
  app: App,
  { memberId, amount: typed, method = '', date, note, payer }: PaymentToMark,
): Promise<{ ok: true; payment: { id: string; amount: number; method: string }; dues: Dues } | Reply> {
  const club = load(app, today(app));
  const member = club.members.find(({ id }) => id === memberId);
  if (!member) return noMember();
  const season = seasonOf(member, club);
  const given = amountMeant(str(typed));
  // What can't be read must not count as the whole balance.
  if (str(typed) && given === undefined) return refuse(200, 'Type the amount as a number, such as 50 or 49.50.');
  const amount = given || duesOf(member, season, club).balance;
  if (!(amount > 0)) return refuse(200, 'Nothing owed. Type an amount to record one anyway.');
  const [contact] = contactsOf(member, await contactIndex(app, [member]));
  const from = str(payer) || (contact && displayName('contact', contact)) || str(member.name);
  const payment = await app.store.put('dues_payment', {
    id: newId('Dues-'),
    name: titles.dues_payment({ payer: from, amount }),
    ...ofMember(member),
    payer: from,
    amount: String(amount),
    paidDate: dayKey(date) || today(app),
    method: (methods as readonly string[]).includes(method.toLowerCase()) ? capital(method) : 'Cash',
    ...ofSeason(season),
    status: 'Matched',
    paymentNote: str(note).slice(0, 500),
    vertical: 'club',
  });
  await app.store.link(payment.id, memberId);
  if (season) await app.store.link(payment.id, season.id);
  const dues = duesOf(member, season, { ...club, payments: [...club.payments, payment] });
  await writeBack(app, member, dues);
  return { ok: true, payment: { id: payment.id, amount, method: payment.method! }, dues };
}

/** The active members whom a payer's name fits, each once. */
export function candidatesFor(index: ContactIndex, members: readonly ClubMember[], payer: string): ClubMember[] {
  const name = normal(payer);
  return members.filter((member) => {
    const known = [member.venmoName, member.name, ...contactsOf(member, index).map((contact) => displayName('contact', contact))];
    return name && isActive(member) && known.some((one) => normal(one) === name);
  });
}

/**
 * The member whom a payment is for, where nobody need be asked: the only one who fits, or the one whom this payer paid for
 * before. More than that one owes may be for a brother or a sister who owes something, too; dues for two are for a friend whom
 * nothing ties to the payer.
 */
function surelyFor(candidates: readonly ClubMember[], payer: string, amount: number, club: Club): ClubMember | undefined {
  const duesNow = (member: ClubMember): Dues => duesOf(member, seasonOf(member, club), club);
  const [only, ...others] = candidates;
  if (only && !others.length) {
    const { owed, balance } = duesNow(only);
    return owed > 0 && amount >= balance + owed ? undefined : only;
  }
  const [known, another] = candidates.filter(({ venmoName }) => normal(venmoName) === normal(payer));
  if (!known || another) return undefined;
  const isOwing = (member: ClubMember): boolean => member !== known && duesNow(member).balance > 0;
  return amount <= duesNow(known).balance || !candidates.some(isOwing) ? known : undefined;
}

/** A payment that was deleted doesn't come back with the next look at the mails. */
export async function followDropped({ saveConfig }: App, { table, action, record }: Write): Promise<void> {
  const { sourceId } = record as DuesPayment;
  if (table !== 'dues_payment' || action !== 'delete' || !sourceId) return;
  await saveConfig(({ clubVenmoDropped = [] }) => ({ clubVenmoDropped: [...new Set([...clubVenmoDropped, mailOf(sourceId)])] }));
}
/** A payment that was split has parts of one mail. */
const mailOf = (sourceId: string): string => sourceId.replace(/#\d+$/, '');

/**
 * The season that the day falls in, unless those who may have paid all ride in another: many pay for the next one early. Where
 * nobody is known to have paid, that goes for the whole club, for only its board offers them.
 */
function seasonMeant(candidates: readonly ClubMember[], day: string, club: Club): ClubSeason | undefined {
  const ofDay = seasonFor(club.seasons, day);
  const theirs = (candidates.length ? candidates : club.members.filter(isActive)).map((member) => seasonOf(member, club));
  return theirs.includes(ofDay) ? ofDay : (theirs.find(Boolean) ?? ofDay);
}

const fortnightMs = 14 * 86_400_000;

/** What a treasurer wrote down as Venmo told of it, or brought in with a list: its mail brings no other payment. */
function writtenDown(payment: VenmoPayment, candidates: readonly ClubMember[], { payments }: Club): DuesPayment | undefined {
  const { payer, amount, paidDate } = payment;
  const isTheirs = (one: DuesPayment): boolean =>
    normal(one.payer || one.name) === normal(payer) || candidates.some((member) => isFor(one, member));
  const isNear = (one: DuesPayment): boolean => Math.abs(Date.parse(dayKey(one.paidDate)) - Date.parse(paidDate)) <= fortnightMs;
  return payments.find(
    (one) => !one.sourceId && /venmo/i.test(str(one.method)) && num(one.amount) === amount && isNear(one) && isTheirs(one),
  );
}

/** Files what Venmo's mails tell of new payments; a payer whom exactly one member fits is matched at once. */
export async function scanVenmo(app: App): Promise<{ ok: true; looked: number; filed: number; matched: number; needs: number }> {
  const { store } = app;
  const rows = await store.findLiteSoon('email', ['from', 'addr', 'subject']);
  const told = rows.filter(({ from, addr, subject }) => /venmo/i.test(String(from || addr || '')) && paidBySubject(subject));
  const mails = store.findLeanIds(
    'email',
    told.map(({ id }) => id),
  ) as (AnyRecord & { [field: string]: unknown })[];
  const payments = mails.flatMap((mail) => venmoParse(mail) ?? []);
  const club = load(app, today(app));
  const known = new Set([...club.payments.map(({ sourceId }) => sourceId), ...(app.loadConfig().clubVenmoDropped ?? [])]);
  const index = await contactIndex(app, club.members);
  let [filed, matched] = [0, 0];
  for (const mail of payments) {
    const { payer, amount, note, paidDate, sourceId } = mail;
    // One id for each mail: a second look at the same time, or on another computer, files nothing twice.
    const id = `Dues-${createHash('sha256').update(sourceId).digest('hex').slice(0, 16)}`;
    if (known.has(sourceId) || store.get('dues_payment', id)) continue;
    known.add(sourceId);
    const candidates = candidatesFor(index, club.members, payer);
    const written = writtenDown(mail, candidates, club);
    if (written) {
      // The next mail of the same amount is another payment.
      const now = await store.patch('dues_payment', written.id, { sourceId });
      club.payments = club.payments.map((one) => (now && one === written ? now : one));
      continue;
    }
    const sure = surelyFor(candidates, payer, amount, club);
    const day = paidDate || club.today;
    const season = seasonMeant(sure ? [sure] : candidates, day, club);
    const payment = await store.put('dues_payment', {
      id,
      name: titles.dues_payment({ payer, amount }),
      payer,
      amount: String(amount),
      paidDate: day,
      method: 'Venmo',
      ...ofSeason(season),
      paymentNote: note,
      sourceId,
      vertical: 'club',
      ...(sure ? { status: 'Matched', ...ofMember(sure) } : { status: 'Needs a match', suggest: candidates.map(({ id }) => id) }),
    });
    club.payments.push(payment);
    filed += 1;
    if (!sure) continue;
    matched += 1;
    await store.link(payment.id, sure.id);
    if (season) await store.link(payment.id, season.id);
    await writeBack(app, sure, duesOf(sure, season, club));
  }
  await app.saveConfig({ clubVenmoScan: new Date(app.now()).toISOString() });
  return { ok: true, looked: payments.length, filed, matched, needs: filed - matched };
}

/** What each member's part of a payment is: up to the balance, the rest to the last. */
export function shares(total: number, balances: readonly number[]): number[] {
  let left = total;
  return balances.map((balance, at) => {
    const share = at === balances.length - 1 ? left : Math.min(left, balance || total / balances.length);
    left = cents(left - share);
    return cents(share);
  });
}

/** What a payment brings one member: the first part is the payment itself, each other one a payment of its own. */
function partOf(payment: DuesPayment, at: number, member: ClubMember, amount: number): DuesPayment {
  const own = {
    ...ofMember(member),
    amount: String(amount),
    name: titles.dues_payment({ payer: payment.payer, amount }),
    status: 'Matched',
    suggest: undefined,
  };
  if (!at) return { ...payment, ...own };
  const { createdAt: _createdAt, sourceId, ...rest } = payment;
  return { ...rest, ...own, id: newId('Dues-'), ...(sourceId && { sourceId: `${sourceId}#${at + 1}` }) };
}

export async function settlePayment(app: App, { paymentId, memberIds = [], notDues }: Assignment): Promise<Assigned | Reply> {
  const { store } = app;
  const payment = store.get('dues_payment', paymentId);
  if (!payment) return refuse(200, 'no such payment');
  if (notDues) {
    await store.patch('dues_payment', paymentId, { status: 'Not dues', suggest: undefined });
    return { ok: true, notDues: true };
  }
  // Its first part stands on a member already, and a second press would take it from there.
  if (payment.status === 'Matched') return refuse(200, 'This payment is matched already.');
  const ids = memberIds.map(str).filter(Boolean);
  if (!ids.length) return refuse(200, 'Pick the member this payment is for.');
  const club = load(app, today(app));
  const picked = [...new Set(ids)].flatMap((id) => club.members.find((member) => member.id === id) ?? []);
  if (!picked.length) return noMember();
  const season = paidSeason(payment, club.seasons) ?? seasonFor(club.seasons, str(payment.paidDate));
  const parts = shares(
    num(payment.amount),
    picked.map((member) => duesOf(member, season, club).balance),
  );
  const written: DuesPayment[] = [];
  for (const [at, member] of picked.entries()) {
    const part = await store.put('dues_payment', partOf(payment, at, member, parts[at]!));
    written.push(part);
    await store.link(part.id, member.id);
    if (season) await store.link(part.id, season.id);
  }
  const [only] = picked;
  if (picked.length === 1 && !str(only!.venmoName) && payment.payer)
    await store.patch('club_member', only!.id, { venmoName: payment.payer });
  const after: Club = { ...club, payments: [...club.payments.filter(({ id }) => id !== paymentId), ...written] };
  for (const member of picked) await writeBack(app, member, duesOf(member, seasonOf(member, after), after));
  return { ok: true, assigned: picked.map(({ id, name }, at) => ({ id, name: str(name), amount: parts[at]! })) };
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** When the mails were last looked through for payments. */
    clubVenmoScan: string;
    /** The mails whose payments the user deleted. */
    clubVenmoDropped: string[];
  }
}
