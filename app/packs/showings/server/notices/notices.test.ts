import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { features } from '#features.server.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { listingShowings } from '../../shared/listing-showings.ts';
import { _stDate, _stIsShowingTime, parseNotice } from '../../shared/notice.ts';
import { dayEntries } from '../day-entries.ts';
import { _stIAmBuyerAgent, showingNotices } from './filing.ts';

test('a notice is known by its sender or by its words, and its HTML is read only where the text tells nothing', () => {
  const forwarded = 'ShowingTime\nYour showing confirmed for Saturday';
  let reads = 0;
  const withHtml = (body: string): object => ({
    from: 'ann@gmail.com',
    subject: 'Fwd',
    body,
    get html() {
      reads += 1;
      return `<b>${forwarded}</b>`;
    },
  });
  const mails: [object, boolean][] = [
    [{ from: 'Desk <x@mail.ShowingTime.com>', body: 'Hello' }, true],
    [{ from: 'x@showingtime.com.example', body: 'Hello' }, false],
    [{ from: 'ann@gmail.com', body: forwarded }, true],
    [withHtml('Lunch on Friday?'), false],
    [withHtml(' '), true],
    [withHtml('About the showing'), true],
  ];
  expect(mails.map(([mail]) => _stIsShowingTime(mail))).toEqual(mails.map(([, is]) => is));
  expect(reads).toBe(2);
  const days = ['On Saturday, October 4th, 2025 at noon', 'for 10/4/2025', '4 October 2025', 'Sept. 9 2025', 'February 31, 2025'];
  expect(days.map(_stDate)).toEqual(['2025-10-04', '2025-10-04', '', '2025-09-09', '2025-02-31']);
});

test('a notice is read in the words and the order in which it comes', () => {
  const read = (subject: string, ...lines: string[]): string[] => {
    const { status, date, time, address } = parseNotice(subject, lines.join('\n'), '2025-10-02T15:00:00.000Z');
    return [status, date, time, address];
  };
  const at = ['2025-10-04', '11:00', '12 Fern Street'];
  const inWords = 'Your showing at 12 Fern Street on Saturday, October 4, 2025 at 11:00 AM\nhas been cancelled by Vi Oak.';
  expect(read('An update', 'Hi Ida,', inWords)).toEqual(['Cancelled', ...at]);
  expect(read('Showing Request', '1 new showing request', 'Property: 12 Fern Street', 'Date: 10/4/25', '11:00 AM')).toEqual([
    'Requested',
    ...at,
  ]);
  expect(read('Showing Confirmed: 12 Fern Street', 'Saturday, October 4', '11:00 AM', 'Sent October 2, 2025')).toEqual([
    'Confirmed',
    ...at,
  ]);
  const head = ['From: ShowingTime <x@showingtime.com>', 'Date: Thu, Oct 2, 2025 at 3:12 PM', 'Subject: Showing Confirmed', 'To: Ida'];
  const below = ['', '12 Fern Street', 'Cedar Bend, OR 97701', 'October 4, 2025, 11:00 AM'];
  expect(read('Fwd: A showing', '---------- Forwarded message ---------', ...head, ...below)).toEqual([
    'Confirmed',
    '2025-10-04',
    '11:00',
    '12 Fern Street, Cedar Bend, OR 97701',
  ]);
  const moved = ['Old time: Saturday, October 4, 2025 11:00 AM', 'New time: Sunday, October 5, 2025 2:30 PM', '12 Fern Street'];
  expect(read('Showing rescheduled', ...moved)).toEqual(['Rescheduled', '2025-10-05', '14:30', '12 Fern Street']);
  const cells = ['Property 12 Fern Street, Cedar Bend, OR 97701', 'Date Saturday, October 4, 2025', 'Time 11:00 AM - 11:30 AM'];
  expect(read('Showing Confirmed', ...cells)).toEqual(['Confirmed', '2025-10-04', '11:00', '12 Fern Street, Cedar Bend, OR 97701']);
  const sameDay = ['Previously: Sat, Oct 4 at 11:00 AM', 'Now: Sat, Oct 4 at 3:00p'];
  expect(read('Showing time changed for 12 Fern Street', ...sameDay)).toEqual(['Rescheduled', '2025-10-04', '15:00', '12 Fern Street']);
  const told = ['*Status*', 'CANCELLED by the agent', '*Showing Agent*', 'Oak, Vi (Mill Realty)', 'Mobile: 5035550143', 'vi@mill.example'];
  expect(parseNotice('Appointment Details', ['N1234 County Road K', '10/4/2025', ...told].join('\n'))).toMatchObject({
    status: 'Cancelled',
    address: 'N1234 County Road K',
    agentName: 'Vi Oak',
    agentEmail: 'vi@mill.example',
    agentPhone: '5035550143',
  });
  for (const home of ['1200 New York Ave NW', '12 Star Lane', '42-15 81st Street', '91-1001 Reef Drive']) {
    const day = 'Saturday, October 4, 2025 at 11:00 AM';
    expect(read('Showing Confirmed', '1 new showing request', '2 new homes on Fern Street', home, day)[3]).toBe(home);
    expect(read('An update', `Your showing at ${home} on ${day} is confirmed.`)[3]).toBe(home);
  }
  const hours = ['2:00 - 2:30 PM', '11:30 to 12:00 PM', '11:45 – 12:15 a.m.', '9:00-9:30 AM'];
  const starts = hours.map((time) => read('Showing Confirmed', '12 Fern Street', 'October 4, 2025', time)[2]);
  expect(starts).toEqual(['14:00', '11:30', '23:45', '09:00']);
  const rated = ['Vi Oak on the showing confirmed for October 4, 2025:', 'Price: a little high'];
  expect(read('Feedback for 12 Fern Street', ...rated)[0]).toBe('');
  const wrapped = 'From October 4, 2025 11:00 AM to October 5, 2025 2:30 PM';
  expect(read('Showing rescheduled', wrapped, '12 Fern Street')).toEqual(['Rescheduled', '2025-10-05', '14:30', '12 Fern Street']);
});

