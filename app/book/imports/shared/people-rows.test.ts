import { expect, test } from 'vitest';
import { peopleRows } from './people-rows.ts';

const read = (headers: string, row: string) => peopleRows({ headers: headers.split(','), rows: [row.split(',')] })[0];

test.each([
  [
    'an address book online',
    'Name,Given Name,Family Name,Organization 1 - Name,Organization 1 - Title,E-mail 1 - Type,E-mail 1 - Value',
    "Sean O'Brien,Sean,O'Brien,Acme,CEO,Work,sean@acme.example",
    { name: "Sean O'Brien", lastName: "O'Brien", company: 'Acme', jobTitle: 'CEO', email: 'sean@acme.example' },
  ],
  [
    'a mail program, where a title is how somebody is addressed',
    'First Name,Last Name,Title,Company,Job Title,Business City,Home Phone,Business Phone,E-mail Address',
    'Ann,Lee,Dr.,Acme,Buyer,Boston,,555 0100,ann@acme.example',
    { company: 'Acme', jobTitle: 'Buyer', city: 'Boston', phone: '555 0100', email: 'ann@acme.example' },
  ],
  [
    'a network of people, whose pages are no company’s site',
    'First Name,Last Name,URL,Email Address,Company,Position',
    'Ann,Lee,https://www.linkedin.com/in/ann,,Acme,Buyer',
    { linkedIn: 'https://www.linkedin.com/in/ann', company: 'Acme', jobTitle: 'Buyer' },
  ],
  [
    'a German network, with the number of an account',
    'Nachname,Vorname,Account (IBAN),E-Mail geschäftlich',
    'Groß,Anna,DE12,anna@gross.example',
    { firstName: 'Anna', lastName: 'Groß', email: 'anna@gross.example' },
  ],
  [
    'a system with a column for each kind of mail',
    'E-mailadres,Opted out of email,Unsubscribed',
    'ann@acme.example,yes,no',
    { email: 'ann@acme.example', unsubscribed: 'yes' },
  ],
])('the people in an export of %s', (_, headers, row, person) => {
  expect(read(headers, row)).toMatchObject(person);
  const { companyUrl = '', company = '' } = read(headers, row) ?? {};
  expect([companyUrl, company]).toEqual(['', Object(person).company ?? '']);
});
