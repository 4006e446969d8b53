import { expect, test } from 'vitest';
import type { ProposalLine } from '#book/proposals/shared/proposal.ts';
import { totalsOf } from '#book/proposals/shared/totals.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { briefStamp, requests, viewerOf } from './requests.ts';
import { pricingRows, withPricing, zonesFor } from './rows.ts';

const line = (more: Partial<ProposalLine> = {}): ProposalLine => {
  const plain = { productId: '', name: 'Logger', tier: '', unit: '', note: '', qty: 1, unitPrice: 1200, discountPct: 0, year: 0 };
  return { ...plain, ...more };
};
const shown = (lines: ProposalLine[], termMonths = 0): string[] =>
  pricingRows(totalsOf(lines, { termMonths })).map(({ item, price, note }) => [item, price, note].filter(Boolean).join(' | '));

test.each<[string, ProposalLine[], number, string[]]>([
  ['one line alone', [line()], 0, ['Logger | $1,200']],
  [
    'several lines',
    [line({ qty: 1500, unit: 'probes', unitPrice: 2, tier: 'Pro' }), line()],
    0,
    ['Logger — Pro | $3,000 | 1,500 probes × $2', 'Logger | $1,200', 'Total | $4,200'],
  ],
  [
    'a unit that belongs to the price',
    [
      line({ qty: 14, unit: 'a room', unitPrice: 9 }),
      line({ qty: 3, unit: 'per seat per month', unitPrice: 5 }),
      line({ qty: 2, unit: 'annexes' }),
    ],
    0,
    [
      'Logger | $126 | 14 × $9 a room',
      'Logger | $15 | 3 × $5 per seat per month',
      'Logger | $2,400 | 2 annexes × $1,200',
      'Total | $2,541',
    ],
  ],
  ['a discount', [line({ discountPct: 10 })], 0, ['Logger | $1,080 | 10% off list', 'Total | $1,080']],
  [
    'prices that say that they are a year’s',
    [line({ unit: 'a year' }), line({ unit: 'annual plan' })],
    0,
    ['Logger | $1,200', 'Logger | $1,200', 'Total | $2,400 | per year'],
  ],
  [
    'a year’s price beside one that is paid once',
    [line({ unit: 'a year' }), line({ unit: 'once' })],
    0,
    ['Logger | $1,200', 'Logger | $1,200', 'Total | $2,400'],
  ],
  [
    'one line a year',
    [line({ year: 1 }), line({ year: 2 })],
    0,
    ['Logger | $1,200 | year 1', 'Logger | $1,200 | year 2', 'Contract total | $2,400 | 24 months'],
  ],
  [
    'two lines in one year',
    [line({ year: 1 }), line({ year: 1, name: 'Probe' }), line({ year: 2 })],
    0,
    [
      'Logger | $1,200 | year 1',
      'Probe | $1,200 | year 1',
      'Logger | $1,200 | year 2',
      'Year 1 total | $2,400',
      'Year 2 total | $1,200',
      'Contract total | $3,600 | 24 months',
    ],
  ],
  [
    'a price that comes back each year',
    [line({ qty: 2 }), line({ name: 'Setup', year: 1 })],
    24,
    ['Logger | $2,400 | 2 × $1,200 · every year', 'Setup | $1,200 | year 1', 'Contract total | $6,000 | 24 months'],
  ],
  ['a line without a name', [line(), line({ name: '' })], 0, ['Logger | $1,200', 'Item | $1,200', 'Total | $2,400']],
  ['no name and no price', [line({ name: '', unitPrice: 0 })], 12, []],
])('%s as rows of a pricing section', (_, lines, term, rows) => {
  expect(shown(lines, term)).toEqual(rows);
});

test('a new pricing section stands before the documents, and the stored content stays as it is', () => {
  const content: { blocks: Block[] } = { blocks: [{ kind: 'overview' }, { kind: 'pricing', hidden: true, rows: [] }, { kind: 'docs' }] };
  const made = withPricing(content, [{ item: 'a' }], 'deal', 'new');
  expect(made.blocks.map(({ kind, id }) => id ?? kind)).toEqual(['overview', 'pricing', 'new', 'docs']);
  expect(content.blocks).toHaveLength(3);
  expect(withPricing(made, [], 'other').blocks[2]).toMatchObject({ rows: [], oppId: 'deal' });
});

