import { expect, test } from 'vitest';
import { showsHome } from './photos.ts';
import { _bzFeedbackPublic, _siteLive, isOnMarket } from './listing.ts';
import { isClosed, isOpen, milestonesOf } from './transaction.ts';
import { _bzNameFor, _bzNum, _bzProcessFor, _bzTaxRateFor, _bzTemplate, _bzZoneTeamEmails, _sdSlug } from './zone-content.ts';

test('the page of a household takes what the user set, and the usual where that is nothing', () => {
  const steps = _bzProcessFor({ buyingProcess: [{ key: 'a', label: 'One' }, { key: 'a', label: 'Two' }, { blurb: 'no label' }] });
  expect(steps.map(({ key, label }) => [key, label])).toEqual([
    ['a', 'One'],
    ['a1', 'Two'],
  ]);
  expect(_bzProcessFor({ buyingProcess: [{ key: 'x' }] }).map(({ key }) => key)).toContain('search');
  expect(['450K OBO', '$1.2M firm', '2.5 baths', '3 BR', 'Call us'].map(_bzNum)).toEqual([450_000, 1_200_000, 2.5, 3, 0]);
  expect(_sdSlug(_sdSlug('Love it, truly!'))).toBe('love_it_truly');

  const rates = { propertyTaxRates: { OR: '1.1%', TX: -2, WA: 0 } };
  expect(['Oregon', 'or', 'TX', 'wa', 'Atlantis'].map((state) => _bzTaxRateFor(state, rates))).toEqual([1.1, 1.1, 0, 0.87, 0]);
  expect(_bzTemplate({ buyerZoneTemplate: { blocks: [{ title: 'x' }], savedAt: 't' } })).toMatchObject({
    own: false,
    blocks: { length: 6 },
  });

  const people = [{ lastName: 'Lee' }, { lastName: 'LEE' }, { firstName: 'Bo' }, { email: 'c@d.example' }, { lastName: 'Fourth' }];
  expect([_bzNameFor(people), _bzNameFor([])]).toEqual(['Lee + Bo + c@d.example Rudi Zadu', 'New Rudi Zadu']);
  const zoneTeam = [{ email: 'A@B.example' }, { email: 'no dot@x' }, { email: 'x@y' }, { email: 'k@l.example' }];
  expect(_bzZoneTeamEmails({ zoneTeam }, { userEmail: 'a@b.example', zevirAgent: { email: 'a@B.example' } })).toEqual([
    'a@b.example',
    'k@l.example',
  ]);
});

test('feedback is shown by the words of its options and without names; one without answers is none', () => {
  const byField = {
    price: { label: 'Price', options: [{ v: 'hi', l: 'Too high' }, { v: 'ok' }], counts: { hi: 2, ok: 0 }, avg: 2, max: 3 },
    light: { counts: { dark: 0 } },
  };
  const narrative = [{ text: 'Dark hall', who: 'Ann' }, { text: '' }];
  expect(_bzFeedbackPublic({ structured: { n: 2, byField }, narrative })).toEqual({
    n: 2,
    cells: [{ key: 'price', label: 'Price', kind: 'chips', options: ['Too high', 'ok'], counts: { 'Too high': 2 }, avg: 2, max: 3 }],
    notes: ['Dark hall'],
  });
  expect(_bzFeedbackPublic({ structured: { byField: { light: byField.light } } })).toBeUndefined();
  expect(['Active', '', 'Pending', 'Off Market', 'Closed'].map(_siteLive)).toEqual([true, true, false, false, false]);
  expect(['Under Agreement', 'CTG', 'SLD', 'Back on Market', 'Price Change'].map(_siteLive)).toEqual([false, false, false, true, true]);
  // As an MLS says that nobody may be shown it for now.
  expect(['Pending', 'Hold', 'Off-market', 'Inactive', 'CLSD'].filter((status) => isOnMarket({ status }))).toEqual(['Pending']);
});

test('a sale’s milestones tell what is due, what is late and what was waived', () => {
  const sale = {
    acceptedDate: '2030-03-01',
    inspectionDeadline: '3/8/2030 by 5 PM',
    appraisalDeadline: '2030-03-05',
    closingDate: '2030-04-01',
  };
  const steps = milestonesOf({ ...sale, milestoneStatus: { appraisal: 'waived' } }, '2030-03-10');
  expect(steps.map(({ key, days, status, overdue }) => [key, days, status, overdue])).toEqual([
    ['acceptance', -9, 'done', false],
    ['earnestMoney', 0, '', false],
    ['inspection', -2, '', true],
    ['title', 0, '', false],
    ['appraisal', -5, 'waived', false],
    ['financing', 0, '', false],
    ['walkthrough', 0, '', false],
    ['closing', 22, '', false],
  ]);
});

test.each([
  ['', 'open'],
  ['Under contract', 'open'],
  ['Closing soon', 'open'],
  ['Funded', 'closed'],
  ['Settled 3/4', 'closed'],
  ['Fell through', 'off'],
])('a contract whose status is “%s” is %s', (transactionStatus, state) => {
  const contract = { transactionStatus };
  expect(isOpen(contract) ? 'open' : isClosed(contract) ? 'closed' : 'off').toBe(state);
});

test.each([
  ['12 Bill St.jpg', {}, true],
  ['12 Bill St bill.jpg', {}, false],
  ['Contract 12 Main St.jpg', {}, false],
  ['invoice.jpg', {}, false],
  ['IMG_2033.jpg', { extractedText: 'A white kitchen with a view of the garden.' }, true],
  ['IMG_2034.jpg', { extractedText: 'The buyer shall pay the seller. '.repeat(30) }, false],
  ['IMG_2034.jpg', { textLength: 900, docCategorySetBy: 'user' }, true],
])('%s, of which is known %o, shows the home to others: %s', (filename, known, expected) => {
  expect(showsHome({ filename, mimeType: 'image/jpeg', ...known })).toBe(expected);
});
