import { expect, test } from 'vitest';
import { addHeadings, fieldForHeading } from '#book/imports/shared/column-names.ts';
import { clubHeadings } from './headings.ts';

test('the columns of a club’s lists are known as clubs call them', () => {
  for (const [type, headings] of Object.entries(clubHeadings)) addHeadings(type, headings);
  const rows: [type: string, field: string, headers: string[]][] = [
    ['club_member', 'name', ['Rider', 'Athlete Name', 'Child’s full name', 'Full name']],
    ['club_member', 'contact', ['Parent Name', 'Parent/Guardian', 'Guardian Email', 'Mother’s name', 'Parent 1 E-mail']],
    ['club_member', 'emergencyPhone', ['Parent phone', 'Emergency contact phone', 'Emergency number']],
    ['club_member', 'medicalNotes', ['Allergies', 'Medical info']],
    ['club_member', '', ['Coach', 'Parent 2 name', 'First name', 'Child care']],
    ['dues_payment', 'paidDate', ['Date', 'Payment date', 'Paid on']],
    ['dues_payment', 'member', ['Rider', 'For']],
    ['dues_payment', '', ['From', 'Due date']],
    ['race', 'registrationDeadline', ['Deadline', 'Register by']],
    ['race', 'registrationUrl', ['Website', 'Sign-up link']],
  ];
  for (const [type, field, headers] of rows)
    for (const header of headers) expect([type, header, fieldForHeading(header, type)]).toEqual([type, header, field]);
});
