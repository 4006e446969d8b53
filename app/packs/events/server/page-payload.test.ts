import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { wholeDaysOf } from '#day/calendar/shared/event-clock.ts';
import { features } from '#features.server.ts';
import { cancelIcs, localIcs } from './calendar-files.ts';
import { _evRichText, plainText, unmarked } from '../shared/rich-text.ts';
import { _evWhenWords } from './mail-body.ts';
import { _evBlocksClean, _evFormFieldsClean, _evFromName, _evPartnersFor, _evReplyToListFor, pageHostsOf } from './page-payload.ts';
import { type EventRecord, seatsIn } from '../shared/event.ts';
import { _evVirtualOf, pageWhen } from '../shared/virtual.ts';
import { whenLine } from '../shared/when-line.ts';
import { _evHeal, bakeEvent, keepFactsInStep, keepTimesInStep } from './records.ts';

test('replies reach the host and whoever else was ticked, each once', () => {
  const replyAlso = ['ANN@quill.example', 'no address', ...Array.from({ length: 9 }, (_, at) => `p${at}@oak.example`)];
  const list = _evReplyToListFor({ id: 'e', replyAlso }, { userEmail: 'ann@quill.example' }).split(', ');
  expect([list.length, list.slice(0, 2)]).toEqual([8, ['ann@quill.example', 'p0@oak.example']]);
});

test.each([
  [{ joinUrl: 'zoom.us/j/1' }, { format: 'online', joinUrl: 'https://zoom.us/j/1', label: 'Online · Zoom' }],
  [{ joinUrl: 'https://notzoom.example/zoom.us' }, { platform: 'Online', label: 'Online' }],
  [
    { joinUrl: 'zoom.us/a b', eventFormat: 'Online' },
    { online: true, joinUrl: '', platform: '' },
  ],
  [
    { joinUrl: 'https://zoom.us/j/1', eventFormat: 'in_person' },
    { online: false, joinUrl: '' },
  ],
  [{}, { format: 'in_person', online: false }],
])('an event with %o is %o', (event, virtual) => expect(_evVirtualOf({ id: 'e', ...event })).toMatchObject(virtual));

test('answers go to the address that was pasted with its name', () => {
  const event = { id: 'e', replyTo: 'Events, Quill <Events@quill.example>' };
  expect(_evReplyToListFor(event, { userEmail: 'ann@quill.example' })).toBe('events@quill.example');
});

test.each([
  ['40', 40],
  ['40 seats', 40],
  ['1,200', 1200],
  ['1.200 places', 1200],
  [15, 15],
  ['max. 40 Personen', 40],
  ['no limit', 0],
  ['', 0],
])('seats written as %o are %i', (capacity, seats) => expect(seatsIn(capacity)).toBe(seats));

test('only known blocks and questions leave the computer, cut to size', () => {
  const [fine, bad] = ['https://x.example/a.png', 'javascript:alert(1)'];
  const blocks = _evBlocksClean([
    { kind: 'gallery', images: [fine, bad, `data:image/png;base64,${'A'.repeat(260_000)}`, ...Array.from({ length: 14 }, () => fine)] },
    { kind: 'script', text: 'x' },
    null,
    { kind: 'button', label: 'Go', url: bad, on: false },
    { kind: 'button', label: 'Tickets', url: 'tickets.example/42' },
    ...Array.from({ length: 45 }, () => ({ kind: 'when', id: 'w' })),
  ]);
  expect(blocks.slice(0, 3)).toEqual([
    { id: 'b0', kind: 'gallery', on: true, images: Array.from({ length: 12 }, () => fine) },
    { id: 'b1', kind: 'button', on: false, label: 'Go', url: '' },
    { id: 'b2', kind: 'button', on: true, label: 'Tickets', url: 'https://tickets.example/42' },
  ]);
  expect(blocks).toHaveLength(38);
  expect(
    _evFormFieldsClean([
      { label: 'Company' },
      { label: 'company' },
      { label: 'Diet', type: 'color' },
      { label: 'Size', type: 'select', options: 'S, M\nL,' },
      { label: 'Обед' },
      { label: 'Рост' },
    ]),
  ).toEqual([
    { key: 'company', label: 'Company', type: 'text', required: false },
    { key: 'diet', label: 'Diet', type: 'text', required: false },
    { key: 'size', label: 'Size', type: 'select', required: false, options: ['S', 'M', 'L'] },
    { key: 'u6tttxtw', label: 'Обед', type: 'text', required: false },
    { key: 'u8u6u9ua', label: 'Рост', type: 'text', required: false },
  ]);
});

