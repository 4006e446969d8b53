import { expect, test } from 'vitest';
import { _proposalHtml, _proposalPdfDoc, _zvQuotePickTo, quoteMail } from './document.ts';
import { creditsOf, offerOf, openContingencies, sellerNet } from './net-sheet.ts';
import type { ProposalLine, ProposalOptions } from './proposal.ts';
import { MAX_FIELDS, merge, savedMail } from './quote-merge.ts';
import { totalsOf, warningsOf } from './totals.ts';

const line = (own: Partial<ProposalLine>): ProposalLine => ({
  productId: '',
  name: 'Logger',
  tier: '',
  unit: '',
  note: '',
  qty: 1,
  unitPrice: 0,
  discountPct: 0,
  year: 0,
  ...own,
});
const party = { name: 'Marsvik', logo: '', logoIsData: false, companyId: '' };
const words = (lines: ProposalLine[], opts: ProposalOptions = {}, termMonths: number = 12): string =>
  _proposalHtml({ name: 'Loggers' }, opts, totalsOf(lines, { termMonths }), party)
    .replace(/<[^>]+>/g, ' ')
    .replace(/\s+/g, ' ');

test('a quote by years: a line for every year counts in each, and for its share of a short last one', () => {
  const lines = [line({ unitPrice: 1200 }), line({ unitPrice: 500, year: 1, discountPct: 10 })];
  expect(totalsOf(lines, { termMonths: 30 })).toMatchObject({
    years: [{ subtotal: 1650 }, { subtotal: 1200 }, { subtotal: 600 }],
    contractTotal: 3450,
    firstYear: 1650,
    perYear: 0,
  });
  expect(totalsOf([line({ unitPrice: 1.005 })], {})).toMatchObject({ net: 1.01, perYear: 0, contractTotal: 0, firstYear: 1.01 });
  expect(words([line({ unitPrice: 500, discountPct: 10 })], {}, 0)).toMatch(/Subtotal \$500 Discount -\$50 Total \$450 $/);
  // One amount with cents has all the others show theirs, so that they stand in line.
  expect(words([line({ unitPrice: 259 }), line({ unitPrice: 388.5 }), line({ qty: 1000, unitPrice: 0.0125 })], {}, 0)).toMatch(
    / \$259\.00 .* \$388\.50 .* \$0\.0125 — \$12\.50 Total \$660\.00 $/,
  );
});

test('one line with months prices the whole quote month by month, up to the end of its latest line', () => {
  const lines = [
    line({ unitPrice: 1200, startMonth: 7, months: 12, per: 'period' }),
    line({ qty: 2, unitPrice: 100, discountPct: 10, startMonth: 1, months: 6, per: 'month', unit: 'a month' }),
    line({ unitPrice: 1000 }),
    line({ unitPrice: 50, year: 2 }),
  ];
  const deal = { termMonths: 12, amount: 5000 };
  const totals = totalsOf(lines, deal);
  expect(totals).toMatchObject({
    months: 24,
    years: [],
    discountTotal: 120,
    contractTotal: 1200 + 1080 + 2000 + 50,
    firstYear: 600 + 1080 + 1000,
  });
  expect(totals.periods.map(({ label }) => label)).toEqual(['All 24 months', 'Months 1–6', 'Months 7–18', 'Year 2']);
  expect(totals.lines.map(({ rate }) => rate)).toEqual(['', '', 'per year', '']);
  expect(warningsOf(totals, deal).join(' ')).toMatch(/24 months.*term is 12.*\$2,680.*\$5,000/);
  expect(words(lines)).toContain('Months 1–6 Logger — 2 $100 a month 10% $1,080 Months 1–6 total $1,080');
  expect(words(lines, { showLineTotal: false })).not.toContain('6 total');
  expect(words(lines.slice(1, 2))).not.toContain('6 total');
});

test('a unit that speaks of months where the price counts by the year is pointed out', () => {
  const said = (given: Partial<ProposalLine>): string[] =>
    warningsOf(totalsOf([line({ name: 'Seats', unitPrice: 50, ...given })], { termMonths: 24 }), { termMonths: 24 });
  expect(said({ unit: 'per user per month' })).toEqual([
    '“Seats” is priced “per user per month”, but counts by the year. To price it by the month, choose “Months…” and “per month”.',
  ]);
  expect(said({ unit: 'a year', months: 24, startMonth: 1 })).toEqual(['“Seats” is priced “a year”, but counts by the month.']);
  expect([{ unit: 'a room' }, { unit: 'per year' }, { unit: 'a month', months: 24, startMonth: 1 }].flatMap(said)).toEqual([]);
});

