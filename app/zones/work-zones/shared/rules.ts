/** Which accounts a Work Zone holds, where each stands, and what they add up to. */
import { _emailHeaderAddrs, addressIn, isFullAddress as isAddress } from '#core/shared/header-addresses.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen, isWon } from '#book/deals/shared/stages.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import { NOTIFY, type Lens, type Notify, type PlacedAccount, type WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { RepFigures } from '#zones/hub/shared/work.ts';
import { momentOf, type MeetingRow } from './meetings.ts';

export { isAddress };

/** How long a win is an account's headline. */
export const WON_HEAD_DAYS = 30;
const hour = 3_600_000;
const day = 24 * hour;
const mostReaders = 12;

/** Mail programs copy an address as "Ben Ash <ben@…>". */
export function personKey(email: unknown): string {
  const key = String(email ?? '')
    .trim()
    .toLowerCase();
  return (key.endsWith('>') && addressIn(key)) || key;
}

export interface TypedPerson {
  name: string;
  email: string;
  title: string;
}
/** Somebody typed by hand. An address that is copied from a mail brings the name beside it. */
export function typedPerson({ name, email, title }: TypedPerson): TypedPerson {
  return { email: personKey(email), name: name.trim() || (_emailHeaderAddrs(email)[0]?.name ?? ''), title: title.trim() };
}

/** Only a share that asks for it makes a manager's page. */
export function lensFromRole(role: string | undefined = '', outside?: boolean): Lens {
  const named = role.toLowerCase();
  if (outside || named === 'partner') return 'partner';
  if (['exec', 'executive', 'sponsor'].includes(named)) return 'exec';
  return ['cs', 'am', 'account manager', 'customer success'].includes(named) ? 'am' : 'team';
}

/** Whether amounts of money and the words of mails stay out of all that the readers get. */
export function isForPartner({ lens, partnerId, outside }: Pick<WorkZone, 'lens' | 'partnerId' | 'outside'>): boolean {
  return lens === 'partner' || Boolean(partnerId) || outside === true;
}

/** One address has one page: why somebody can't get another one beside their own, which it would replace; empty when they can. */
export function pageInTheWay(own: WorkZone | undefined, wanted: { lens?: string | undefined; partnerId?: string | undefined }): string {
  if (!own || (own.partnerId && own.partnerId === wanted.partnerId)) return '';
  let has = '';
  if (own.partnerId) has = `reads the page of ${own.partnerName || 'a partner'}`;
  // It would show an outsider the whole pipeline.
  else if (wanted.lens === 'manager') has = isForPartner(own) ? 'has a partner’s page' : '';
  else if (own.lens === 'manager' || own.demo) has = 'has a Sales Zone';
  return has && `${own.name || own.email} ${has}: one address has one page.`;
}

export function notifyOf({ notify }: Pick<WorkZone, 'notify'>): Notify {
  return notify && NOTIFY.includes(notify) ? notify : 'updates';
}

export interface PageReader {
  name: string;
  email: string;
  title: string;
}
/** A Partner Zone's other readers. */
export function readersOf({ readers, email: own }: Pick<WorkZone, 'readers' | 'email'>): PageReader[] {
  const byAddress = new Map<string, PageReader>();
  for (const one of firstOf(readers, Infinity)) {
    const email = personKey(one.email);
    if (isAddress(email) && email !== personKey(own) && !byAddress.has(email))
      byAddress.set(email, { name: cut(one.name, 90), email, title: cut(one.title, 90) });
  }
  return [...byAddress.values()].slice(0, mostReaders);
}

/** What the rules ask about the accounts on file. */
export interface AccountBook {
  /** Nothing for an account that is not on file any more. */
  nameOf(cid: string): string | undefined;
  /** The accounts whose team lists this address. */
  withMember(email: string): readonly string[];
}
export interface ResolvedAccount extends Partial<PlacedAccount> {
  cid: string;
  name: string;
  source: 'added' | 'team' | 'pipeline';
  tell: string;
}