test.each([
  [{ eventFromName: 'Gala team', orgName: 'Quill' }, 'Gala team'],
  [{ orgName: 'Harbor Events' }, 'Harbor Events'],
  [{ orgName: 'Harbor Dental', userName: 'Ann' }, 'Harbor Dental Events'],
  [{ userEmail: 'ann@quill.example' }, 'Quill Events'],
  [{ userEmail: 'ann@gmail.com' }, 'Events'],
])('with %o, event mail is from %s', (config, name) => expect(_evFromName(config)).toBe(name));

test('plain text becomes paragraphs and lists, and a day is told in words with its time', () => {
  const tags = _evRichText('One\ntwo **bold** <b>\n\n- a\n* b\n1. c').replace(/ style="[^"]*"/g, '');
  expect(tags).toBe('<p>One<br>two <strong>bold</strong> &lt;b&gt;</p><ul><li>a</li><li>b</li></ul><ol><li>c</li></ol>');
  const pasted = '## **What you’ll see**\nThe [new hall](https://hall.example/?a=1&b=2).\n\n#party';
  expect(_evRichText(pasted).replace(/ style="[^"]*"/g, '')).toBe(
    '<p><strong>What you’ll see</strong><br>The <a href="https://hall.example/?a=1&amp;b=2">new hall</a>.</p><p>#party</p>',
  );
  expect(unmarked(pasted)).toBe('What you’ll see The new hall. #party');
  const days = '12. März: Anreise\n14. März: Feier';
  expect(_evRichText(days)).toMatch(/<li value="12">März: Anreise<\/li><li value="14">März: Feier/);
  expect(unmarked(days)).toBe('12. März: Anreise 14. März: Feier');
  expect(plainText(pasted)).toBe('What you’ll see\nThe new hall (https://hall.example/?a=1&b=2).\n\n#party');
  expect(_evRichText('The menu (https://inn.example/?a=1&b=2), or "www.inn.example".')).toContain(
    '(<a href="https://inn.example/?a=1&amp;b=2">https://inn.example/?a=1&amp;b=2</a>), or &quot;<a href="https://www.inn.example">www.inn.example</a>&quot;.',
  );
  expect([
    _evWhenWords({ id: 'e', date: '2026-03-05', time: '7:00 PM ET' }),
    _evWhenWords({ id: 'e', when: 'Next spring', time: '7:00 PM' }),
  ]).toEqual(['Thursday, March 5, 2026 · 7:00 PM ET', 'Next spring']);
});

test('who joins online reads in which zone the hour is meant, also where it has no short name', () => {
  const event = { id: 'e', name: 'Talk', date: '2030-07-05', time: '7:00 PM – 9:00 PM', joinUrl: 'https://meet.example/j/1' };
  const inZone = (timeZone: string, change: object = {}): string => pageWhen({ ...event, timeZone, ...change } as EventRecord);
  expect(['Asia/Tokyo', 'America/Sao_Paulo', 'Europe/London', 'America/Chicago'].map((zone) => inZone(zone).slice(-5))).toEqual([
    'GMT+9',
    'GMT-3',
    'GMT+1',
    'PM CT',
  ]);
  expect(inZone('Asia/Tokyo', { eventFormat: 'in_person' })).toBe('2030-07-05 · 7:00 PM – 9:00 PM');
  expect(inZone('', { time: '7:00 PM (Eastern)' })).toBe('2030-07-05 · 7:00 PM (Eastern)');
  expect(_evWhenWords({ ...event, timeZone: 'Asia/Tokyo' } as EventRecord)).toBe('Friday, July 5, 2030 · 7:00 PM – 9:00 PM GMT+9');
  // An hour lies between Berlin's clocks of March and of April.
  const inBerlin = ['2027-03-25', '2027-04-08'].map((date) => _evWhenWords({ ...event, date, time: '7:00 PM CET' } as EventRecord));
  expect(inBerlin).toEqual(['Thursday, March 25, 2027 · 7:00 PM CET', 'Thursday, April 8, 2027 · 7:00 PM CEST']);
});

