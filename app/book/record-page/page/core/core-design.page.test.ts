import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { openBoard } from '../testing.ts';
import { coreValue } from './core-types.ts';
import { isSystemField } from './system-field.ts';

const design = (given: Partial<CardDesign>): CardDesign => ({
  v: 1,
  theme: 'record',
  accent: '',
  density: 'comfortable',
  groupStyle: 'ruled',
  band: 'full',
  headMap: 'on',
  hero: [],
  groups: [],
  ...given,
});
const plain = (html: unknown): string => {
  const holder = document.createElement('div');
  holder.innerHTML = String(html);
  return holder.textContent.replace(/\s+/g, ' ').trim();
};

beforeEach(async () => {
  await openBoard([], 'opportunity');
  delete on._fmFields.opportunity;
  on._zvCoreCardL = {};
});

test.each([
  ['accountId', 'company-12', true],
  ['accountId', 'Harlow', false],
  ['sfId', '0015g00000XyZbcAAF', true],
  ['owner', 'inst_0a1b2c', true],
  ['createdByInstallId', 'x', true],
  ['ratedAt', '2026-01-01', true],
  ['tierWhy', 'it fits', true],
  ['tier', 'gold', true],
  ['lighthouseSummary', 'Mobile 88', true],
  ['primaryContactId', '', true],
  ['region', 'north', false],
  ['member_id', '1234567', false],
  ['Amount paid', '250000', false],
  ['reason_why', 'price', false],
])('%s with %s is the app’s own: %s', (key, value, own) => {
  expect(isSystemField('opportunity', key, { tierWhy: 'it fits', [key]: value })).toBe(own);
});

test('the app keeps a record’s id to itself, and shows the ID that somebody gave it', () => {
  const keys = ['id', 'vertical', 'ID', 'Vertical'];
  expect(keys.filter((key) => isSystemField('company', key, { ID: '471100', Vertical: 'Food' }))).toEqual(['id', 'vertical']);
});

test('the partner that a contact works for is their company, and no further field', () => {
  const works = { company: 'Harbor', partnerName: 'Harbor', region: 'North' };
  expect(isSystemField('contact', 'sequence', { sequence: '' })).toBe(true);
  expect(Object.keys(works).filter((key) => isSystemField('contact', key, works))).toEqual(['partnerName']);
});

test('the host by whose link a lead came is kept folded; a reference of the user’s own is not; nor does a list show how it was made', () => {
  expect(['Contact-7a1121b1', 'Spring fair'].map((ref) => isSystemField('lead', 'ref', { ref }))).toEqual([true, false]);
  expect([{ colFilters: {} }, {}].map((more) => isSystemField('list', 'kind', { kind: 'rules', ...more }))).toEqual([true, false]);
});

test('a deal shows its other fields plainly, also those that wait to be filled in', () => {
  on._fmFields.opportunity = ['Region', 'poNumber', 'stage'];
  const { body, heroStrip } = on._zvCoreDesign('opportunity', {
    id: 'd1',
    stage: 'Proposal',
    region: 'North',
    syncedAt: '2019-01-01T08:00',
    vertical: 'real_estate',
    createdByInstallId: 'inst_5cc388083b1f3440',
    contactId: 'contact-1',
  })!;
  expect(plain(body)).toMatch(
    /^Additional fieldsRegionNorthNot filled in Po numberKept by the appSynced atTue, Jan 1, 2019 · 8:00\sAMVerticalReal estate$/,
  );
  expect([heroStrip, on._zvCoreDesign('boat', {})]).toEqual(['', null]);
});

test('the tags that many records were given stand on the page of each, to be read and typed', () => {
  const tags = ['Fair', 'vip'];
  expect(plain(on._zvCoreDesign('contact', { tags })!.body)).toBe('Additional fieldsTagsFair, vip');
  expect(String(on._cardExtraRows('contact', { tags }, () => tags))).toContain('value="Fair, vip"');
});

