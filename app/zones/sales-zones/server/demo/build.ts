// The demonstration page: the same computations as a real Sales Zone's, over made-up records. Nothing in it is random.
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { DealCard, ListRow, Sender, Work, WorkAccount } from '#zones/hub/shared/work.ts';
import { momentOf } from '#zones/work-zones/shared/meetings.ts';
import { applyPicked, applyWhys, cleanReads, cleanTalks, whysOf } from '../../shared/analysis.ts';
import type { MonthRow } from '../../shared/activity.ts';
import { forecastOf, quartersOf } from '../../shared/review.ts';
import { pageRecord } from '../record.ts';
import { closedDeals, notes, openDeals, qualification, reads, reps, talks, type DemoTalk, type OpenDeal } from './tables.ts';

const dayMs = 86_400_000;
const quota = 300_000;
const quietAfter = 14;
const accountId = (key: string): string => `demo_sz_co_${key}`;
const twoDigits = (index: number): string => String(index).padStart(2, '0');
const dayIn = (now: number, days: number): string => localDay(new Date(now + days * dayMs));
/** At a time of the working day. */
function momentIn(now: number, days: number, hour = 10): string {
  const day = new Date(now + days * dayMs);
  day.setHours(hour, 0, 0, 0);
  return day.toISOString();
}
const days = (count: number): string => `${count} day${count === 1 ? '' : 's'}`;

export type DemoOpportunity = Opportunity & { stage: string };
export function oppsOf(rep: string, now: number): DemoOpportunity[] {
  return [
    ...openDeals
      .filter((deal) => deal.rep === rep)
      .map(({ key, name, stage, amount, closes, category = '' }) => ({
        id: `demo_sz_${key}`,
        name,
        stage,
        amount,
        closeDate: closes === null ? '' : dayIn(now, closes),
        forecastCategory: category,
        companyId: accountId(key),
      })),
    ...closedDeals.flatMap((deal, index) => {
      const day = dayIn(now, -deal.closed);
      const stage = deal.won ? 'Closed Won' : 'Closed Lost';
      const { name, amount, reason: closeReason } = deal;
      return deal.rep === rep
        ? {
            id: `demo_sz_c${twoDigits(index)}`,
            name,
            stage,
            amount,
            closeDate: day,
            closedAt: day,
            companyId: `demo_sz_cc${twoDigits(index)}`,
            closeReason,
          }
        : [];
    }),
  ];
}

const gradeOf = (score: number): string => (score >= 80 ? 'A' : score >= 68 ? 'B' : score >= 55 ? 'C' : score >= 42 ? 'D' : 'F');

export function demoDeal({ name, account, touched: d }: OpenDeal, i: number, hasMeeting: boolean): DealCard {
  const isKnown = (item: number): boolean => (7 * i + 5 * item) % 6 > (d > quietAfter ? 3 : 1);
  const known = qualification.filter((_, item) => isKnown(item));
  const factors = [
    { key: 'relationship', label: 'Relationship', score: Math.max(15, 80 - 3 * d), weight: 22, known: true },
    { key: 'power', label: 'Power', score: isKnown(4) ? 78 : 30, weight: 16, known: true },
    { key: 'qual', label: 'Qualification', score: Math.round((known.length / qualification.length) * 100), weight: 28, known: true },
    { key: 'stage', label: 'Stage', score: 40 + ((11 * i) % 55), weight: 18, known: true },
    { key: 'meetings', label: 'Meetings', score: hasMeeting ? 82 : 35, weight: 10, known: true },
    { key: 'icp', label: 'Fit', score: 70, weight: 6, known: i % 5 !== 0 },
  ];
  const score = Math.round(factors.reduce((sum, factor) => sum + factor.score * factor.weight, 0) / 100);
  const isQuiet = d > quietAfter;
  return {
    name,
    grade: gradeOf(score),
    word: '',
    score,
    note: '',
    why: '',
    factors,
    risk: isQuiet ? { level: 'High', penalty: 8 } : { level: 'Medium', penalty: 0 },
    qual: known.map(([label, value]) => ({ label, value })),
    risks: isQuiet ? [`No reply in ${d} days`] : [],
    nextSteps: hasMeeting ? [`Next step with ${account}`] : [],
  };
}

