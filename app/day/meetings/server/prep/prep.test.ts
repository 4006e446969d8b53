import { existsSync, readFileSync, rmSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { systemPrograms, systemProgramsOver, type Ran } from '#core/server/platform/system-programs.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { ai, assistant, type Ai, type Asked, type Said } from '#ai/models/server/door.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { needsOf } from '#book/record-page/shared/needs.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { startAgentApp } from '../../../../../tests/kit/agents.ts';
import { sweepMeetings } from '../../shared/log.ts';
import { buildPrepDoc, prepCandidates, readPrep, readPrepDoc, syncCalendar, writePrep } from '../../shared/prep.ts';
import { comingMeetings } from '../door.ts';
import { readCalendar, readCalendarAll } from './read-calendars.ts';
import { _meetingPrep } from './prep.ts';

const hour = 3_600_000;
const event = (lines: string[]): string => ['BEGIN:VEVENT', ...lines, 'END:VEVENT'].join('\r\n');
const zone = `BEGIN:VTIMEZONE\r
TZID:W. Europe Standard Time\r
BEGIN:STANDARD\r
DTSTART:16010101T030000\r
TZOFFSETFROM:+0200\r
TZOFFSETTO:+0100\r
RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=10\r
END:STANDARD\r
BEGIN:DAYLIGHT\r
DTSTART:16010101T020000\r
TZOFFSETFROM:+0100\r
TZOFFSETTO:+0200\r
RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=3\r
END:DAYLIGHT\r
END:VTIMEZONE`;
const at = (name: string, time: string): string => `${name};TZID=W. Europe Standard Time:${time}`;
const dana = 'ATTENDEE;CN=Dana Lee:mailto:dana@harlow.example';
const series = [
  event([
    'UID:series',
    'SUMMARY:Second hall',
    at('DTSTART', '20260302T100000'),
    at('DTEND', '20260302T103000'),
    'RRULE:FREQ=WEEKLY;BYDAY=MO,TH',
    at('EXDATE', '20260402T100000'),
    dana,
  ]),
  event([
    'UID:series',
    'SUMMARY:Second hall',
    at('RECURRENCE-ID', '20260326T100000'),
    at('DTSTART', '20260327T150000'),
    at('DTEND', '20260327T153000'),
    dana,
  ]),
  // So Outlook keeps what its organizer called off.
  event(['UID:off', 'SUMMARY:Abgesagt: Prices', at('DTSTART', '20260325T100000'), at('DTEND', '20260325T103000'), dana]),
];
const calendarOf = (events: string[]): string => ['BEGIN:VCALENDAR', zone, ...events, 'END:VCALENDAR'].join('\r\n');

interface Started {
  app: TestApp;
  asked: Asked[];
  answer: { said: Said; calendar: string | Buffer<ArrayBuffer>; now: number };
}
async function start(): Promise<Started> {
  const asked: Asked[] = [];
  const answer: Started['answer'] = {
    said: { ok: true, text: '**Goal:** Agree on the pilot.\n\nQuestions:\n- Who signs?' },
    calendar: calendarOf(series),
    // The same day from Los Angeles to Auckland.
    now: Date.parse('2026-03-20T10:00:00Z'),
  };
  const fake = {
    services: [
      provide(assistant, () => ({ answer: (question: Asked) => (asked.push(question), answer.said) }) as never),
      provide(ai, () => ({ _aiReady: () => true, _aiGen: async () => ({ ok: false, error: 'no json today' }) }) as unknown as Ai),
      provide(systemPrograms, () => systemProgramsOver(async () => ({ ok: false, why: 'missing', error: '' }), 'linux')),
    ],
  };
  const app = await startTestApp([...features, fake]);
  onTestFinished(() => app.close());
  app.now = () => answer.now;
  app.fetch = (async () => new Response(answer.calendar)) as unknown as typeof app.fetch;
  await app.saveConfig({ userEmail: 'me@quill.example', calIcsOutlook: 'https://calendar.example/me.ics' });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow / Foods', companyUrl: 'harlow.example' });
  await app.store.put('contact', {
    id: 'dana',
    firstName: 'Dana',
    lastName: 'Lee',
    email: 'dana@harlow.example',
    companyId: 'harlow',
    jobTitle: 'Buyer',
  });
  return { app, asked, answer };
}

test('a series with a moved and a cancelled date gives the right meetings on both sides of the clock change', async () => {
  const { app, answer } = await start();
  const settings = app.config.version();
  expect(await app.api(syncCalendar, {})).toMatchObject({ calendar: { ok: true, errors: [], unsupported: true } });
  expect(await app.api(prepCandidates, {})).toMatchObject({ calendarSyncedAt: new Date(app.now()).toISOString() });
  // Every window would read all settings anew, every quarter of an hour.
  expect(app.config.version()).toBe(settings);
  const listed = async (): Promise<unknown> => {
    const found = await app.api(prepCandidates, {});
    return found.ok && found.meetings.map(({ startsAt, rec }) => [startsAt, rec?.id]);
  };
  expect(await listed()).toEqual([
    ['2026-03-23T09:00:00.000Z', 'harlow'],
    ['2026-03-27T14:00:00.000Z', 'harlow'],
    ['2026-03-30T08:00:00.000Z', 'harlow'],
  ]);
  answer.calendar = calendarOf(series.slice(0, 0));
  await app.api(syncCalendar, {});
  expect(await listed()).toEqual([]);
});

test('a calendar that is gone keeps its own meetings, and none that were moved in another', async () => {
  const { app } = await start();
  const meeting = (uid: string, time: string): string =>
    calendarOf([event([`UID:${uid}`, `SUMMARY:${uid}`, at('DTSTART', time), at('DTEND', '20260323T180000'), dana])]);
  const held = new Map([
    ['me', meeting('Prices', '20260323T100000')],
    ['fair', meeting('Stand', '20260323T120000')],
  ]);
  app.fetch = (async (_why: string, url: URL | string) => {
    const text = held.get(/(\w+)\.ics$/.exec(String(url))?.[1] ?? '');
    return new Response(text ?? '', { status: text ? 200 : 404 });
  }) as unknown as typeof app.fetch;
  const calendarFeeds = [{ id: 'fair', name: 'Fairs', url: 'https://calendar.example/fair.ics' }];
  await app.saveConfig({ calendarFeeds });
  await app.api(syncCalendar, {});
  held.delete('fair');
  held.set('me', meeting('Prices', '20260323T150000'));
  expect(await app.api(syncCalendar, {})).toMatchObject({ calendar: { ok: true, errors: ['feed answered 404'] } });
  const kept = app.store.getAll('meeting').map(({ subject, startsAt }) => `${subject} ${startsAt?.slice(11, 16)}`);
  expect(kept.toSorted()).toEqual(['Prices 14:00', 'Stand 11:00']);
});

test('the sweep prepares what is near, the page is filed on the account, and a failed run keeps what there is', async () => {
  const { app, asked, answer } = await start();
  answer.now = Date.parse('2026-03-22T12:00:00Z');
  expect(await app.use(_meetingPrep).sweep()).toMatchObject({ ok: true, prepped: 1, waiting: 0 });
  expect(asked).toHaveLength(1);
  expect(asked[0]?.text).toContain('Attending from their side: Dana Lee (Buyer)');
  const next = await app.use(comingMeetings).nextFor('company', 'harlow');
  expect(next).toMatchObject({ meeting: { subject: 'Second hall', name: 'Harlow / Foods' }, prep: { ready: true } });
  const meetingId = next.meeting?.id ?? '';
  expect(await app.api(needsOf, { type: 'company', id: 'harlow' })).toMatchObject({ items: [{ key: `meeting|${meetingId}` }] });
  expect(app.store.get('meeting', meetingId)).toMatchObject({ rec: { id: 'harlow' }, prepAt: expect.any(String) });

  const read = await app.api(readPrepDoc, { meetingId });
  expect(read).toMatchObject({ doc: { via: 'sections', aiError: 'no json today', companyId: 'harlow' } });
  const { docId = '', text = '' } = (read.ok && read.doc) || {};
  expect(text).toContain('Goal: Agree on the pilot.');
  expect(text).toContain('1. Who signs?');
  const path = (await app.use(documentFiling).pathOf(docId)) ?? '';
  expect(path).toMatch(/Meeting prep - Harlow Foods - 2026-03-23\.html$/);
  expect(readFileSync(path, 'utf8')).toContain('<b>Goal:</b> Agree on the pilot.');
  expect(app.store.get('document', docId)).toMatchObject({ entityId: 'harlow', docCategory: 'Meeting prep', prepMeetingId: meetingId });

  answer.said = { ok: false, error: 'No AI provider configured' };
  expect(await app.api(writePrep, { meetingId })).toMatchObject({
    prep: { error: 'No AI provider configured', sections: [{ text: expect.stringContaining('pilot') }] },
  });
  expect(await app.api(readPrep, { type: 'company', id: 'harlow' })).toMatchObject({ prep: { meetingId, error: '' } });
  expect(await app.api(buildPrepDoc, { meetingId })).toMatchObject({ doc: { docId } });
  expect(existsSync(path)).toBe(true);
  const page = await app.request(`/api/meetings/prep-doc?format=html&meetingId=${meetingId}`);
  expect([page.status, (await app.request('/api/meetings/prep-doc?format=html&meetingId=x')).status]).toEqual([200, 404]);

  // A meeting that is moved keeps what was prepared.
  answer.calendar = calendarOf([event(['UID:lone', 'SUMMARY:Prices', 'DTSTART:20260324T090000Z', 'DTEND:20260324T093000Z', dana])]);
  await app.api(syncCalendar, {});
  answer.said = { ok: true, text: 'Ready.' };
  const [before] = await app.store.find('meeting', { uid: 'lone' });
  await app.api(writePrep, { meetingId: before?.id ?? '' });
  answer.calendar = answer.calendar.replaceAll('20260324', '20260325');
  await app.api(syncCalendar, {});
  const after = await app.store.find('meeting', { uid: 'lone' });
  expect(after).toMatchObject([{ startsAt: '2026-03-25T09:00:00.000Z', prepAt: expect.any(String) }]);
  expect(await app.api(readPrep, { meetingId: after[0]?.id ?? '' })).toMatchObject({ prep: { sections: [{ text: 'Ready.' }] } });
  const moved = await app.api(readPrepDoc, { meetingId: after[0]?.id ?? '' });
  expect(moved).toMatchObject({ doc: { title: expect.stringContaining('Wed, Mar 25') } });
  await app.use(_meetingPrep).sweep();
  const filed = await app.use(documentFiling).pathOf((moved.ok && moved.doc?.docId) || '');
  expect(readFileSync(filed ?? '', 'utf8')).toContain('Wed, Mar 25');
  const documents = app.store.count('document');
  rmSync(filed ?? '');
  answer.calendar = answer.calendar.replaceAll('20260325', '20260326');
  await app.use(_meetingPrep).sweep();
  expect(app.store.count('document')).toBe(documents);
});

test('an invitation that was put on the books is one meeting with its mail', async () => {
  const { app } = await start();
  const startsAt = '2026-03-21T14:00:00.000Z';
  const tour = { activityType: 'meeting', subject: 'Tour', companyId: 'harlow', meetingStart: startsAt };
  await app.store.put('activity', { id: 'Act-2', ...tour, icsUid: `ics:tour@harlow.example:${startsAt}` });
  await app.store.put('meeting', { id: 'meet_1', emailId: 'm1', subject: 'Invitation: Tour', startsAt, uid: 'tour@harlow.example' });
  const listed = await app.api(prepCandidates, {});
  expect(listed.ok && listed.meetings.map(({ id }) => id).filter((id) => !id.startsWith('cal_'))).toEqual(['act:Act-2']);
});

test('a meeting on the books, or none at all, is prepared for the record that is named', async () => {
  const { app, asked, answer } = await start();
  answer.now = new Date(2026, 2, 20, 10).getTime();
  expect(await app.api(writePrep, { title: 'Somebody' })).toEqual({ ok: false, error: 'Pick who the meeting is with first.' });
  await app.store.put('activity', {
    id: 'Act-1',
    activityType: 'meeting',
    subject: 'Site visit',
    companyId: 'harlow',
    contactIds: ['dana'],
    meetingStart: '2026-03-21T09:00:00Z',
  });
  expect(await app.api(writePrep, { meetingId: 'Act-1' })).toMatchObject({ prep: { id: 'act:Act-1', rec: { id: 'harlow' } } });
  expect(asked.at(-1)?.text).toContain('Attending from their side: Dana Lee (Buyer)');
  expect(app.store.get('activity', 'Act-1')?.prepAt).toBeTruthy();
  await app.store.patch('activity', 'Act-1', { meetingStart: '2026-03-24T09:00:00Z' });
  for (const document of [readPrepDoc, buildPrepDoc])
    expect(await app.api(document, { meetingId: 'Act-1' })).toMatchObject({ doc: { text: expect.stringMatching(/When: Tue, Mar 24/) } });
  await app.store.patch('activity', 'Act-1', { meetingStart: '2026-03-21T09:00:00Z' });
  const alone = await app.api(writePrep, { type: 'contact', id: 'dana', name: 'Dana Lee', title: 'Lunch', when: '2026-03-21T12:00:00Z' });
  expect(alone).toMatchObject({ prep: { rec: { type: 'contact', id: 'dana', companyId: 'harlow' }, doc: { via: 'sections' } } });
  expect(asked.at(-1)?.text).toContain('Title: Lunch');
  const saved = { name: 'Meeting prep', prompt: 'What to ask {{contact}} at {{company}}.' };
  await app.saveConfig({ aiPersona: { promptLibrary: [saved] } });
  await app.api(writePrep, { meetingId: 'Act-1' });
  expect(asked.at(-1)?.text).toContain('What to ask Dana Lee at Harlow');
  await app.store.patch('activity', 'Act-1', { allDay: true, dueDate: '2026-03-21', meetingStart: '2026-03-20T11:00:00Z' });
  expect(await app.api(prepCandidates, {})).toMatchObject({
    meetings: expect.arrayContaining([expect.objectContaining({ id: 'act:Act-1', dateOnly: true, startsAt: '2026-03-21' })]),
  });
  expect(await app.api(readPrepDoc, { meetingId: 'Act-1' })).toMatchObject({ doc: { text: expect.stringMatching(/When: Sat, Mar 21$/m) } });
  await app.api(writePrep, { meetingId: 'Act-1' });
  expect(asked.at(-1)?.text).toMatch(/When: tomorrow$/m);
});

test('whom the user said a meeting on the books is with is known from then on', async () => {
  const { app } = await start();
  const attendees = [{ name: 'Jörg Größe', email: 'joerg@gmail.com' }];
  const meeting = { activityType: 'meeting', subject: 'Kennenlernen', attendees, meetingStart: '2026-03-21T09:00:00Z' };
  await app.store.put('activity', { id: 'Act-1', ...meeting });
  const isWith = async (): Promise<unknown> => {
    const listed = await app.api(prepCandidates, {});
    return listed.ok && listed.meetings.find(({ id }) => id === 'act:Act-1')?.rec?.id;
  };
  expect(await isWith()).toBeUndefined();
  await app.api(writePrep, { meetingId: 'act:Act-1', type: 'company', id: 'harlow', name: 'Harlow' });
  expect(await isWith()).toBe('harlow');
});

test('what was prepared on the books is there when the calendar tells of the meeting, by whichever name it is asked for', async () => {
  const { app, answer } = await start();
  const meetingStart = '2026-03-21T09:00:00.000Z';
  await app.store.put('activity', { id: 'Act-3', activityType: 'meeting', subject: 'Site visit', companyId: 'harlow', meetingStart });
  await app.api(writePrep, { meetingId: 'Act-3' });
  answer.calendar = calendarOf([event(['UID:visit', 'SUMMARY:Site visit', 'DTSTART:20260321T090000Z', dana])]);
  await app.api(syncCalendar, {});
  const [row] = await app.store.find('meeting', { uid: 'visit' });
  const listed = await app.api(prepCandidates, {});
  expect(listed.ok && listed.meetings.map(({ id, prep }) => [id, prep?.ok])).toEqual([[row?.id, true]]);
  for (const meetingId of ['Act-3', row?.id ?? ''])
    expect(await app.api(readPrep, { meetingId })).toMatchObject({ prep: { id: row?.id, sections: [{ name: 'Meeting prep' }] } });
});

test('a meeting that a customer called, on the calendar alone, ends in a recap to them', async () => {
  const app = await startAgentApp();
  await scriptAi(app, 'Subject: Hello\n\nWords.');
  const begins = Date.now() + 5 * hour;
  const stamp = (time: number): string => new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');
  const calendar = `BEGIN:VCALENDAR
BEGIN:VEVENT
UID:m1
SUMMARY:Second hall
DTSTART:${stamp(begins)}
DTEND:${stamp(begins + hour)}
ORGANIZER;CN=Ann Lee:mailto:ann@harlow.example
ATTENDEE:mailto:elin@quill.example
END:VEVENT
END:VCALENDAR`;
  const fetch = app.fetch;
  app.fetch = async (why, url, options) => (String(url).includes('calendar.example') ? new Response(calendar) : fetch(why, url, options));
  await app.saveConfig({ calIcsOutlook: 'https://calendar.example/me.ics', meetingPrep: { auto: false } });
  await app.use(_meetingPrep).sweep();
  app.now = () => begins + 6 * hour;
  const recap = { entityId: 'harlow', preview: { to: 'ann@harlow.example', subject: 'Recap: Second hall' } };
  expect(await app.runFor('after_meeting')).toMatchObject([recap]);
  await app.api(sweepMeetings, {});
  expect(await app.store.find('activity')).toMatchObject([{ companyId: 'harlow', attendees: [{ email: 'ann@harlow.example' }, {}] }]);
});

test('a calendar whose lines are folded within a letter keeps its names, and time that is kept free is no meeting in any language', async () => {
  const { app, answer } = await start();
  const titles = ['Kühlhalle', 'Beschäftigt', 'Mittagspause', 'Occupé', 'Pause der Linie 4'];
  const text = calendarOf(titles.map((title, at) => event([`UID:${at}`, `SUMMARY:${title}`, `DTSTART:20260323T${10 + at}0000Z`])));
  const [before = '', after = ''] = Buffer.from(text)
    .toString('latin1')
    .split(/(?<=K\xC3)/);
  answer.calendar = Buffer.from(`${before}\r\n ${after}`, 'latin1');
  await app.saveConfig({ calendarFeeds: [{ id: 'f', name: 'Daniel', url: 'webcal://calendar.example/me.ics' }] });
  const read = await readCalendar(app, { now: answer.now });
  expect(read.rows.map(({ subject, calendar }) => `${calendar}: ${subject}`)).toEqual(['Daniel: Kühlhalle', 'Daniel: Pause der Linie 4']);
});

test('Outlook for Mac is asked only while it answers; a meeting that a feed has too comes once, one that was declined not at all', async () => {
  const { app } = await start();
  const printed = calendarOf([
    event(['UID:x', 'SUMMARY:Second hall', 'DTSTART:20260323T090000Z', dana]),
    event(['UID:y', 'SUMMARY:Lunch with Dana', 'DTSTART:20260323T110000Z', dana]),
    event(['UID:z', 'SUMMARY:Fair', 'DTSTART:20260323T140000Z', dana, 'ATTENDEE;PARTSTAT=DECLINED:mailto:Elin@quill.example']),
  ]);
  let ran: Ran = { ok: true, stdout: printed };
  const answers: { [program: string]: Ran } = {
    '/usr/bin/defaults': { ok: true, stdout: '0\n' },
    '/usr/bin/pgrep': { ok: true, stdout: '71\n' },
  };
  const programs = systemProgramsOver(async (program) => answers[program] ?? ran, 'darwin');
  const mac = { fetch: app.fetch, use: () => programs } as never;
  const now = Date.parse('2026-03-22T12:00:00Z');
  const feeds = ['https://calendar.example/me.ics', 'http://plain.example'];
  const read = await readCalendarAll(mac, { now, days: 2, feeds, own: ['elin@quill.example'] });
  expect(read).toMatchObject({
    ok: true,
    feeds: 1,
    newOutlook: false,
    rows: [{ via: 'feed' }, { via: 'outlook', subject: 'Lunch with Dana' }],
  });
  ran = { ok: true, stdout: 'OUTLOOK NOT RUNNING\n' };
  expect(await readCalendarAll(mac, { now })).toMatchObject({ ok: false, notRunning: true, noFeed: true, errors: [] });
  ran = { ok: false, why: 'timeout', error: '' };
  expect(await readCalendarAll(mac, { now })).toMatchObject({ errors: ['Outlook calendar read timed out'] });
  answers['/usr/bin/pgrep'] = { ok: false, why: 'failed', error: '' };
  expect(await readCalendarAll(mac, { now })).toMatchObject({ ok: false, notRunning: true, errors: [] });
  expect(await readCalendarAll(mac, { now, newOutlook: true })).toMatchObject({ ok: false, newOutlook: true, noFeed: true, errors: [] });
});
