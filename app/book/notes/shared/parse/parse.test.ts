import { expect, test } from 'vitest';
import { lineIsName, looksLikeCompany, readCard } from './card.ts';
import { extractDate, weekdayDate } from './day.ts';
import { activitySubject, extractAmount, extractIntent, parseOpportunity } from './intent.ts';
import { findCompanyInText, findContactInText, matchCompany, matchContact } from './names.ts';
import { parseNote } from './parse-note.ts';

const wednesday = new Date(2026, 8, 2, 15);
const on = (day: number): Date => new Date(2026, 8, day, 9);

test('a weekday lies ahead, and next week begins on Monday', () => {
  // The 6th is a Sunday, the 7th a Monday.
  const cases: [written: number, weekday: number, nextWeek: boolean, day: number][] = [
    [2, 5, false, 4],
    [2, 5, true, 11],
    [2, 2, false, 8],
    [2, 2, true, 8],
    [2, 3, false, 9],
    [6, 1, true, 7],
    [6, 0, false, 13],
    [6, 0, true, 13],
    [7, 0, true, 20],
    [7, 1, true, 14],
  ];
  for (const [written, weekday, nextWeek, day] of cases) {
    expect(weekdayDate(on(written), weekday, nextWeek), `${written} ${weekday} ${nextWeek}`).toBe(
      `2026-09-${String(day).padStart(2, '0')}`,
    );
  }
});

test('the first day that a text names is found in the words people use', () => {
  const cases: [text: string, date: string, phrase?: string][] = [
    ['Call her Friday', '2026-09-04', 'Friday'],
    ['see them next week on Tues.', '2026-09-08', 'next week on Tues'],
    ['next Friday, then in 3 days', '2026-09-11', 'next Friday'],
    ['Sat down with Dana, back on Sat', '2026-09-05', 'Sat'],
    ['in two weeks', '2026-09-16'],
    ['in a couple of weeks', '2026-09-16'],
    ['within the week or in the next few days', '2026-09-05'],
    ['two weeks from today', '2026-09-16', 'two weeks from today'],
    ['a week from Friday', '2026-09-11'],
    ['by June 1st', '2027-06-01', 'June 1st'],
    ['met on Sept 1st', ''],
    ['in 2 to 3 wks', '2026-09-16'],
    ['14.10.2026 or 15/10/2026', '2026-10-14'],
    ['signed 3 October 2026', '2026-10-03'],
    ['due 10/3', '2026-10-03', '10/3'],
    ['support 24/7, half 1/2', ''],
    ['the end of the quarter', '2026-09-30'],
    ['closing by the end of February', '2027-02-28'],
    ['mid-October, or end of March 2028', '2026-10-15'],
    ['Last Friday went well', ''],
    ['Call them Friday, September 18 at 10', '2026-09-18', 'September 18'],
    ['Would Tues., 15 September, or Thu (Sep 17) suit you?', '2026-09-15'],
    ['see them on Mon 9/21', '2026-09-21'],
    ['Friday the 18th at 4', '2026-09-18'],
    ['Friday, Marcus 5 comes', '2026-09-04'],
    ['February 31 or tomorrow', '2026-09-03', 'tomorrow'],
    ['in a fortnight', '2026-09-16'],
    ['by the end of next month', '2026-10-31'],
    ['start of next week', '2026-09-07'],
    ['the 5th of next month', '2026-10-05'],
    ['end of Q1', '2027-03-31'],
    ['at the fair 14–16 October', '2026-10-14'],
    ['due 1.12. or 12/1', '2026-12-01', '1.12.'],
    ['Angebot bis 1.12. senden', '2026-12-01', '1.12.'],
    ['Termin am 3. Dezember', '2026-12-03'],
    ['Können wir morgen um 10 telefonieren?', '2026-09-03', 'morgen'],
    ['Morgen Nachmittag, wenn es passt', '2026-09-03', 'Morgen'],
    ['Morgen Tobias, bis Freitag brauche ich das Angebot', '2026-09-04', 'Freitag'],
    ['Guten Morgen, seit Montag fehlt die Lieferung', ''],
    ['Nächste Woche Dienstag oder übermorgen', '2026-09-08', 'Nächste Woche Dienstag'],
    ['Melden Sie sich nächste Woche', '2026-09-09'],
    ['am Montag, den 21. September, um 9', '2026-09-21'],
    ['Freitag 18.9. um 10', '2026-09-18'],
    ['Pouvons-nous nous parler demain à 14h ?', '2026-09-03', 'demain'],
    ['le Mardi gras, ou vendredi 18 septembre', '2026-09-18'],
    ['Llamada mañana por la mañana', '2026-09-03', 'mañana'],
    ['Hablamos por la mañana, el lunes pasado no pude', ''],
    ['el lunes 21 de septiembre', '2026-09-21'],
    ['2.10. Scope and 3.1. Price', ''],
    ['in 3 business days', '2026-09-07'],
    ['within 48 hours', '2026-09-04'],
    ['the first Monday in October', '2026-10-05'],
    ['Thursday 17th works', '2026-09-17'],
    ['a table on 5th Avenue, Friday fortnight', ''],
    ['met them Monday last week, or the Friday after next', ''],
  ];
  for (const [text, date, phrase] of cases) {
    const found = extractDate(text, wednesday);
    expect(found?.date ?? '', text).toBe(date);
    if (phrase) expect(found?.phrase).toBe(phrase);
  }
  expect(extractDate('in one month', new Date(2026, 0, 31))?.date).toBe('2026-02-28');
});

