import { expect, test } from 'vitest';
import { addHeadings, fieldForHeading } from '#book/imports/shared/column-names.ts';
import { paymentHeadings, rosterHeadings } from './headings.ts';

test('the columns of a roster are known as clubs call them', () => {
  addHeadings('club_member', rosterHeadings);
  const rows: [field: string, headers: string[]][] = [
    ['name', ['Rider', 'Athlete Name', 'Child’s full name', 'Full name']],
    ['contact', ['Parent Name', 'Parent/Guardian', 'Guardian Email', 'Mother’s name', 'Parent 1 E-mail']],
    ['emergencyPhone', ['Parent phone', 'Emergency contact phone', 'Emergency number']],
    ['medicalNotes', ['Allergies', 'Medical info']],
    ['', ['Coach', 'Parent 2 name', 'First name', 'Child care']],
  ];
  for (const [field, headers] of rows)
    for (const header of headers) expect([header, fieldForHeading(header, 'club_member')]).toEqual([header, field]);
});

test('so are those of the payments that a treasurer kept in a list', () => {
  addHeadings('dues_payment', paymentHeadings);
  const headers = ['Date', 'From', 'Rider', 'Amount paid', 'Memo', 'Payment method'];
  const fields = ['paidDate', '', 'member', 'amount', 'paymentNote', 'method'];
  expect(headers.map((header) => fieldForHeading(header, 'dues_payment'))).toEqual(fields);
});