/** In no order; a colleague may have ten thousand. */
export function* accountsOf(
  zone: Pick<WorkZone, 'accounts' | 'excluded' | 'filter' | 'email' | 'lens'>,
  book: AccountBook,
  pipelineIds: readonly string[] = [],
): Iterable<ResolvedAccount> {
  const isManagers = zone.lens === 'manager';
  const left = new Set(zone.excluded);
  function* take(row: Omit<ResolvedAccount, 'name'>): Iterable<ResolvedAccount> {
    const name = left.has(row.cid) ? undefined : book.nameOf(row.cid);
    left.add(row.cid);
    if (name !== undefined) yield { ...row, name: cut(name || row.cid, 120) };
  }
  // An account that was added twice stands as it was added last.
  for (const row of new Map(zone.accounts.map((one) => [one.cid, one])).values())
    yield* take({ ...row, tell: row.tell ?? '', source: 'added' });
  const own = personKey(zone.email);
  const source = isManagers ? 'pipeline' : 'team';
  const joined = isManagers ? pipelineIds : zone.filter?.accountTeam !== false && own ? book.withMember(own) : [];
  for (const cid of joined) yield* take({ cid, source, addedAt: '', tell: '' });
}

export interface Standing {
  status: 'current' | 'previous';
  why: string;
  archivedBy?: string;
  archivedAt?: string;
}

/** The won deal that still is the account's headline. */
export function recentWin<Deal extends Partial<Opportunity>>(deals: readonly Deal[], now: number): Deal | undefined {
  const since = (deal: Deal): number => now - Date.parse(closedAt(deal));
  return deals.filter((deal) => isWon(deal) && since(deal) < WON_HEAD_DAYS * day).sort((a, b) => since(a) - since(b))[0];
}

export function statusOf(
  { cid }: { cid: string },
  { opps }: { opps: readonly Partial<Opportunity>[] },
  archived: WorkZone['archived'],
  now: number,
): Standing {
  const mark = archived && Object.hasOwn(archived, cid) ? archived[cid] : undefined;
  if (mark) {
    const archivedBy = cut(mark.by, 60);
    return { status: 'previous', why: archivedBy ? `archived by ${archivedBy}` : 'archived', archivedBy, archivedAt: mark.at };
  }
  if (opps.some(isOpen)) return { status: 'current', why: '' };
  if (recentWin(opps, now)) return { status: 'current', why: 'closed won' };
  if (opps.length) return { status: 'previous', why: opps.some(isWon) ? 'closed won' : 'closed lost' };
  return { status: 'current', why: 'no deal yet' };
}

export const amountOf = ({ amount }: { amount?: unknown }): number => readAmount(amount) ?? 0;

export function kpisOf(
  accounts: readonly (Pick<ResolvedAccount, 'cid'> & Pick<Standing, 'status'>)[],
  facts: ReadonlyMap<string, { opps: readonly Partial<Opportunity>[]; meetings: readonly MeetingRow[]; lastAt: string }>,
  now: number,
): Required<RepFigures> & { accounts: number; previous: number; lostAmount: number } {
  const held = accounts.flatMap(({ cid }) => facts.get(cid) ?? []);
  const deals = held.flatMap(({ opps, lastAt }) => opps.map((deal) => ({ deal, lastAt })));
  const open = deals.filter(({ deal }) => isOpen(deal));
  const closed = deals.filter(({ deal }) => !isOpen(deal)).map(({ deal }) => deal);
  const [won, lost] = [closed.filter(isWon), closed.filter((deal) => !isWon(deal))];
  const sum = (list: readonly Partial<Opportunity>[]): number => list.reduce((total, deal) => total + amountOf(deal), 0);
  const within = (time: string | undefined, days: number): boolean => now - Date.parse(time ?? '') < days * day;
  // The app writes to a deal by itself, its score for one: that moves nothing.
  const movedAt = ({ stageEnteredAt, createdAt, updatedAt }: Partial<Opportunity>): string | undefined =>
    stageEnteredAt || createdAt || updatedAt;
  const current = accounts.filter(({ status }) => status === 'current').length;
  return {
    accounts: accounts.length,
    current,
    previous: accounts.length - current,
    openDeals: open.length,
    pipeline: sum(open.map(({ deal }) => deal)),
    won: won.length,
    wonAmount: sum(won),
    lost: lost.length,
    lostAmount: sum(lost),
    meetingsWeek: held.flatMap(({ meetings }) => meetings).filter((meeting) => isThisWeek(meeting, now)).length,
    movedWeek: open.filter(({ deal }) => within(movedAt(deal), 7)).length,
    idle: open.filter(({ deal, lastAt }) => !within(movedAt(deal), 14) && !within(lastAt, 14)).length,
  };
}

/** Not held yet, and between an hour ago and a week from now. */
export function isThisWeek({ at, done }: Pick<MeetingRow, 'at' | 'done'>, now: number): boolean {
  const ahead = momentOf(at) - now;
  return !done && ahead >= -hour && ahead <= 7 * day;
}
