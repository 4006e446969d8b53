import { expect, test } from 'vitest';
import { _captureLinkedIn, _clipKind, _liClipCoIdentity, _liClipIdentity, _liCoFacts } from './linkedin.ts';
import { _captureEmail, _captureMoney, parseWhen } from './pasted-text.ts';
import { _capturePricing } from './pricing.ts';

test('an amount is read with its magnitude and its sign', () => {
  const texts = ['$12.5k', '(2,400)', '-$500', '€1.2M', '12 months', 'no digits', '€ 1.200,50', '€40.000'];
  expect(texts.map(_captureMoney)).toEqual([12500, -2400, -500, 1_200_000, 12, null, 1200.5, 40_000]);
  const apart = ['$12 million', "CHF 1'200", '12 500,00 €', 'Option 1 500', '12 MB'];
  expect(apart.map(_captureMoney)).toEqual([12_000_000, 1200, 12_500, 1, 12]);
  expect(['$1.2MM', '-€500', '€12,500', '4.500 EUR', '$2.125'].map(_captureMoney)).toEqual([1_200_000, -500, 12_500, 4500, 2.125]);
});

test('a pasted mail has a sender, and a subject or a recipient', () => {
  const mail = 'From: Dana <dana@harlow.example>\n Sent: Tue 3 March\nTo: me@x.example\n\nHello';
  expect(_captureEmail(mail)).toEqual({ from: 'Dana <dana@harlow.example>', to: 'me@x.example', subject: '', date: 'Tue 3 March' });
  expect(_captureEmail('*From:* Dana\n*Subject:* Cold rooms')).toMatchObject({ from: 'Dana', subject: 'Cold rooms' });
  expect(_captureEmail('From: Dana\nSent: today')).toBeNull();
});

test('an invitation names its day and times in many ways', () => {
  const at = (day: string, time: string): string => new Date(`2026-${day}T${time}`).toISOString();
  const lines: [line: string, day: string, start: string, end?: string][] = [
    ['Tue Mar 3, 2026 10:00am - 11:30am (Eastern)', '03-03', '10:00', `03-03 11:30`],
    ['3/14/2026 9-10pm', '03-14', '21:00', '03-14 22:00'],
    ['Sept. 3rd, 2026 11pm – 1am', '09-03', '23:00', '09-04 01:00'],
    ['2026-03-03 from 9 to 5 p.m.', '03-03', '09:00', '03-03 17:00'],
    ['March 3, 2026 11:30 - 12:30pm', '03-03', '11:30', '03-03 12:30'],
    ['March 3, 2026 11am - 1', '03-03', '11:00', '03-03 13:00'],
    ['March 3, 2026 at 14:15', '03-03', '14:15'],
    ['March 3, 2026 12 a.m.', '03-03', '00:00'],
    ['Tuesday, March 3, 2026', '03-03', '09:00'],
    ['Tuesday 3 March 2026 14:00 - 15:00', '03-03', '14:00', '03-03 15:00'],
    ['14.03.2026, 14:00', '03-14', '14:00'],
    ['14/03/2026 10am', '03-14', '10:00'],
  ];
  for (const [line, day, start, end] of lines) {
    expect(parseWhen(line), line).toEqual({ start: at(day, start), end: end ? at(...(end.split(' ') as [string, string])) : '' });
  }
  expect(parseWhen('Tomorrow at 10:00')).toBeNull();
  expect(parseWhen('February 31, 2026 10am')).toBeNull();
});

test('a quote gives what each contract year costs, with and without a row of totals', () => {
  const headers = ['', 'Year 1', 'FY27', 'Contract value'];
  const rows = [
    ['Licence', '$1,000', '$1,100', '$2,100'],
    ['Support', '$200.40', '', '$200'],
    ['Sub-total', '$1,200', '$1,100', '$2,300'],
  ];
  const summed = {
    years: [
      { label: 'Year 1', amount: 1200 },
      { label: 'FY27', amount: 1100 },
    ],
    total: 2300,
  };
  expect(_capturePricing('Annual price', { headers, rows })).toEqual({ hits: 2, currency: 'USD', ...summed });
  const discounted = [...rows.slice(0, 2), ['Discount', '10%', '', '']];
  expect(_capturePricing('Annual price', { headers, rows: discounted })?.years).toEqual(summed.years);
  const withTotal = _capturePricing('Annual price in €', { headers, rows: [...rows, ['Total', '€900', '€800', '']] });
  expect(withTotal).toMatchObject({ years: [{ amount: 900 }, { amount: 800 }], currency: 'EUR' });
  expect(_capturePricing('price and quote')).toBeNull();
  expect(_capturePricing('The quote. Total: $124,000')).toMatchObject({ years: [], total: 124_000 });
  expect(_capturePricing('The quote: annual fee 12.000 EUR, total 14.500 EUR')?.total).toBe(14_500);
  expect(_capturePricing('The quote. Annual price ¥1,200,000, total ¥1,200,000')).toBeNull();
  expect(_capturePricing('Quote\nSub Total: $10,000\nTax: $800\nTotal: $10,800')?.total).toBe(10_800);
  expect(_capturePricing('Quote\nPrice per seat €250\nTotal (excl. VAT): €12,500')?.total).toBe(12_500);
  expect(_capturePricing('Our quote: TCV $1.2M')?.total).toBe(1_200_000);
  expect(_capturePricing('Price quote. Total due: 5 000 €')?.total).toBe(5000);
  expect(_capturePricing('Our quote: total contract value $1.2 million')?.total).toBe(1_200_000);
  expect(_capturePricing('Price: total cost of 5 licences over 36 months: $2,500')?.total).toBe(2500);
  const inWords = ['total 12,000 plus $500 setup', 'Total: 12,000 (was $14,000)', 'Total 450 for 3 months', 'Total for 500 seats'];
  expect(inWords.map((text) => _capturePricing(`Price quote: ${text}, list price per seat, annual`)?.total)).toEqual([
    12_000,
    12_000,
    450,
    null,
  ]);
  expect(_capturePricing('Total number of seats: 50. Price per seat $12. Annual total $7,200.')?.total).toBe(7200);
});

