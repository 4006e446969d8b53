import { expect, test } from 'vitest';
import { _phoneFromText, anyPhoneIn, companyIn, personIn } from './person-in-text.ts';
import { readAddress } from './street-address.ts';

test.each([
  ['Office: 503-555-0148 ext. 22', '(503) 555-0148 x22'],
  ['1-503-555-0148', '(503) 555-0148'],
  ['(503) 555 0148 or 604.555.0101', '(503) 555-0148'],
  ['Ref 103-555-0148, call 604-555-0101', '(604) 555-0101'],
  ['Direct: 503\u2011555\u20110148, ext. 22', '(503) 555-0148 x22'],
  ['F: 503-555-0177 | T: 503-555-0148', '(503) 555-0148'],
  ['Phone/Fax: 503–555–0148', '(503) 555-0148'],
  ['5035550148', ''],
  ['(503)555-0148', ''],
  ['+44 207 946 0958', '+44 207 946 0958'],
  ['Fax: +49 89 1234568\nTel: +49 (0)711 / 123 45-67', '+49 (0)711 123 45-67'],
  ['Mobil 0171 2345678', '0171 2345678'],
  ['01.02.2026 - 03.02.2026', ''],
])('the phone number in “%s” is “%s”', (text, phone) => expect(_phoneFromText(text)).toBe(phone));

test.each([
  ['28.12.2026\nUSt-IdNr. DE 123456789\nTel.+49 (0)421 33 44 55', '+49 (0)421 33 44 55'],
  ['Astoria, OR 97103-1234, since 1998 - 2026\nT 030/1234567', '030/1234567'],
  ['28/12/2026 at 10:30', ''],
  ['Open 8.3.2026–10.3.2026\nM: 503.555.0148 x22', '503.555.0148 x22'],
  ['Registered in England No. 01234567\nFax: 0113 496 0001\nTel: 0113 496 0000', '0113 496 0000'],
  ['01 23 45 67 89 / 06 12 34 56 78', '01 23 45 67 89'],
  ['(503) 555-0148 / (503) 555-0149', '(503) 555-0148'],
  ['Open 9:00-17:00 (503) 555-0148', '(503) 555-0148'],
  ['DRE# 01234567 (415) 555-0134', '(415) 555-0134'],
])('the number of any country in %j is “%s”', (text, phone) => expect(anyPhoneIn(text)).toBe(phone));

test.each([
  ['Harlow Marine and Boat Company\nAnn Lee\nann@harlow.example\n+1 503 555 0148', ['Ann', 'Lee', 'ann@harlow.example', '+1 503 555 0148']],
  ['ann.van_lee@harlow.example', ['Ann', 'Van Lee', 'ann.van_lee@harlow.example', '']],
  ['Best regards,\nLee, Ann\nann@harlow.example', ['Ann', 'Lee', 'ann@harlow.example', '']],
  ['John O’Neil | VP Sales | Acme Inc.\nM: 503-555-0148', ['John', 'O’Neil', '', '503-555-0148']],
  ['From: Zoë Lee <z.lee@harlow.example>\nSent: Monday', ['Zoë', 'Lee', 'z.lee@harlow.example', '']],
  ['From: Lee, Zoë <zoe@harlow.example>', ['Zoë', 'Lee', 'zoe@harlow.example', '']],
  ['On Tue, Mar 3, 2026 at 10:00 AM Zoë Lee <z@harlow.example> wrote:', ['Zoë', 'Lee', 'z@harlow.example', '']],
  ['Ann Lee, 503-555-0148', ['Ann', 'Lee', '', '503-555-0148']],
  ['Contact: Ann Lee a.l@harlow.example', ['Ann', 'Lee', 'a.l@harlow.example', '']],
  ['Harlow Foods\n*Ann Lee*\nann@harlow.example', ['Ann', 'Lee', 'ann@harlow.example', '']],
  ['Thanks, Ann Lee', ['Ann', 'Lee', '', '']],
  ['Ann Lee, VP of Sales\nHarlow Marine', ['Ann', 'Lee', '', '']],
  ['Ann Lee\tBuyer\tHarlow Marine', ['Ann', 'Lee', '', '']],
  ['Hi Peter,\nThanks for your call.\nSee you then\nAnn Lee', ['Ann', 'Lee', '', '']],
  ['Dr. Hans van der Berg\nCEO', ['Dr. Hans', 'van der Berg', '', '']],
  ['nothing', ['', '', '', '']],
])('the person in %j', (text, person) => expect(Object.values(personIn(text))).toEqual(person));