test('a card is read from the head of a note, and the user is never on it', () => {
  const names = [
    'Lena Park',
    "Ann-Marie O'Neil",
    'L. Park',
    'Lena Park, CPA',
    'Call Lena Park!',
    'José García',
    'Best Regards',
    'One Two Three Four',
  ];
  expect(names.filter(lineIsName)).toEqual(['Lena Park', "Ann-Marie O'Neil", 'José García']);
  expect(['Harbor & Sons,', 'Bank of the West', 'harbor', 'One Two Three Four Five Six Seven'].map(looksLikeCompany)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  const text = 'Lena Park\nSam Ortiz\nHead of Buying at Harbor Foods.\nMet Dana at Summit\nHi Ann Lee\nconnected on LinkedIn';
  expect(readCard(text, { selfNames: ['sam ortiz'] })).toEqual({
    person: 'Lena Park',
    title: 'Head of Buying',
    company: 'Harbor Foods',
    channel: 'linkedin',
  });
  expect(readCard(`${'so\n'.repeat(8)}Lena Park`).person).toBe('');
  const signature = 'Tom Weber\nSachbearbeiter Einkauf\nFernhaus Technik GmbH\nTel. 040 5550199';
  expect(readCard(signature)).toMatchObject({ person: 'Tom Weber', title: 'Sachbearbeiter Einkauf', company: 'Fernhaus Technik GmbH' });
  expect(['Can you ring at 3?', 'Free at 10 on Friday', 'Room at 4pm'].map((said) => readCard(said).company)).toEqual(['', '', '']);
  expect(readCard(undefined)).toEqual({ person: '', title: '', company: '', channel: '' });
});

test('a company is matched by whole words, the longest name first', () => {
  const companies = [{ id: '1', companyName: 'Summit' }, { id: '2', name: 'Harbor Holdings' }, { id: '3', name: 'harbor' }, { id: '4' }];
  const found = (text: string): string | undefined => findCompanyInText(text, companies)?.id;
  expect(['after the summit, Summit called', 'the summit', 'Harbors', 'HARBOR', 'Harbor Holdings called Summit'].map(found)).toEqual([
    '1',
    undefined,
    undefined,
    '3',
    '2',
  ]);
  expect(['Harbor  Holdings, Inc.', 'HARBOR', 'harb', ''].map((name) => matchCompany(name, companies)?.id)).toEqual([
    '2',
    '3',
    undefined,
    undefined,
  ]);
  // A group's name alone tells none of its daughters.
  const group = [
    { id: 'energy', companyName: 'Harlow Energy' },
    { id: 'foods', companyName: 'Harlow Foods' },
  ];
  expect(['Harlow', 'Harlow Foods Oslo'].map((name) => matchCompany(name, group)?.id)).toEqual([undefined, 'foods']);
  const note = parseNote('Called Harlow about the cold room', wednesday, group, []);
  expect([note.company.name, note.newPerson]).toEqual(['', undefined]);
});

test('a person is matched only where one alone can be meant', () => {
  const contacts = [
    { id: '1', firstName: 'Priya', lastName: 'Shah', companyId: 'a' },
    { id: '2', firstName: 'Priya', lastName: 'Nair', companyId: 'b' },
    { id: '3', name: 'Will Moss', companyId: 'a' },
  ];
  const found = (text: string, companyId?: string): string | undefined => findContactInText(text, contacts, companyId)?.id;
  expect([found('Priya called'), found('Priya called', 'b'), found('Priya called', 'c')]).toEqual([undefined, '2', undefined]);
  expect([found('priya shah and Will Moss'), found('Priya Shah and Will Moss'), found('Will call back')]).toEqual([
    '3',
    undefined,
    undefined,
  ]);
  const matched = (name: string, companyId?: string): string | undefined => matchContact(name, contacts, companyId)?.id;
  expect([matched('will'), matched('priya'), matched('PRIYA', 'a'), matched('Priya S')]).toEqual(['3', undefined, '1', undefined]);
});

test('a person is named whole, whatever stands before or within the name', () => {
  const named = (text: string): unknown => parseNote(text, wednesday, [], []).newPerson;
  expect(named('Met with Jean-Pierre de la Cruz from Acme')).toEqual({ name: 'Jean-Pierre de la Cruz', title: '', companyName: 'Acme' });
  expect(named('Spoke with Dr. Sarah Chen at Harlow Medical')).toMatchObject({ name: 'Sarah Chen', companyName: 'Harlow Medical' });
  expect(named('Met José Garcia')).toMatchObject({ name: 'José Garcia' });
  expect(named('Lunch w/ Lisa Tran from Blue Ocean')).toEqual({ name: 'Lisa Tran', title: '', companyName: 'Blue Ocean' });
  expect(named('Met Lisa Tran, CFO of Blue Ocean')).toEqual({ name: 'Lisa Tran', title: 'CFO', companyName: 'Blue Ocean' });
  expect(named('Met Lisa Tran, Vice President of Sales')).toMatchObject({ name: 'Lisa Tran', companyName: '' });
  expect(named('New lead: Karen Wu, wants a demo')).toMatchObject({ name: 'Karen Wu' });
  expect(named('Met Tom and Lisa Miller at the open house')).toMatchObject({ name: 'Tom and Lisa Miller' });
  expect(named('Met Tom Reed and Lisa Miller')).toMatchObject({ name: 'Tom Reed' });
  expect(named('Will Moss')).toMatchObject({ name: 'Will Moss' });
  for (const text of [
    'Called Mom',
    'Met Lisa’s boss',
    'Called HR',
    'Call with Legal on Monday',
    'Spoke with the CEO of Acme',
    'Visited Harlow',
  ])
    expect(named(text), text).toBeUndefined();
  const known = [{ id: '1', name: 'José García' }];
  expect(parseNote('Met Jose Garcia', wednesday, [], known)).toMatchObject({ person: { id: '1' } });
  expect(parseNote('Called Mr. Garcia', wednesday, [], known).newPerson).toBeUndefined();
  expect(parseNote('Met José and Lisa Miller', wednesday, [], known)).toMatchObject({ person: { id: '1' } });
  expect(parseNote('Met José and Lisa Miller', wednesday, [], known).newPerson).toBeUndefined();
});

test('whoever calls a firm called nobody of that name', () => {
  for (const name of ['Weber Bau GmbH', 'Smith & Sons', 'Holt & Co. KG', 'Blue Ocean Ltd']) {
    const { newPerson, newCompany } = parseNote(`Called ${name} about the quote`, wednesday, [], []);
    expect([newPerson, newCompany]).toEqual([undefined, { name }]);
  }
  const firms = [{ id: 'n', companyName: 'Nordwind Logistics, Inc.' }];
  expect(parseNote('Spoke to Nordwind', wednesday, firms, []).company.id).toBe('n');
  const known = [...firms, { id: 'h', companyName: 'Holt & Co. KG' }, { id: 'w', name: 'Weber GmbH' }, { id: 'v', name: 'Weber Bau AG' }];
  const anna = { id: 'a', name: 'Anna Holt', companyId: 'n' };
  const about = (text: string): string | undefined => parseNote(text, wednesday, known, [anna]).company.id;
  const texts = [
    'Nordwind Logistics wants a quote',
    'Holt needs three rooms',
    'Anna Holt rang',
    'Weber called',
    'Demo with Nordwind went well',
  ];
  expect(texts.map(about)).toEqual(['n', 'h', 'n', undefined, 'n']);
  const namesakes = ['Moss', 'Shah'].map((lastName) => ({ id: lastName, firstName: 'Nordwind', lastName }));
  expect(parseNote('Spoke to Nordwind', wednesday, firms, namesakes).company.id).toBeUndefined();
});

test('an amount keeps its magnitude, however that is written', () => {
  const cases: [text: string, amount: number | null][] = [
    ['$1,200.50', 1201],
    ['a 2.5M deal', 2_500_000],
    ['EUR 40k', 40_000],
    ['$1.234.567', 1_234_567],
    ['€40.000', 40_000],
    ['€1.250M', 1_250_000],
    ['5 kg and 10 mins', null],
    ['$100 million', 100_000_000],
    ['worth 3 b', 3e9],
    ['It costs $500. More later', 500],
    ['100k', 100_000],
    ['250k users and a budget of $1.5-2M', 1_500_000],
    ['a 5m door for 12.000 €', 12_000],
    ['12,500 units at $3.20 each', null],
    ['nothing', null],
    ['the 10k race, 12 rooms at 4k each', null],
    ['an offer of $48 000', 48_000],
    ['raised the order from 40k to 55k', 55_000],
  ];
  for (const [text, amount] of cases) expect(extractAmount(text), text).toBe(amount);
  expect(extractAmount('1,'.repeat(100_000))).toBeNull();
});

test('a note asks for one thing, and the first of the rules says which', () => {
  const cases: [text: string, intent: object | null][] = [
    ['enroll them in the Spring Webinar sequence.', { kind: 'enroll', sequence: 'Spring Webinar' }],
    ['Enroll Dana into "Q3 push", please', { kind: 'enroll', sequence: 'Q3 push' }],
    ['mark as hot and enrich the account', { kind: 'mark_hot' }],
    ['Please find the VPs and other decision makers', { kind: 'find_people', titles: 'VPs' }],
    ['create a deal with the lead', { kind: 'opportunity' }],
    ['add a to-do', { kind: 'task' }],
    ['Their deals and leads', null],
    ['They add two sites once the deal is signed', null],
    ['Met Dana. New deal: cold rooms, 40k', { kind: 'opportunity' }],
    ['create trust', null],
  ];
  for (const [text, intent] of cases) expect(extractIntent(text), text).toEqual(intent);
});

test('a deal in a note gets its name, amount and day', () => {
  expect(parseOpportunity('a deal called Office Refresh for 100k closing next Friday', null, wednesday)).toEqual({
    name: 'Office Refresh',
    amount: 100_000,
    closeDate: '2026-09-11',
    datePhrase: 'next Friday',
    stage: 'Prospecting',
    warnings: [],
  });
  const about = { person: { name: 'Dana' }, company: { name: 'Harlow' } };
  expect(parseOpportunity('Call tomorrow. Close date is October 1', about, wednesday)).toMatchObject({
    name: 'Harlow — new opportunity',
    closeDate: '2026-10-01',
    warnings: ['no amount found'],
  });
  const closing = ['a deal closing in October', 'a deal, closing 10/3', 'closing by the end of May'];
  expect(closing.map((text) => parseOpportunity(text, about, wednesday).closeDate)).toEqual(['2026-10-31', '2026-10-03', '2027-05-31']);
  for (const [note, name] of Object.entries({
    'Called Dana at Harlow. Create a deal for $40k': 'Harlow — new opportunity',
    'I called Dana Whitfield, make a deal of it': 'Harlow — new opportunity',
    'Dana called Monday. New deal, please create it': 'Harlow — new opportunity',
    'Called Dana. Create a deal called cold rooms for $40k': 'cold rooms',
    'Create an opportunity at Harlow named Cold Rooms': 'Cold Rooms',
  }))
    expect(parseOpportunity(note, about, wednesday).name, note).toBe(name);
  expect(parseOpportunity('', undefined, wednesday)).toMatchObject({
    name: 'New opportunity',
    warnings: ['no amount found', 'no close date found'],
  });
  expect(activitySubject('Nice talk.\nThey need  to see a demo! Bye', about)).toBe('They need to see a demo — Dana');
});