test('a later quote lets go of the document with the earlier prices, and no other', () => {
  const blocks: Block[] = [{ kind: 'pricing', quoteDocId: 'v1.pdf', quoteLabel: 'v1.pdf', quoteAt: '2026-02-03', quoteLocked: true }];
  const linkedAfter = (madeAt: string) => withPricing({ blocks }, [{ item: 'Sensor' }], 'o1', 'new', [], madeAt).blocks[0];
  expect(linkedAfter('2026-02-02')).toMatchObject({ quoteDocId: 'v1.pdf', quoteLocked: true });
  expect(linkedAfter('2026-02-04')).toMatchObject({ quoteDocId: '', quoteLabel: '', quoteLocked: false });
});

const now = Date.parse('2026-02-10T12:00:00Z');
const quote = (at: string, more = {}) => ({ kind: 'quote', at, requested: true, name: 'Elin', ...more });
const zone = (id: string, more: Partial<Zone> = {}): Zone => ({ id, roomToken: 't', entityId: 'sea', ...more });

test('a quote stands where whoever asked for it reads it, and with nobody asking where all do', () => {
  const blocks: Block[] = [
    { kind: 'pricing', id: 'for Elin', audIds: ['v1'] },
    { kind: 'pricing', id: 'for all' },
  ];
  const placeFor = (asker?: string[]) =>
    withPricing({ blocks }, [{ item: 'Sensor' }], 'o1', 'new', asker).blocks.flatMap(({ id, rows }) => (rows ? id : []));
  expect([placeFor(), placeFor(['v1', 'r1']), placeFor(['v2', 'r2'])]).toEqual([['for all'], ['for Elin'], ['for all']]);
});

test('the requests that wait are those of live zones, the newest first, until they are handled or too old', () => {
  const zones = [
    zone('a', {
      activity: [quote('2026-02-10T09:00:00Z'), quote('2025-12-01T09:00:00Z'), quote('nonsense'), quote('2026-02-09T09:00:00Z')],
      quoteHandled: { '2026-02-09T09:00:00Z': true },
    }),
    zone('b', {
      activity: [quote('2026-02-10T10:00:00Z'), quote('2026-02-10T11:00:00Z', { requested: false })],
      content: { blocks: [{ kind: 'pricing', hidden: true }] },
    }),
    zone('c', { activity: [quote('2026-02-10T11:00:00Z')], unpublishedAt: '2026-02-10' }),
  ];
  expect(requests(zones, now)).toMatchObject([
    { roomId: 'b', hasPricing: false },
    { roomId: 'a', account: 'the account' },
  ]);
});

test('a reader is told by their link, else by a name that no other reader has', () => {
  const content = { viewers: { r1: { name: 'Elin', email: 'e@a.example' }, r2: { name: ' elin ' }, r3: { name: 'Ben' } } };
  expect([
    viewerOf({ content }, { ref: 'r1' })?.email,
    viewerOf({ content }, { name: 'Elin' }),
    viewerOf({ content }, { name: 'BEN' })?.ref,
  ]).toEqual(['e@a.example', undefined, 'r3']);
});

test('a brief leads with the open request once, and loses that line when it is answered', () => {
  const brief: { summary: string; quoteLead?: string } = { summary: 'They cool fish.' };
  const open = requests([zone('a', { activity: [quote('2026-02-10T09:00:00Z')] })], now);
  expect([briefStamp(brief, open), briefStamp(brief, open)]).toEqual([true, false]);
  expect(brief.summary).toBe('Elin asked for pricing in their zone on February 10, and waits for an answer. They cool fish.');
  expect(briefStamp(brief, [])).toBe(true);
  expect(brief).toEqual({ summary: 'They cool fish.' });
});

test('a deal’s pricing can go on its own zones, its account’s, and those that show it already', () => {
  const priced = (oppId: string) => ({ content: { blocks: [{ kind: 'pricing', oppId, rows: [{}] }] } });
  const zones = [
    zone('account', { updatedAt: '2026-02-01', ...priced('other') }),
    zone('elsewhere', { entityId: 'x', updatedAt: '2026-01-01', ...priced('deal') }),
    zone('deal', { entityType: 'opportunity', entityId: 'deal', updatedAt: '2026-02-03' }),
    zone('none', { entityId: 'x' }),
  ];
  expect(zonesFor(zones, { id: 'deal', companyId: 'sea' })).toMatchObject([
    { id: 'elsewhere', tied: true, rows: 1 },
    { id: 'deal', hasPricing: false },
    { id: 'account', otherDeal: true },
  ]);
});