test('an event of several days is told with its last one, and one without an hour takes whole days of a calendar', () => {
  const fair = { id: 'e', date: '2030-03-04', endDate: '2030-03-06', time: '9:00 AM – 5:00 PM' } as EventRecord;
  const words = 'Monday, March 4, 2030 – Wednesday, March 6, 2030 · 9:00 AM – 5:00 PM';
  expect([_evWhenWords(fair), whenLine(pageWhen(fair))]).toEqual([words, words]);
  const guest = { startMs: 1, to: 'cy@fir.example', from: 'ann@quill.example' };
  const daysOn = (event: object): string[] =>
    localIcs({ ...guest, days: wholeDaysOf(event) }).match(/(?<=^DT(?:START|END)).*(?=\r)/gm) ?? [];
  expect(daysOn(fair)).toEqual([';VALUE=DATE:20300304', ';VALUE=DATE:20300307']);
  expect(daysOn({ date: '2030-12-31' })).toEqual([';VALUE=DATE:20301231', ';VALUE=DATE:20310101']);
  expect(daysOn({ ...fair, endDate: '' })[0]).toBe(':19700101T000000Z');
});

test('an event of several days that is moved lasts as long as before, unless its last day is set too', () => {
  const fair = { id: 'e', date: '2030-03-04', endDate: '2030-03-06' };
  const endAfter = (change: object): unknown => {
    const record = { ...fair, ...change } as EventRecord;
    keepFactsInStep(record, fair as EventRecord);
    return record['endDate'];
  };
  expect([endAfter({ date: '2030-04-01' }), endAfter({ date: '2030-02-27' })]).toEqual(['2030-04-03', '2030-03-01']);
  expect([endAfter({ date: '2030-03-05', endDate: '2030-03-07' }), endAfter({ name: 'Fair' })]).toEqual(['2030-03-07', '2030-03-06']);
});

test('guests read until when an event runs that keeps its start and end apart, also after one of them changed', () => {
  const definition = { fields: ['openHouseDate', 'startTime', 'endTime'], fieldTypes: { openHouseDate: 'date' } } as never;
  const house = bakeEvent({ id: 'e', openHouseDate: '2030-03-10', startTime: '13:00', endTime: '15:00' } as never, definition);
  const after = (change: object): string => {
    const record = { ...house, ...change };
    keepTimesInStep(record, house, definition);
    return pageWhen(bakeEvent(record, definition) as EventRecord);
  };
  expect([after({}), after({ endTime: '16:00' }), after({ endTime: '' }), after({ startTime: '' })]).toEqual([
    '2030-03-10 · 1:00 PM – 3:00 PM',
    '2030-03-10 · 1:00 PM – 4:00 PM',
    '2030-03-10 · 1:00 PM',
    '2030-03-10',
  ]);
});

