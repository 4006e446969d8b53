import { expect, test } from 'vitest';
import { _fieldFmtNormValue, guessFormat, isCode, typedSum } from './field-format.ts';

test('what was paid or bid is a figure; a year, a phone or an id is none', () => {
  const figures = ['Amount paid', 'Bid', 'Fleet size', 'phones'];
  const codes = [
    'ID',
    'ownerId',
    'customer id',
    'Serial number',
    'Founded',
    'yearBuilt',
    'Direct line',
    'Phone 2',
    'PLZ',
    'Order no.',
    'Store #',
    'Baujahr',
    'Kundennummer',
    'Auftragsnr.',
  ];
  expect([...figures, ...codes].filter(isCode)).toEqual(codes);
});

test('text that is one number is stored as that number, and no other text is touched', () => {
  const amounts: [text: string, stored: unknown][] = [
    ['$1.2M', 1_200_000],
    ['875k', 875_000],
    ['1.5 bn', 1_500_000_000],
    ['100mm', 100_000_000],
    ['€2,5 Mio.', 2_500_000],
    ['1.2 Mrd €', 1_200_000_000],
    ['1,125 Mrd. €', 1_125_000_000],
    ['1.250 Mio. €', 1_250_000_000],
    ['1.250 M€', 1_250_000_000],
    ['€1,250M', 1_250_000_000],
    ['250 T€', 250_000],
    ['TEUR 250', 250_000],
    ['1.250 TEUR', 1_250_000],
    ['Mio. € 2,5', 2_500_000],
    ['250 t.kr.', 250_000],
    ['80 Tsd. Euro', 80_000],
    ['3 Millionen', 3_000_000],
    ['12 t', '12 t'],
    ['１，２００円', 1200],
    ['\\1,200,000', 1_200_000],
    ['3,500万円', 35_000_000],
    ['12億', 1_200_000_000],
    ['COP 95.500.000', 95_500_000],
    ['19.99', 19.99],
    ['-1,200.50', -1200.5],
    ['-$40', -40],
    ['1.1M', 1_100_000],
    ['12,34,567', 1_234_567],
    ['€ 300', 300],
    ['.5', 0.5],
    ['1.234M', 1_234_000],
    ['19,99', 19.99],
    ['1.500,00 €', 1500],
    ['1.500.000', 1_500_000],
    ['12.500.000 kr', 12_500_000],
    ['A$1,200 ', 1200],
    ['1\u00a0500,5', 1500.5],
    ["CHF 12'000.50", 12_000.5],
    ["CHF 12'500.-", 12_500],
    ['12.500,– €', 12_500],
    ['0.125', 0.125],
    ...[
      'n/a',
      '12 months',
      '50-100',
      '312,00O',
      '1,2,3',
      '1.200.50',
      '€ 12.000',
      'between 10 and 50 million',
      '(40)',
      '-',
      '12345678901234567890',
    ].map((text): [string, unknown] => [text, text]),
  ];
  for (const [text, stored] of amounts) expect(_fieldFmtNormValue('currency', text), text).toBe(stored);
  for (const [text, stored] of [
    ['12.5 %', 12.5],
    ['-3%', -3],
    ['1,200%', '1,200%'],
    ['', ''],
  ])
    expect(_fieldFmtNormValue('percent', text)).toBe(stored);
});

test('what a deal is worth has no three decimals, but the price of a litre may', () => {
  const typed = [typedSum('amount', '12.500 €'), typedSum('unit_price', '1.799'), typedSum('unit_price', '119.500')];
  expect(typed).toEqual([12_500, undefined, 119_500]);
});

test('a field is named for what it holds', () => {
  const fields = {
    companyRevenue: 'currency',
    unit_price: 'currency',
    seatCount: 'number',
    'Win percent': 'percent',
    priceNotes: undefined,
    discount: undefined,
    accountNumber: undefined,
  };
  for (const [field, format] of Object.entries(fields)) expect(guessFormat(field), field).toBe(format);
});