const talksOf = (key: string): DemoTalk[] => talks.filter((talk) => talk.key === key).sort((a, b) => a.days - b.days);

export function review(deal: OpenDeal, repName: string, now: number): string {
  const { key, name, stage, amount, closes, category, inStage, touched: d } = deal;
  const isQuiet = d > quietAfter;
  const closing =
    closes === null
      ? 'No close date set.'
      : closes < 0
        ? `Close date passed ${days(-closes)} ago.`
        : `Due to close ${new Date(now + closes * dayMs).toLocaleDateString('en-US', { month: 'short', day: 'numeric' })}.`;
  const stands = [`${name} is in ${stage} at $${amount.toLocaleString('en-US')}.`, closing, talksOf(key)[0]?.summary]
    .filter(Boolean)
    .join(' ');
  const next = isQuiet
    ? `Get a reply: nothing has come back in ${d} days.`
    : ['Negotiation', 'Customer Commit'].includes(stage)
      ? 'Get the paperwork signed.'
      : 'Book the next meeting with a decision maker.';
  const risk = isQuiet ? 'Gone quiet.' : inStage > 20 ? `In this stage for ${inStage} days.` : 'None raised this week.';
  return [
    `### Where it stands\n${stands}`,
    `### Next steps\n- ${next}\n- ${category ? `Forecast: ${category}.` : 'Not yet in the forecast.'}`,
    `### Risks\n- ${risk}`,
    `### The relationship\n- ${repName} last spoke with them ${d ? `${days(d)} ago.` : 'today.'}`,
  ].join('\n\n');
}

export function actsOf(r: number, now: number): MonthRow[] {
  return Array.from({ length: 18 }, (_, place): MonthRow => {
    const i = 17 - place;
    const today = new Date(now);
    const month = localDay(new Date(today.getFullYear(), today.getMonth() - i, 15)).slice(0, 7);
    const s = (7 * r + 3 * i) % 11;
    return [month, 4 + (s % 5) + (i < 3 ? 2 : 0), 9 + ((2 * s) % 9), 38 + ((5 * s) % 31), 6 + (s % 7)];
  });
}

function accountRow(deal: OpenDeal, i: number, sender: Sender, now: number): WorkAccount {
  const { key, account, stage, amount, closes, inStage, touched: d, industry, name } = deal;
  const isBooked = d <= 3 && closes !== null;
  const own = talksOf(key);
  const held = own.filter(({ kind }) => kind === 'meeting').map((talk) => ({ at: momentIn(now, -talk.days), label: talk.title }));
  const next = isBooked ? { at: momentIn(now, 2 + (amount % 5), 14), label: `Next step with ${account}` } : undefined;
  const messages = 3 + (amount % 4);
  const cid = accountId(key);
  const closeDate = closes === null ? '' : dayIn(now, closes);
  return {
    cid,
    name: account,
    industry,
    source: 'pipeline',
    status: 'current',
    why: '',
    sender,
    stage,
    amount,
    closeDate,
    stageSince: momentIn(now, -inStage),
    deals: 1,
    opps: [{ id: `demo_sz_${key}`, name, stage, amount, closeDate }],
    deal: demoDeal(deal, i, isBooked),
    ...(next && { next: next.at, nextLabel: next.label }),
    upcoming: next ? [next] : [],
    held,
    counts: {
      emailsIn: Math.floor(messages / 2),
      emailsOut: Math.ceil(messages / 2),
      threads: 1,
      calls: own.filter(({ kind }) => kind === 'call').length,
      meetingsHeld: held.length,
      notes: 1,
      lastTouch: momentIn(now, -d),
    },
    ...(notes[key] && { tell: notes[key] }),
  };
}