test('the firm in a signature of one line', () => {
  expect(companyIn('John O’Neil | VP Sales | Acme Inc.')).toEqual({ name: 'Acme Inc.', site: '' });
});

test.each([
  ['We are at 1180 Pier Street, Suite 4, Astoria, OR 97103.', ['1180 Pier Street', '4', 'Astoria', 'OR', '97103']],
  ['500 N Main St\nWarrenton, Oregon 97146', ['500 N Main St', '', 'Warrenton', 'OR', '97146']],
  ['12 Quay Road', ['12 Quay Road', '', '', '', '']],
  ['500 5th Avenue South, Naples, FL 34102', ['500 5th Avenue South', '', 'Naples', 'FL', '34102']],
  ['77 Ocean Drive, Fl 3, Miami Beach, FL', ['77 Ocean Drive', '3', 'Miami Beach', 'FL', '']],
  ['2100 14th St. NW, Washington, DC 20009', ['2100 14th St. NW', '', 'Washington', 'DC', '20009']],
  ['88 Avenue of the Americas, New York, NY', ['88 Avenue of the Americas', '', 'New York', 'NY', '']],
  ['123 County Road 14, Dover, DE', ['123 County Road 14', '', 'Dover', 'DE', '']],
  ['100 Main Street West Linn, OR 97068', ['100 Main Street', '', 'West Linn', 'OR', '97068']],
  ['350 Fifth Avenue, New York, NY 10118, United States', ['350 Fifth Avenue', '', 'New York', 'NY', '10118']],
  ['12 Main St, Sterling, VA 20164, USA', ['12 Main St', '', 'Sterling', 'VA', '20164']],
  ['8 St. Marks Place, Apt3, New York, NY', ['8 St. Marks Place', '3', 'New York', 'NY', '']],
  ['500 Central Ave St Petersburg, FL 33701', ['500 Central Ave', '', 'St Petersburg', 'FL', '33701']],
  ['1600 Pennsylvania Ave NW, Washington, D.C. 20500', ['1600 Pennsylvania Ave NW', '', 'Washington', 'DC', '20500']],
  ['12 Main St., 2nd Floor, Suite 200, PO Box 55, Bend, OR 97701', ['12 Main St', '200', 'Bend', 'OR', '97701']],
  ['W180N8085 Town Hall Rd, Menomonee Falls, WI 53051', ['W180N8085 Town Hall Rd', '', 'Menomonee Falls', 'WI', '53051']],
  ['Suite 400, 120 King St W, Toronto ON M5H 1J9, Canada', ['120 King St W', '400', 'Toronto', 'ON', 'M5H 1J9']],
  ['12/45 George Street, Sydney NSW 2000', ['45 George Street', '12', 'Sydney', 'NSW', '2000']],
  ['10 Downing Street, London SW1A 2AA', ['10 Downing Street', '', 'London', '', 'SW1A 2AA']],
  ['Am Markt 12a\n28195 Bremen\nDeutschland', ['Am Markt 12a', '', 'Bremen', '', '28195']],
  ['Visit us at Neue Hauptstr. 5, 10115 Berlin', ['Neue Hauptstr. 5', '', 'Berlin', '', '10115']],
  ['Keizersgracht 123, 1015 CJ Amsterdam', ['Keizersgracht 123', '', 'Amsterdam', '', '1015 CJ']],
  ['12 rue de la Paix, 75002 Paris', ['12 rue de la Paix', '', 'Paris', '', '75002']],
  ['An der Alster 3, 20099 Hamburg', ['An der Alster 3', '', 'Hamburg', '', '20099']],
  ['C/ Mayor 12, 28013 Madrid', ['C/ Mayor 12', '', 'Madrid', '', '28013']],
  ['I love 1203 Gulf Shore Blvd N and would make an offer', ['1203 Gulf Shore Blvd N', '', '', '', '']],
  ['3401 Pelican Bay Blvd #302, Naples FL 34108 MLS 224001122', ['3401 Pelican Bay Blvd', '302', 'Naples', 'FL', '34108']],
  ['PO Box 1234, Astoria, OR 97103', null],
  ['I have 3 questions on the way to you', null],
  ['We sold 40 loggers last week', null],
  ['Invoice 4410 is due', null],
])('the address in %j', (text, parts) => {
  const found = readAddress(text);
  expect(found && [found.street, found.unit, found.city, found.state, found.zip]).toEqual(parts);
});
