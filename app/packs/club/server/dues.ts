/** What members owe for a season, and what they have paid. */
import type { App } from '#core/server/app.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { BoardRow, ClubMember, DuesBoard, DuesPayment, MemberDues } from '../shared/club.ts';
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
  seasonOf,
  str,
  writeBack,
  type Club,
} from './records.ts';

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