test('what was typed stays text in the document, its page and its mail', () => {
  const document = _proposalHtml(
    { name: '<i>' },
    { title: '<b>' },
    totalsOf([line({ name: '<img>', note: '<u>', tier: '<s>', unit: '<a>' })], {}),
    party,
  );
  const page = _proposalPdfDoc(document, { name: 'Loggers' }, { v: 2 }, { orgName: 'Quill & Co' }, new Date(2026, 11, 21));
  expect(page).not.toMatch(/<(i|b|img|u|s|a)>/);
  expect(page).toContain('Quill &amp; Co<br>Version 2 · December 21, 2026');
  // What stands in the head of a table is printed on each page of a long one.
  expect(page).toMatch(/<thead><tr><th[^>]*>Item</);
  const to = _zvQuotePickTo([
    { email: '@x.example' },
    { email: 'gone@x.example', main: true, noMail: true },
    { name: 'A&da Berg', email: 'ada@x.example' },
  ]);
  expect(quoteMail('Q', {}, {}, to)).toEqual({ subject: 'Pricing', html: '<p>Hi A&amp;da,</p>Q<br>' });
});

test('a reader’s save changes the zone’s numbers in place, and a value sent wins over its clearing', () => {
  const merged = merge({ Seats: '10', Sites: '2', Blank: ' ', Rooms: '4' }, { Users: 3, Seats: '12', Sites: '2', None: '' }, [
    'Rooms',
    'Seats',
    'Never',
  ]);
  expect(Object.entries(merged.fields)).toEqual([
    ['Seats', '12'],
    ['Sites', '2'],
    ['Users', '3'],
  ]);
  expect(merged).toMatchObject({ diff: ['Users', 'Seats'], added: 1, changed: 1, removed: 1, count: 3 });
  const full = merge(Object.fromEntries(Array.from({ length: MAX_FIELDS }, (_, at) => [`n${at}`, '1'])), { Seats: '1' }, []);
  expect([Object.keys(full.fields)[0], full.dropped, full.count]).toEqual(['Seats', 1, MAX_FIELDS]);
  const mail = savedMail({ url: 'https://z.example', fields: { '<Seats>': '12', Sites: '2' }, changedKeys: ['<Seats>'] });
  expect(mail.html).toMatch(/A buyer saved 1 pricing number<.*&lt;Seats&gt;/s);
  expect(mail.text).toContain('\n\n  <Seats>: 12  (new)\n  Sites: 2\n\nOpen the Zone: https://z.example');
});

test('a seller’s net, and the record of an offer', () => {
  const costs = {
    commissionPct: 5,
    escrowTitlePct: 1,
    transferPer1000: 1.1,
    cityTransferPer1000: 2,
    payoff: 400_000,
    sellerCredits: 10_000,
    otherSellerCosts: 2000,
  };
  expect(sellerNet(1_000_000, costs)).toEqual({ commission: 50_000, escrow: 10_000, transfer: 3100, net: 524_900 });
  const credits = ['5,000', '$5,000', '2%', '2.5 % of the price', '', 'up to 3%', '$5,000 toward closing'].map((sellerCredits) =>
    creditsOf({ sellerCredits }, 400_000),
  );
  expect(credits).toEqual([5000, 5000, 8000, 10_000, 0, 12_000, 5000]);
  const listing = { id: 'l1', address: '4 Elm St', propertyRef: 'property:p1' };
  expect(offerOf('', listing, { buyer: 'Berg', appraisalContingency: 'on' }, '2026-05-01')).toMatchObject({
    name: '4 Elm St — Berg',
    listingRef: 'on_market:l1',
    propertyRef: 'property:p1',
    offerStatus: 'Submitted',
    offerDate: '2026-05-01',
    inspectionContingency: 'waived',
    appraisalContingency: 'yes',
  });
  const money = { offerAmount: '$505,000', downPayment: '20%', earnestMoney: '10,000', sellerCredits: '1.5 %' };
  expect(offerOf('', listing, money, '2026-05-01')).toMatchObject({ downPayment: '101000', earnestMoney: '10,000', sellerCredits: '7575' });
  const typed = { inspectionContingency: '10 days', appraisalContingency: 'Waived', financingContingency: 'Yes' };
  expect([typed, { inspectionContingency: 'waived' }, {}].map(openContingencies)).toEqual([
    ['inspection (10 days)', 'financing'],
    [],
    undefined,
  ]);
});
