/** An account's row on a Work Zone, and the lists that stand beside the rows. */
import type { Company } from '#book/companies/shared/company.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { historyOf, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { AccountCall } from '#zones/hub/shared/material.ts';
import type { Proposal, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { ListRow, Work, WorkAccount, WorkMeeting } from '#zones/hub/shared/work.ts';
import { besideMeetings, momentOf, type MeetingRow } from './meetings.ts';
import { amountOf, isThisWeek, personKey, type Standing } from './rules.ts';
import { okUrl } from './zone-address.ts';

export const TEAM_MAX = 12;
export const CLOSED_DAYS = 180;
export const CALL_STEP_DAYS = 30;
export const CALL_STEP_LATER = 2;
const mostRows = 60;
const mostWeek = 12;
const mostAccess = 12;
const dayMs = 86_400_000;

type Deal = Partial<Opportunity> & { id: string };
type Team = NonNullable<WorkAccount['team']>;

export const dealName = ({ name, title }: Partial<Opportunity>): string => cut(name || title || 'Deal', 120);

/** The open ones first, the largest ahead, then the closed ones from the latest on. */
export function inOrder<One extends Partial<Opportunity>>(deals: readonly One[]): One[] {
  const open = deals.filter(isOpen).toSorted((a, b) => amountOf(b) - amountOf(a));
  const closed = deals.filter((deal) => !isOpen(deal)).toSorted((a, b) => closedAt(b).localeCompare(closedAt(a)));
  return [...open, ...closed];
}

/** The account team, each person once. */
export function teamOf({ accountTeam }: Pick<Company, 'accountTeam'>, readerEmail: string, noEmail = false): Team {
  const byPerson = new Map<string, Team[number]>();
  for (const member of firstOf(accountTeam, Infinity)) {
    const email = personKey(member.email);
    const key = email || personKey(member.name);
    if (!member.name?.trim() || byPerson.has(key)) continue;
    const role = !member.role || /^internal$/i.test(member.role.trim()) ? Reflect.get(member, 'department') : member.role;
    const you = email !== '' && email === personKey(readerEmail);
    byPerson.set(key, { name: cut(member.name, 90), role: cut(role, 90), email: noEmail ? '' : cut(email, 160), you });
  }
  return [...byPerson.values()].slice(0, TEAM_MAX);
}

/** The same list from elsewhere. `base` is the address of the zones that this app publishes. */
export function teamClean(list: unknown, base: string): Team {
  return firstOf(list as Team, TEAM_MAX)
    .filter(({ name }) => name)
    .map(({ name, role, email, you, zone }) => {
      const address = okUrl(zone, base);
      return {
        name: cut(name, 90),
        role: cut(role, 90),
        email: cut(personKey(email), 160),
        you: Boolean(you),
        ...(address && { zone: address }),
      };
    });
}

export function closedOf(deals: readonly Deal[], now: number, noMoney = false): NonNullable<WorkAccount['closed']> {
  return deals
    .filter((deal) => !isOpen(deal))
    .map((deal) => ({
      id: cut(deal.id, 48),
      name: dealName(deal),
      won: isWon(deal),
      stage: cut(deal.stage, 40),
      amount: noMoney ? 0 : amountOf(deal),
      at: closedAt(deal),
    }))
    .filter(({ at }) => now - Date.parse(at) < CLOSED_DAYS * dayMs)
    .sort((a, b) => b.at.localeCompare(a.at));
}

/** Since when a deal is in its stage. */
export function stageSince(deal: Partial<Opportunity>): string {
  const moves = historyOf(deal)
    .filter((move) => move?.stage === deal.stage && move?.at)
    .map(({ at }) => at)
    .toSorted();
  return cut(deal.stageEnteredAt || moves.at(-1) || deal.createdAt, 30);
}

/** Whether the next steps of a call still show: until later calls have brought their own. */
export function callStepsLive<Call extends { at?: string; steps?: readonly unknown[] }>(
  call: Call,
  calls: readonly Call[],
  now?: number,
): boolean {
  const at = Date.parse(call.at ?? '');
  if (now === undefined || Number.isNaN(at)) return true;
  if (now - at > CALL_STEP_DAYS * dayMs) return false;
  return calls.filter((other) => other !== call && other.steps?.length && Date.parse(other.at ?? '') > at).length < CALL_STEP_LATER;
}

/** A proposal is accepted once the deal is as it asks. Whoever closed its task without any of that has passed. */
export function settled(proposal: Proposal, deals: readonly Deal[], isClosed: (taskId: string) => boolean): Proposal {
  const { oppId, stage, closeDate, status, taskId } = proposal;
  const deal = deals.find(({ id }) => id === oppId);
  const asked = [stage && deal?.stage === stage, closeDate && deal?.closeDate?.slice(0, 10) === closeDate].filter((one) => one !== '');
  if (deal && asked.every(Boolean)) return { ...proposal, status: 'accepted' };
  if (status === 'accepted' || !taskId) return proposal;
  if (!isClosed(taskId)) return { ...proposal, status: 'open' };
  return { ...proposal, status: asked.some(Boolean) ? 'accepted' : 'passed' };
}

export interface ListedZone extends Pick<WorkZone, 'id' | 'email' | 'name' | 'lens' | 'outside' | 'roomId'> {
  /** The accounts on it that are current. */
  current: readonly string[];
}

/** Who else has each account on a page. The reader's own counts from its first build, or a page would be published twice. */
export function accessOf(zones: readonly ListedZone[], self: ListedZone, sender?: string): Map<string, { name: string; me: boolean }[]> {
  const found = new Map<string, Map<string, { name: string; me: boolean }>>();
  for (const zone of [...zones.filter(({ id }) => id !== self.id), self]) {
    const isSelf = zone.id === self.id;
    const name = cut(zone.name || zone.email, 90);
    if ((!zone.roomId && !isSelf) || zone.lens === 'partner' || zone.outside || !name) continue;
    for (const cid of zone.current) {
      const people = found.get(cid) ?? new Map<string, { name: string; me: boolean }>();
      found.set(cid, people);
      const key = personKey(zone.email) || name.toLowerCase();
      if (!people.has(key)) people.set(key, { name, me: isSelf });
    }
  }
  return new Map(
    [...found].map(([cid, people]) => {
      const list = [...people.values()];
      const leads =
        sender && !list.some(({ name }) => name.toLowerCase() === sender.toLowerCase()) ? [{ name: cut(sender, 90), me: false }] : [];
      return [cid, [...leads, ...list].slice(0, mostAccess)];
    }),
  );
}

interface ListedAccount extends Pick<Standing, 'status' | 'why'> {
  cid: string;
  name: string;
  facts: { opps: readonly Deal[]; meetings: readonly MeetingRow[] };
}

export function listsOf(accounts: readonly ListedAccount[], noMoney: boolean): NonNullable<Work['lists']> {
  const rowOf = ({ cid, name }: ListedAccount): ListRow => ({ cid, account: name });
  const byStatus = (status: Standing['status']): ListRow[] =>
    accounts.filter((one) => one.status === status).map((one) => ({ ...rowOf(one), note: cut(one.why, 60) }));
  const deals = accounts.flatMap((account) => account.facts.opps.map((deal) => ({ deal, row: rowOf(account), amount: amountOf(deal) })));
  const shown = (amount: number): number => (noMoney ? 0 : amount);
  const closed = (won: boolean): ListRow[] =>
    deals
      .filter(({ deal }) => !isOpen(deal) && isWon(deal) === won)
      .map(({ deal, row, amount }) => ({ ...row, deal: dealName(deal), amount: shown(amount), at: closedAt(deal) }))
      .sort((a, b) => (b.at ?? '').localeCompare(a.at ?? ''));
  const pipeline = deals
    .filter(({ deal }) => isOpen(deal))
    .sort((a, b) => b.amount - a.amount)
    .map(({ deal, row, amount }) => ({
      ...row,
      deal: dealName(deal),
      stage: cut(deal.stage, 40),
      amount: shown(amount),
      closeDate: cut(deal.closeDate, 10),
    }));
  const lists = { current: byStatus('current'), previous: byStatus('previous'), pipeline, won: closed(true), lost: closed(false) };
  return Object.fromEntries(Object.entries(lists).map(([key, rows]) => [key, rows.slice(0, mostRows)]));
}

/** The meetings of the coming week, the soonest first. */
export function weekOf(accounts: readonly ListedAccount[], now: number): WorkMeeting[] {
  return accounts
    .flatMap(({ cid, name, facts }) =>
      facts.meetings
        .filter((meeting) => isThisWeek(meeting, now))
        .map(({ at, label }) => ({ at: cut(at, 30), label: cut(label, 120), cid, account: name })),
    )
    .sort((a, b) => momentOf(a.at) - momentOf(b.at))
    .slice(0, mostWeek);
}

export function countsOf(facts: {
  mails: readonly { inCount: number; outCount: number }[];
  calls: readonly Pick<AccountCall, 'meeting' | 'at' | 'subject'>[];
  meetings: readonly MeetingRow[];
  notes: readonly { system?: boolean }[];
  lastAt: string;
}): NonNullable<WorkAccount['counts']> {
  const { mails, calls, meetings, notes, lastAt } = facts;
  return {
    emailsIn: mails.reduce((sum, { inCount }) => sum + inCount, 0),
    emailsOut: mails.reduce((sum, { outCount }) => sum + outCount, 0),
    threads: mails.length,
    calls: besideMeetings(calls, meetings).filter(({ meeting }) => !meeting).length,
    meetingsHeld: meetings.filter(({ done }) => done).length,
    notes: notes.filter(({ system }) => !system).length,
    lastTouch: lastAt,
  };
}