function senderOf(r: number, now: number): Sender {
  const { key, name, email, title } = reps[r]!;
  const deals = oppsOf(key, now);
  const open = openDeals.filter((deal) => deal.rep === key);
  const own = closedDeals.filter((deal) => deal.rep === key);
  const nameOf = (cid: string): string =>
    cid.startsWith('demo_sz_cc')
      ? (closedDeals[Number(cid.slice(10))]?.account ?? '')
      : (openDeals.find((deal) => accountId(deal.key) === cid)?.account ?? '');
  const reviews = closedDeals.map(({ narrative, vs = '', cycle: cycleDays, meetings, won }, index) => ({
    oppId: `demo_sz_c${twoDigits(index)}`,
    narrative,
    competition: vs,
    cycleDays,
    meetings,
    product: won ? 'Monitoring, yearly' : 'Monitoring',
  }));
  const record = quartersOf(deals, { amount: quota, period: 'quarter' }, now, nameOf);
  applyPicked(applyWhys(record, whysOf(reviews)), deals);
  const quarter = fiscal.of(now);
  const told = reads.filter(({ rep }) => rep === key || (!rep && r === 0));
  record.reads = cleanReads(
    told.map(({ rep, metricLabel: label = '', ...read }, place) => ({
      ...(read as object),
      label,
      rep: rep && name,
      per: quarter.key,
      window: quarter.label,
      at: momentIn(now, -1 - place, 8),
    })),
  );
  record.acts = actsOf(r, now);
  const spoken = talks.filter((talk) => open.some((deal) => deal.key === talk.key)).sort((a, b) => a.days - b.days);
  record.talks = cleanTalks(
    spoken.map((talk) => ({
      at: dayIn(now, -talk.days),
      kind: talk.kind,
      account: openDeals.find((deal) => deal.key === talk.key)?.account ?? '',
      title: talk.title,
      sum: talk.summary,
    })),
  );
  const recent = own.filter((deal) => deal.closed < 92);
  const [won, lost] = [recent.filter((deal) => deal.won), recent.filter((deal) => !deal.won)];
  const sum = (list: readonly { amount: number }[]): number => list.reduce((total, { amount }) => total + amount, 0);
  const kpis = {
    accounts: open.length,
    current: open.length,
    previous: 0,
    openDeals: open.length,
    pipeline: sum(open),
    won: won.length,
    wonAmount: sum(won),
    lost: lost.length,
    lostAmount: sum(lost),
    meetingsWeek: spoken.filter((talk) => talk.kind === 'meeting' && talk.days <= 7).length,
    movedWeek: open.filter(({ inStage }) => inStage <= 7).length,
    idle: open.filter(({ touched }) => touched > quietAfter).length,
  };
  return { name, email, title, kpis, record: pageRecord(record), forecast: forecastOf(deals.filter(isOpen), now) };
}

/** What the page shows in the place of the install's own records. */
export function buildDemo(now: number): { work: Work; blocks: Block[] } {
  const senders = reps.map((_, r) => senderOf(r, now));
  const personOf = (rep: string): Sender => {
    const { name = '', email = '', title = '' } = reps.find(({ key }) => key === rep) ?? {};
    return { name, email, title };
  };
  const accounts = openDeals.map((deal, i) => accountRow(deal, i, personOf(deal.rep), now));
  const row = ({ cid, name: account, amount = 0, stage = '', closeDate = '', opps }: WorkAccount): ListRow => ({
    cid,
    account,
    deal: opps?.[0]?.name ?? '',
    stage,
    amount,
    closeDate,
  });
  const listed = (won: boolean): ListRow[] =>
    closedDeals.flatMap((deal, index) =>
      deal.won === won && deal.closed < 92
        ? {
            cid: `demo_sz_cc${twoDigits(index)}`,
            account: deal.account,
            deal: deal.name,
            amount: deal.amount,
            at: dayIn(now, -deal.closed),
          }
        : [],
    );
  const week = accounts.flatMap(({ cid, name, upcoming = [] }) => upcoming.map((meeting) => ({ ...meeting, cid, account: name })));
  return {
    work: {
      lens: 'manager',
      demo: true,
      accounts,
      senders,
      lists: { current: accounts.map(row), previous: [], pipeline: accounts.map(row), won: listed(true), lost: listed(false) },
      week: week.filter(({ at }) => momentOf(at) - now < 7 * dayMs).sort((a, b) => a.at.localeCompare(b.at)),
      todos: [],
      suggested: [],
      visits: 0,
    },
    blocks: openDeals.map((deal) => ({
      kind: 'section',
      tab: deal.account,
      cid: accountId(deal.key),
      title: 'Deal review',
      body: review(deal, personOf(deal.rep).name ?? '', now),
    })),
  };
}