test('a field that was taken away shows no more; a contact leaves out those of all types', () => {
  on._fmDeleted.company = ['Fax'];
  on._hiddenMetaFields.add('Fax');
  const record = { fax: '1', lane: 'sea' };
  expect(['company', 'contact', 'opportunity'].map((type) => on._entityExtraKeys(type, record))).toEqual([
    ['lane'],
    ['lane'],
    ['fax', 'lane'],
  ]);
  on._fmDeleted.company = [];
  on._hiddenMetaFields.clear();
});

test('a field that was added for all companies is there to be filled in on each, whatever its name begins with', () => {
  on._fmFields.company = ['company_number', 'photographer', 'Fax'];
  const { body } = on._zvCoreDesign('company', { fax: '1', companyLogoFrom: 'user', photographer: 'Ann Lee' })!;
  expect(plain(body)).toMatch(/^Additional fieldsFax1PhotographerAnn LeeNot filled in Company number/);
  delete on._fmFields.company;
});

test('a field that was added for all contacts is there on each, but for those that the card has by itself', () => {
  on._fmFields.contact = ['Birthday', 'Phone', 'email'];
  expect(on._entityExtraKeys('contact', { id: 'c1', phone: '1', lane: 'sea', ID: 'K-77' })).toEqual(['lane', 'ID', 'Birthday']);
  delete on._fmFields.contact;
});

test('a design puts fields among the stats and in groups; those the record lacks leave no gap', () => {
  on._zvCoreCardL = { opportunity: design({ hero: ['REGION', 'gone', 'amount'], groups: [{ label: 'Terms', fields: [['net', 4]] }] }) };
  const drawn = on._zvCoreDesign('opportunity', { amount: 1200, region: 'North', net: 30, lane: 'sea' })!;
  expect(drawn.hero.map(plain)).toEqual(['RegionNorth', 'Amount$1,200']);
  expect(plain(drawn.body)).toBe('TermsNet30Additional fieldsLanesea');
});

test('a field that a design names waits to be filled in where a record lacks it', () => {
  on._fmFields.opportunity = ['region', 'net'];
  on._zvCoreCardL = { opportunity: design({ hero: ['region'], groups: [{ label: 'Terms', fields: [['net', 4]] }] }) };
  expect(plain(on._zvCoreDesign('opportunity', { lane: 'sea' })!.body)).toMatch(/^Additional fieldsLaneseaNot filled in ?Region ?Net$/);
  delete on._fmFields.opportunity;
});

test('a field goes up among the stats and down again, four at most', async () => {
  const { answers, asked } = await openBoard([], 'opportunity');
  on._zvCoreCardL = {};
  answers['POST /api/entity-types/opportunity/card-layout'] = ({ cardLayout }: { cardLayout: CardDesign }) => ({ ok: true, cardLayout });
  const saves = (): number => asked.filter(({ path }) => path.endsWith('card-layout')).length;
  for (const key of ['a', 'b', 'c', 'd', 'e', 'A']) await on._zvCoreTop('opportunity', key, true);
  expect([on._zvCoreCardL?.['opportunity']?.hero, saves()]).toEqual([['a', 'b', 'c', 'd'], 4]);
  await on._zvCoreTop('opportunity', 'B', false);
  expect(on._zvCoreCardL?.['opportunity']?.hero).toEqual(['a', 'c', 'd']);
  expect([...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent)).toContain('Four is the limit up there');
});

test('a field that was moved up is called as in the card, and still leads to its record', async () => {
  await openBoard([], 'opportunity');
  on._zvCoreCardL = { opportunity: design({ hero: ['contactName'] }) };
  Object.assign(on._entityDetailState!.record, { contactName: 'Dana Castell', contactId: 'contact-1' });
  await on._entityDetailRefresh();
  const stat = document.querySelector('.rc-stats [data-fk=contactName]')!;
  expect([stat.querySelector('dt')?.textContent.trim(), stat.querySelector('dd button')?.getAttribute('onclick')]).toEqual([
    'Contact',
    '_refOpen("contact:contact-1")',
  ]);
});