test('a profile is known by its address or by its pasted page', () => {
  const address = 'https://uk.linkedin.com/in/dana-whitfield-7b2a19?utm=1';
  expect(_captureLinkedIn(address)).toEqual({
    profileUrl: 'https://www.linkedin.com/in/dana-whitfield-7b2a19/',
    slug: 'dana-whitfield-7b2a19',
    name: '',
    nameGuess: 'Dana Whitfield',
    headline: '',
    only: true,
    pasted: false,
  });
  const page = 'Skip to main\nDana Whitfield, MBA · 2nd\nHead of Purchasing at Harlow · 2nd degree\nContact info\n500+ connections\nAbout';
  expect(_captureLinkedIn(page)).toMatchObject({ name: 'Dana Whitfield', headline: 'Head of Purchasing at Harlow', pasted: true });
  const twice = 'Dana Whitfield\nDana Whitfield\nShe/Her · 2nd\nHead of Purchasing at Harlow\nContact info\n500+ connections\nAbout';
  expect(_captureLinkedIn(twice)).toMatchObject({ name: 'Dana Whitfield', headline: 'Head of Purchasing at Harlow' });
  const window = `0 notifications total\nSkip to search\nHome\nMy Network\n2\nJobs\nMessaging\nNotifications\n3 new notifications\nMe\nFor Business
Try Premium for $0\nDana Whitfield\n · 3rd+\nHead of Purchasing at Harlow\nContact info\n500+ connections\nExperience`;
  expect(_captureLinkedIn(window)).toMatchObject({ name: 'Dana Whitfield', headline: 'Head of Purchasing at Harlow' });
  const small = 'Jane van der Berg · 2nd\nHead of Purchasing\nContact info\n500+ connections\nAbout';
  expect(_captureLinkedIn(small)).toMatchObject({ name: 'Jane van der Berg', headline: 'Head of Purchasing' });
  const lead = _captureLinkedIn('See linkedin.com/sales/lead/ACwAAB,NAME_SEARCH,x1?_ntb=2');
  expect(lead).toMatchObject({ profileUrl: 'https://www.linkedin.com/sales/lead/ACwAAB', nameGuess: '' });
  expect(_captureLinkedIn('https://notlinkedin.com/in/dana-whitfield')).toBeNull();
  expect(['one', 'a-b-c-d-e', '%E0%A4%A'].map((slug) => _captureLinkedIn(`linkedin.com/in/${slug}`)?.nameGuess)).toEqual(['', '', '']);
});

test('a clipped page tells who or what it is of, and never with the words of another', () => {
  const dana = 'https://www.linkedin.com/in/dana/';
  expect(_liClipIdentity(dana, '(3) Dana Whitfield - Buyer - Harlow | LinkedIn')).toMatchObject({
    name: 'Dana Whitfield',
    title: 'Buyer – Harlow',
  });
  expect(_liClipIdentity(dana, 'Dana Whitfield | LinkedIn', 'Dana Whitfield - Buyer')?.title).toBe('Buyer');
  expect(_liClipIdentity(dana, 'Dana Whitfield | LinkedIn', 'Sam Ortiz - Baker')?.title).toBe('');
  expect(_liClipIdentity(dana, 'Dana Whitfield | LinkedIn Sales Navigator')?.title).toBe('');
  expect(_liClipIdentity(dana, 'Dana | LinkedIn')).toBeNull();
  expect(
    _liClipCoIdentity(
      'linkedin.com/company/harlow',
      '(99+) Harlow & Sons: About | LinkedIn',
      'Harlow & Sons | 1,204 followers on LinkedIn. We bake.',
    ),
  ).toEqual({
    companyUrl: 'https://www.linkedin.com/company/harlow/',
    name: 'Harlow & Sons',
    about: 'We bake.',
  });
  const panel = 'Website\nharlow.example/shop\nIndustry\n\nFood\nCompany size\nHeadquarters\nPortland\nCompany size\n51 - 200 employees';
  expect(_liCoFacts(panel)).toEqual({ website: 'https://harlow.example/shop', industry: 'Food', hq: 'Portland', employees: '51-200' });
  expect(['10K+ employees', '501-1K employees'].map((size) => _liCoFacts(`Company size\n${size}`).employees)).toEqual(['10K+', '501-1K']);
  const kinds = [dana, 'linkedin.com/sales/account/12', 'https://x.example/news/a', 'https://news/a', 'https://x.example/newsroom/'];
  expect(kinds.map(_clipKind)).toEqual(['profile', 'company_page', 'article', 'page', 'page']);
});
