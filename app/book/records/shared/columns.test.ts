import { expect, test } from 'vitest';
import { labelOf } from './columns.ts';

test('a heading has the words of its field, and the capitals that somebody typed', () => {
  const headings = {
    companyRevenue: 'Revenue',
    tech_stack: 'Tech stack',
    vatId: 'VAT ID',
    'E-Mail': 'E-Mail',
    '%Discount': '%Discount',
    WhatsApp: 'WhatsApp',
    YouTube: 'YouTube',
    DOB: 'DOB',
    x_dockDoors: 'Dock doors',
    x_eMail: 'Email',
    nächsteÜberprüfung: 'Nächste überprüfung',
  };
  expect(Object.fromEntries(Object.keys(headings).map((field) => [field, labelOf(field)]))).toEqual(headings);
});
