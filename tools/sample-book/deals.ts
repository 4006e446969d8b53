import { _mdToHtml } from '#ai/models/shared/md-to-html.ts';
import type { Opportunity, StageChange } from '#book/deals/shared/opportunity.ts';
import type { ProposalVersion } from '#book/proposals/shared/proposal.ts';
import { accounts, marsvik } from './accounts.ts';
import type { Calendar } from './calendar.ts';
import { randomOf, type Random } from './random.ts';
import type { Client } from './book.ts';
import { products } from './words.ts';

const stages = ['Prospecting', 'Qualified', 'Proposal', 'Negotiation', 'Customer Commit'] as const;
const wonReasons = ['Certificates for the whole chain', 'Trial without a gap', 'Alarm reached the night shift'];
const lostReasons = ['Price', 'Stayed with paper logs', 'Budget moved to next year', 'No network on site'];

interface Plan {
  name: string;
  amount: number;
  /** Its number among the products. */
  product: number;
  stage: string;
  /** Days from now; negative for a deal that is closed. */
  closes: number;
  next?: { step: string; dueIn: number };
}

/** The deals that an account is known for, the open one first. */
function toldDeals(client: Client): Plan[] {
  const account = accounts[client.at];
  if (!account) return [];
  const { deal, amount, stage, next, dueIn } = account.open;
  const more = client.at === 0 ? marsvik.deals.map(([name, amount, stage, closes]) => ({ name, amount, stage, closes, product: 0 })) : [];
  return [
    { name: deal, amount, stage, closes: 12 + client.at * 3, next: { step: next, dueIn }, product: client.at % products.length },
    ...more,
  ];
}

function inventDeal(random: Random, open: number): Plan {
  const number = random.whole(0, products.length - 1);
  const product = products[number] as (typeof products)[number];
  const count = random.whole(3, 40);
  const isOpen = random.chance(open);
  const end = random.chance(0.6) ? 'Closed Won' : 'Closed Lost';
  return {
    name: `${product.name}${count > 12 ? 's' : ''}, ${random.pick(['main site', 'second site', 'all sites', 'renewal', 'pilot', 'new building'])}`,
    amount: Math.round((product.price * count) / 50) * 50,
    product: number,
    stage: isOpen ? random.pick(stages) : end,
    closes: isOpen ? random.whole(3, 150) : -random.whole(5, 360),
    ...(isOpen && {
      next: {
        step: random.pick(['Send the quote', 'Call about the start date', 'Book the demo', 'Ask who signs']),
        dueIn: random.whole(-4, 25),
      },
    }),
  };
}

/** Walks the stages up to the present one, a few weeks apart. */
function historyOf({ stage, closes }: Plan, calendar: Calendar, random: Random): StageChange[] {
  const closed = stage.startsWith('Closed');
  const path = closed
    ? [...stages.slice(0, random.whole(2, 4)), stage]
    : stages.slice(0, stages.indexOf(stage as (typeof stages)[number]) + 1);
  let days = closed ? closes : -random.whole(2, 30);
  const steps = path.toReversed().map((step) => {
    const change = { stage: step, at: calendar.working(days, random) };
    days -= random.whole(6, 24);
    return change;
  });
  return steps.toReversed();
}

function closing({ stage }: Plan, random: Random): Partial<Opportunity> {
  if (stage === 'Closed Won') return { wonReason: random.pick(wonReasons) };
  if (stage === 'Closed Lost') return { lostReason: random.pick(lostReasons) };
  return {};
}

function reportOn({ name, stage, amount, next }: Plan, company = '', person = 'the buyer'): Opportunity['dealReport'] {
  const markdown = `## Where it stands
${name} is in **${stage}** at $${amount.toLocaleString('en-US')}. The trial ran without a gap, and ${person} has asked for the terms in writing.

## Risks
- Nobody from finance has been in a meeting yet.
- The paper logs still pass the audit, so waiting costs ${company} little.

## Next steps
- ${next?.step}
- Ask ${person} who signs, and meet them before the close date.`;
  return {
    markdown,
    html: `<div style="font-family:system-ui,sans-serif">${_mdToHtml(markdown)}</div>`,
    mode: 'open',
    deal: name,
    company,
    reportName: `${name} - Deal report`,
  };
}

/** The first deal has been quoted: v1 went out by mail, and v2 answers it with a ramp. */
function quotes(calendar: Calendar): Partial<Opportunity> {
  const line = {
    productId: 'product-1',
    name: products[0]?.name ?? '',
    tier: 'Monitored',
    unit: 'a room',
    note: '',
    discountPct: 0,
    year: 0,
  };
  const base = { ...line, qty: 14, unitPrice: 1980 };
  const setUp = { ...line, productId: '', name: 'Installation and calibration', tier: '', unit: '', qty: 1, unitPrice: 3520, year: 1 };
  const ramp = { ...line, note: 'Second plant', qty: 6, unitPrice: 165, discountPct: 10, startMonth: 7, months: 18, per: 'month' as const };
  const terms = { opts: {}, termMonths: 24 };
  const proposals: ProposalVersion[] = [
    { v: 1, at: calendar.at(-9, 11, 40), lines: [base, setUp], ...terms, used: true, usedAs: 'email' },
    { v: 2, at: calendar.at(-1, 16, 5), lines: [base, setUp, ramp], ...terms },
  ];
  return { termMonths: 24, proposals };
}

/** `inCompany` counts the deals of one company; `open` is the share of those that are not closed. */
export function makeDeal(at: number, inCompany: number, client: Client, calendar: Calendar, open: number): Opportunity {
  const random = randomOf('deal', at);
  const told = toldDeals(client)[inCompany];
  const plan = told ?? inventDeal(random, open);
  const contact = told ? client.people[0] : random.pick(client.people);
  const stageHistory = historyOf(plan, calendar, random);
  const score = random.whole(35, 96);
  return {
    id: `deal-${at + 1}`,
    name: plan.name,
    amount: plan.amount,
    stage: plan.stage,
    closeDate: calendar.day(plan.closes),
    product: products[plan.product]?.name,
    productIds: [`product-${plan.product + 1}`],
    companyId: client.company.id,
    company: client.company.companyName,
    contactId: contact?.id,
    contactEmail: contact?.email,
    contactName: contact?.name,
    dealScore: score,
    dealGrade: score > 80 ? 'A' : score > 60 ? 'B' : score > 45 ? 'C' : 'D',
    owner: client.company.accountOwner,
    ...(plan.next && { nextStep: plan.next.step, nextStepDate: calendar.day(plan.next.dueIn) }),
    ...(at === 0 && { dealReport: reportOn(plan, client.company.companyName, contact?.name) }),
    stageHistory,
    stageEnteredAt: stageHistory.at(-1)?.at,
    ...closing(plan, random),
    ...(at === 0 && quotes(calendar)),
    createdAt: stageHistory[0]?.at,
    updatedAt: stageHistory.at(-1)?.at,
  };
}