const notice = (id: string, date: string, word: string, more = ''): Email => ({
  id,
  date,
  from: 'ShowingTime <notify@showingtime.com>',
  subject: `Showing ${word}`,
  body: `Showing ${word}

18 Juniper Lane, Cedar Bend, OR 97701
MLS# 20251187
Saturday, October 4th, 2025
11:00 AM - 11:30 AM
Confirmation #: 55120

Buyer's Agent:
Vi Oak
Mill Realty
(503) 555-0143
vi@mill.example
${more}`,
});

test('the mails of one showing are one record on the listing, as the newest tells it', async () => {
  const app = await startTestApp(features);
  const showing = tableName('showing');
  const { file } = app.use(showingNotices);
  await app.saveConfig({ userEmail: 'ida@homes.example', userName: 'Ida Berg' });
  expect(await file(notice('a', '2025-10-01', 'requested'))).toBeUndefined();

  await app.api(installPack, { id: 'real_estate', sample: true });
  await app.store.put('contact', { id: 'vi', firstName: 'Vi', lastName: 'Oak', email: 'vi@mill.example' });
  const before = app.store.count(showing);
  const id = await file(notice('c', '2025-10-03', 'cancelled'));
  expect(app.use(customTypes).all().get('showing')).toMatchObject({
    fields: expect.arrayContaining(['listingAgent', 'showingStatus', 'mlsNumber', 'confirmation']),
    fieldTypes: { listingAgent: 'ref:contact' },
  });
  await app.store.patch(showing, id!, { showingStatus: 'Moved by phone' } as object);
  for (const [mail, at, word] of [
    ['b', '2025-10-02', 'confirmed'],
    ['c', '2025-10-03', 'cancelled'],
  ] as const)
    await file(notice(mail, at, word));
  expect(app.store.count(showing)).toBe(before + 1);
  expect(app.store.get(showing, id!)).toMatchObject({
    listing: '18 Juniper Lane',
    listingId: expect.any(String),
    showingDate: '2025-10-04',
    showingTime: '11:00',
    showingStatus: 'Moved by phone',
    mlsNumber: '20251187',
    confirmation: '55120',
    buyerAgent: 'Vi Oak',
    buyerAgentRef: 'contact:vi',
  });
  const condo = notice('u', '2025-10-04', 'confirmed');
  const body = condo.body!.replace('18 Juniper Lane', '310 Fern Street, Unit 2C').replace('55120', '55121');
  const shown = await file({ ...condo, body });
  const [unit] = await app.store.find('on_market', { property: '310 Fern Street 2C' });
  expect(app.store.get('showing', shown!)).toMatchObject({ listingId: unit!.id });
  // On one line without a comma, as on an envelope.
  const plain = condo.body!.replace('18 Juniper Lane, Cedar Bend, OR', '18 Juniper Lane Cedar Bend OR').replace('55120', '55122');
  const envelope = await file({ ...condo, id: 'v', body: plain.replace('October 4th', 'October 7th') });
  expect(app.store.get('showing', envelope!)).toMatchObject({ property: '18 Juniper Lane', listing: '18 Juniper Lane' });
  await file(notice('d', '2025-10-03T18:00', 'rescheduled'));
  expect(app.store.get(showing, id!)).toMatchObject({ showingStatus: 'Rescheduled' });

  // The home's card and the day's page tell of it, until it is called off.
  const { listingId } = app.store.get('showing', id!)!;
  const onCard = async () => {
    const answer = await app.api(listingShowings, { listingId });
    return answer.ok && answer.showings.find((row) => row.id === id);
  };
  expect(await onCard()).toMatchObject({ notice: 'Rescheduled', when: 'Sat, Oct 4 · 11:00 AM' });
  const onDay = async () => (await dayEntries('2025-10-04', app)).map(({ entry }) => entry.ref?.id);
  expect(await onDay()).toEqual(expect.arrayContaining([id, shown]));
  await file(notice('e', '2025-10-03T19:00', 'cancelled'));
  expect(await onCard()).toMatchObject({ off: true });
  expect(await onDay()).toEqual([shown]);

  // A mail that names neither agent nor number is about the showing at that hour; a report and a question are about none.
  const said = (mail: string, subject: string, body: string) =>
    file({ ...notice(mail, `2025-10-04T1${mail}`, ''), subject, body: body.replace('HOME', '310 Fern Street, Unit 2C') });
  const off = 'Your showing at HOME on October 4, 2025 at 11:00 AM has been cancelled.';
  expect(await said('1', 'An update', off)).toBe(shown);
  expect(app.store.get('showing', shown!)).toMatchObject({ showingStatus: 'Cancelled', name: '310 Fern Street Unit 2C — Vi Oak' });
  const later = await said('2', 'Rescheduled', `${off.replace('been cancelled', 'been rescheduled to October 6, 2025 at 3 PM')}`);
  expect([later, app.store.get('showing', shown!)?.showingDate]).toEqual([shown, '2025-10-06']);
  const count = app.store.count(showing);
  await said('3', 'Your weekly report', '5 showings this week\nHOME\nOctober 4, 2025');
  await said('4', 'Feedback requested', 'How was your showing of HOME on October 5, 2025 at 11:00 AM?');
  expect(app.store.count(showing)).toBe(count);

  const config = { ...app.loadConfig(), userName: 'Ida Elm', managedAgents: [{ id: '', name: 'Vi Oak', email: '' }] };
  const brings = async (agentName: string, agentEmail = ''): Promise<boolean> =>
    (await _stIAmBuyerAgent(app, config, { agentName, agentEmail })).yes;
  expect(await Promise.all([brings('vi  oak'), brings('', 'Ida@homes.example'), brings('Ida Elm'), brings('')])).toEqual([
    true,
    true,
    false,
    false,
  ]);
  await app.close();
});