test('a field of the user’s own reads at the top as it did in the card', async () => {
  await openBoard([], 'opportunity');
  on._zvCoreCardL = { opportunity: design({ hero: ['First instalment', 'Quote'] }) };
  Object.assign(on._entityDetailState!.record, { 'First instalment': '2019-01-15', Quote: 'https://quotes.example/815' });
  await on._entityDetailRefresh();
  const stats = [...document.querySelectorAll('#edRecordHead [data-rc-stat]')];
  expect(stats[0]?.textContent).toMatch(/Jan 15, 2019/);
  expect(stats[1]?.querySelector('a')?.href).toBe('https://quotes.example/815');
});

test('a form offers what a field was said to hold: money as it is read, a day and a choice to pick', () => {
  const said: Record<string, string> = { fee: 'currency', until: 'date' };
  const restore = { _fmKindOf: on._fmKindOf, _fmChoicesOf: on._fmChoicesOf };
  Object.assign(on, {
    _fmKindOf: (_: string, field: string) => said[field],
    _fmChoicesOf: (_: string, field: string) => (field === 'mood' ? ['', 'good', 'bad'] : undefined),
  });
  const place = document.createElement('div');
  place.innerHTML = String(on._cardExtraRows('opportunity', { fee: 12500.5, until: '2027-09-30', mood: 'good' }));
  const controls = [...place.querySelectorAll<HTMLInputElement | HTMLSelectElement>('[data-extra]')];
  expect(controls.map(({ type, value }) => [type, value])).toEqual([
    ['text', '$12,500.50'],
    ['date', '2027-09-30'],
    ['select-one', 'good'],
  ]);
  Object.assign(on, restore);
});

test('a stat that was chosen stands before the usual ones, and takes the place of none', async () => {
  await openBoard([], 'opportunity');
  on._zvCoreCardL = { opportunity: design({ hero: ['region', 'stage'] }) };
  Object.assign(on._entityDetailState!.record, { region: 'North', stage: 'Proposal', amount: 1200, owner: 'Ada' });
  await on._entityDetailRefresh();
  expect([...document.querySelectorAll('#edRecordHead .rc-stats dt')].map(({ textContent }) => textContent)).toEqual([
    'Region',
    'Stage',
    'Amount',
    'Owner',
  ]);
});

test('a colour that was chosen for a card is that of all its stats, also of the usual ones', async () => {
  await openBoard([], 'company');
  on._zvCoreCardL = { company: design({ accent: '#aa0000' }) };
  Object.assign(on._entityDetailState!.record, { companyRevenue: 38_000_000, companyEmployees: 240, icpScore: 91 });
  await on._entityDetailRefresh();
  const stats = [...document.querySelectorAll<HTMLElement>('#edRecordHead [data-rc-stat]')];
  expect(stats.map(({ dataset, style }) => [dataset['fk'], style.getPropertyValue('--tint')])).toEqual([
    ['companyRevenue', '#aa0000'],
    ['companyEmployees', '#aa0000'],
    ['icpScore', '#aa0000'],
  ]);
});

test('a field that is hidden stands on top no more either', async () => {
  await openBoard([], 'opportunity');
  on._zvCoreCardL = { opportunity: design({ hero: ['region', 'lane'] }) };
  on._hiddenCardFields = { opportunity: ['region'] };
  Object.assign(on._entityDetailState!.record, { region: 'North', lane: 'sea' });
  await on._entityDetailRefresh();
  expect([...document.querySelectorAll('#edRecordHead .rc-stats dt')].map(({ textContent }) => textContent)).toEqual(['Lane']);
  on._hiddenCardFields = {};
});

test('a deal that closed before its forecast day has one close date on its page', () => {
  const deal = { stage: 'Closed Won', closeDate: '2027-01-29', closedDay: '2026-12-31' };
  const closeDate = { key: 'closeDate', label: 'Close date' };
  expect([deal, { ...deal, stage: 'Proposal' }, {}].map((one) => coreValue(one, closeDate))).toEqual([
    '2026-12-31',
    '2027-01-29',
    undefined,
  ]);
});