test('an invitation and its cancellation share their id, and no character is cut in two', () => {
  const guest = {
    startMs: Date.parse('2030-03-10T22:00Z'),
    to: 'Cy@Fir.example',
    token: 't',
    title: `Gala, ${'é'.repeat(60)}`,
    fromName: 'The "Best"',
    from: 'ann@quill.example',
  };
  const [invited, cancelled] = [
    localIcs({ ...guest, joinUrl: 'https://zoom.us/j/1', location: 'Pier' }),
    cancelIcs({ ...guest, to: 'cy@fir.example', meetMins: 5 }),
  ];
  const uid = (text: string): string | undefined => /^UID:.*$/m.exec(text)?.[0];
  expect([uid(invited), uid(invited)?.length]).toEqual([uid(cancelled), expect.any(Number)]);
  expect(invited).toMatch(/LOCATION:https:\/\/zoom\.us\/j\/1\r\nDESCRIPTION:Join: .*In person: Pier\r/);
  expect(invited.replaceAll('\r\n ', '')).toContain(`SUMMARY:Gala\\, ${'é'.repeat(60)}\r\n`);
  expect(Math.max(...invited.split('\r\n').map((line) => Buffer.byteLength(line)))).toBeLessThanOrEqual(75);
  expect(cancelled).toMatch(/DTEND:20300310T221500Z[\s\S]*CN="The Best"/);
  expect(localIcs({ ...guest, startMs: 0 }) + localIcs({ ...guest, to: 'nobody' })).toBe('');
});

test('the page names hosts and partners, no guests; a merged host keeps their role', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.saveConfig({ userEmail: 'ann@quill.example' });
  const [event, partner] = [tableName('marketing_event'), tableName('partner')];
  await store.put(event, { id: 'gala', name: 'Gala', teamRoles: { old: 'support' } });
  await store.put('contact', { id: 'old', firstName: 'Bo', lastName: 'Moss', email: 'bo@quill.example' });
  await store.remove('contact', 'old');
  await store.put('contact', { id: 'new', firstName: 'Bo', lastName: 'Moss', email: 'bo@quill.example' });
  await store.put('contact', { id: 'host', firstName: 'Ann', lastName: 'Lee', email: 'ann@quill.example', jobTitle: 'Founder' });
  await store.put('contact', { id: 'guest', firstName: 'Cy', lastName: 'Fir', email: 'cy@fir.example' });
  await store.put('lead', { id: 'l', eventId: 'gala', email: 'cy@fir.example', contactId: 'guest', converted: true });
  await store.put(partner, { id: 'oak', name: 'Oak', website: 'oak.example', logo: `data:image/png;base64,${'A'.repeat(400_000)}` });
  for (const id of ['new', 'host', 'guest', 'oak']) await store.link('gala', id);
  expect(await _evHeal(app, { id: 'gala' }, event)).toMatchObject({ changed: true, aliases: { old: 'new' } });
  const gala = store.get(event, 'gala')!;
  expect((await pageHostsOf(app, gala)).hosts).toMatchObject([{ name: 'Ann Lee', title: 'Founder' }]);
  // The lead of somebody who has become a contact may be tidied away.
  await store.remove('lead', 'l');
  await expect.poll(async () => (await pageHostsOf(app, gala)).hosts).toMatchObject([{ name: 'Ann Lee' }]);
  expect(await _evPartnersFor(app, 'gala')).toMatchObject([
    { name: 'Oak', url: 'https://oak.example', logo: expect.stringContaining('domain=oak.example') as string },
  ]);
  // The page has room for six: who is added last takes nobody's place, however long they have been in the book.
  const added = ['p6', 'p5', 'p4', 'p3', 'p2', 'p1'];
  for (const id of added.toReversed()) await store.put(partner, { id, name: id });
  for (const id of added) await store.link(id, 'gala');
  const named = async (): Promise<string[]> => (await _evPartnersFor(app, 'gala')).map(({ name }) => name);
  await expect.poll(named).toEqual(['Oak', 'p6', 'p5', 'p4', 'p3', 'p2']);
  await store.unlink('gala', 'p6');
  await store.link('gala', 'p6');
  await expect.poll(async () => (await _evPartnersFor(app, 'gala', Infinity)).at(-1)?.name).toBe('p6');
  await app.close();
});
