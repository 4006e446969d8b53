import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Incoming, Store, Write } from '#core/server/store.ts';
import { capital } from '#core/shared/capital.ts';
import { newId, type AnyRecord } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { amountMeant } from '#book/records/shared/field-format.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { dayKey, normal } from '#packs/registry/shared/fields.ts';
import {
  methods,
  seasonFor,
  type Assigned,
  type Assignment,
  type BoardRow,
  type ClubMember,
  type ClubSeason,
  type Dues,
  type DuesBoard,
  type DuesPayment,
  type MemberDues,
  type PaymentToMark,
} from '../shared/club.ts';
import { paidBySubject, venmoParse, type VenmoPayment } from '../shared/venmo.ts';
import {
  cents,
  contactIndex,
  contactsOf,
  counts,
  duesOf,
  inSeason,
  isActive,
  isFor,
  load,
  needsMatch,
  num,
  personOf,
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

export const today = (app: App): string => localDay(new Date(app.now()));
export const noMember = (): Reply => refuse(200, 'no such member');
const order = ['Unpaid', 'Partial', 'Paid', 'No dues set', 'Waived'];

export async function readMemberDues(app: App, id: string): Promise<MemberDues | Reply> {
  const club = load(app, today(app));
  const member = club.members.find((one) => one.id === id);
  if (!member) return noMember();
  const season = seasonOf(member, club);
  const dues = duesOf(member, season, club);
  await writeBack(app, member, dues);
  const people = contactsOf(member, await contactIndex(app, [member])).map(personOf);
  return {
    ok: true,
    member: { id, name: str(member.name), role: str(member.role), venmoName: str(member.venmoName) },
    season: season ? { id: season.id, name: str(season.name), duesDue: str(season.duesDue) } : null,
    dues,
    people,
  };
}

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

/** What dues come from, and what is worked out of them, which nobody types. */
const duesFields = ['duesWaived', 'duesAmount', 'season', 'duesStatus', 'duesPaid', 'duesPaidDate'] as const;

function changesDues({ table, action, actor, record, previous }: Write): boolean {
  if (table !== 'club_member' || action === 'delete' || actor === 'system') return false;
  const [now, before] = [record, previous ?? {}] as { [field: string]: unknown }[];
  const isBack = isActive(record) && !(previous && isActive(previous));
  return isBack || (previous !== undefined && duesFields.some((field) => str(now![field]) !== str(before![field])));
}

/** What tells which season it is, and what is owed for it. */
const seasonFields = ['duesAmount', 'startDate', 'endDate', 'status', 'name'] as const;

function changesSeason({ table, action, record, previous }: Write): boolean {
  if (table !== 'club_season') return false;
  const [now, before] = [record, previous ?? {}] as { [field: string]: unknown }[];
  return action === 'delete' || seasonFields.some((field) => str(now![field]) !== str(before![field]));
}

/** What members owe and have paid follows a payment, a new member, their season, or dues that were written in a list or by the chat. */
export async function followDues(app: App, write: Write): Promise<void> {
  const { table, record, previous } = write;
  const isPayment = table === 'dues_payment';
  const isSeason = changesSeason(write);
  if (!isPayment && !isSeason && !changesDues(write)) return;
  const club = load(app, today(app));
  const payments = [record, previous].filter((one) => one !== undefined) as DuesPayment[];
  const isMeant = (member: ClubMember): boolean =>
    isSeason ? isActive(member) : isPayment ? payments.some((one) => isFor(one, member)) : member.id === record.id;
  await settleDues(app, club, isMeant);
}

async function settleDues(app: App, club: Club, isMeant: (member: ClubMember) => boolean): Promise<void> {
  for (const member of club.members.filter(isMeant)) await writeBack(app, member, duesOf(member, seasonOf(member, club), club));
}

/** What members owe changes over night where another season begins, for which nobody has paid. */
export function followCalendar(app: App): () => Promise<void> {
  let settled = '';
  return async () => {
    const day = today(app);
    if (day === settled) return;
    settled = day;
    await settleDues(app, load(app, day), isActive);
  };
}

export async function readBoard(app: App, id: string): Promise<DuesBoard | Reply> {
  const club = load(app, today(app));
  const season = club.seasons.find((one) => one.id === id);
  if (!season) return refuse(200, 'no such season');
  const members = club.members.filter((member) => isActive(member) && seasonOf(member, club) === season);
  const index = await contactIndex(app, members);
  const rows: BoardRow[] = [];
  for (const member of members) {
    const dues = duesOf(member, season, club);
    await writeBack(app, member, dues);
    const { payments: _payments, ...sums } = dues;
    const contacts = contactsOf(member, index);
    rows.push({
      id: member.id,
      name: str(member.name),
      role: str(member.role) || 'Member',
      group: str(member.group),
      venmoName: str(member.venmoName),
      contact: contacts.map((contact) => displayName('contact', contact)).join(', '),
      hasContact: contacts.length > 0,
      ...sums,
    });
  }
  rows.sort((a, b) => order.indexOf(a.status) - order.indexOf(b.status) || a.name.localeCompare(b.name));
  const sum = (of: (row: BoardRow) => number): number => cents(rows.reduce((total, row) => total + of(row), 0));
  const needs = club.payments
    .filter((payment) => needsMatch(payment) && inSeason(payment, season, club.seasons))
    .toSorted((a, b) => str(b.paidDate).localeCompare(str(a.paidDate)))
    .map(({ id: paymentId, payer, amount, paidDate, paymentNote, suggest = [] }) => {
      return {
        id: paymentId,
        payer: str(payer),
        amount: num(amount),
        paidDate: str(paidDate),
        note: str(paymentNote),
        suggest: suggest.map(String),
      };
    });
  return {
    ok: true,
    season: {
      id,
      name: str(season.name),
      duesAmount: num(season.duesAmount),
      duesDue: str(season.duesDue),
      venmoHandle: str(season.venmoHandle),
    },
    totals: {
      expected: sum(({ owed }) => owed),
      collected: sum(({ paid, owed }) => (owed ? Math.min(paid, owed) : paid)),
      outstanding: sum(({ balance }) => balance),
      paidUp: rows.filter(({ status }) => status === 'Paid').length,
      owing: rows.filter(({ owed }) => owed > 0).length,
    },
    members: rows,
    received: cents(
      club.payments.reduce((sum, one) => sum + (counts(one) && inSeason(one, season, club.seasons) ? num(one.amount) : 0), 0),
    ),
    needs,
    lastScan: app.loadConfig().clubVenmoScan ?? null,
  };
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
  const { createdAt: _createdAt, ...rest } = payment;
  for (const [at, member] of picked.entries()) {
    const amount = parts[at]!;
    const own = {
      ...ofMember(member),
      amount: String(amount),
      name: titles.dues_payment({ payer: payment.payer, amount }),
      status: 'Matched',
      suggest: undefined,
    };
    const id = at ? newId('Dues-') : paymentId;
    const sourceId = at && payment.sourceId ? `${payment.sourceId}#${at + 1}` : payment.sourceId;
    written.push(await store.put('dues_payment', { ...(at ? rest : payment), ...own, id, sourceId }));
    await store.link(id, member.id);
    if (season) await store.link(id, season.id);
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
