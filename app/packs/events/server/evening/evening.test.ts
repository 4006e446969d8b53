import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import {
  addCost,
  checkinInvite,
  eventRecap,
  hostBrief,
  logRecap,
  sendRecap,
  sendSummaryNow,
  setTeamRole,
  shareFeedback,
} from '../../shared/evening/routes.ts';
import { inject } from '../../shared/evening/feedback.ts';
import { headline } from '../../shared/evening/recap-look.ts';
import { applyCredit } from '../../shared/evening/link-credit.ts';
import { _evAttendanceStats, _evHostsFromRoster, _evRollupRating } from '../../shared/evening/ratings.ts';
import { summaryTo } from '../../shared/new-event.ts';
import type { EventRecord } from '../../shared/event.ts';
import { ensureSequences, eventCosts, eventOfPerson, markAttendance, publishEvent, pullRegistrations } from '../../shared/routes.ts';
import { askEvents } from '../service.ts';
import { heldSeats } from '../registration.ts';
import { applyCheckins, summaryKey } from './checkin.ts';
import { _evFeedbackFor, _evFeedbackLive, _evFeedbackStore } from './feedback.ts';

const events = tableName('marketing_event');

test.each([
  [['hot', 'ice'], 'split'],
  [['warm'], 'warm'],
  [['hot', 'warm'], 'hot'],
  [['Ice', 'noclue'], 'ice'],
  [['noclue'], ''],
])('the hosts’ ratings %j read %j', (ratings, word) => expect(_evRollupRating(ratings.map((rating) => ({ rating })))).toBe(word));

test('an evening is counted from its leads, whoever marked them', () => {
  const came = Array.from({ length: 8 }, (_, at) => ({ id: `l${at}`, attended: true }));
  const list = JSON.stringify([{ rating: 'hot', by: 'Ann' }]);
  const leads = [...came, { id: 'a', noShow: true }, { id: 'b', status: 'cancelled' }, { id: 'w', status: 'Waitlist' }];
  expect(_evAttendanceStats(leads)).toMatchObject({ registered: 10, attended: 8, noShow: 1, neverMarked: 1, score: 80, quality: null });
  expect(_evAttendanceStats([{ id: 'x', attended: true, eventRatingList: list }, { id: 'y' }])).toMatchObject({ score: 73, grade: 'B' });
  expect(_evAttendanceStats([])).toMatchObject({ turnoutPct: 0, score: null, grade: '' });
  const roster = [
    { id: 'v', attendanceMarkedBy: 'Ann' },
    { id: 'x', eventRatingList: [{ rating: 'hot', by: 'Ann', email: 'ANN@q.example' }], attendanceMarkedBy: 'ann' },
  ];
  expect(_evHostsFromRoster({ userName: 'Ann', userEmail: 'ann@q.example' }, roster).hosts).toEqual([
    { name: 'Ann', email: 'ann@q.example', role: 'organizer' },
  ]);
});

test('visits without a personal link move to one row, and none is lost', () => {
  const drove = [
    { pid: 'a', name: 'Ann', v: 3, n: 1 },
    { pid: 'b', name: '', v: 1, n: 0 },
  ];
  const { note, ...folded } = applyCredit({ drove, dV: 1, dN: 2, pid: 'b' });
  expect(folded).toMatchObject({ dV: 0, dN: 0, drove: [{ pid: 'b', v: 2, n: 2, credited: true }, { pid: 'a' }] });
  expect(note).toBe('includes 1 view and 2 registrations from invites sent before links were personal — they sent those invites.');
  expect(applyCredit({ drove, dV: 1, dN: 0, pid: 'gone' })).toMatchObject({ dV: 1, pid: '', note: '' });
});

test('more guests may have answered than were marked', () => {
  const stats = { ..._evAttendanceStats([{ id: 'a' }]), ratings: { hot: 0 } };
  const feedback = { avg: 4, count: 1, attended: 0 };
  expect(headline({ stats, feedback })).toContain('Guests rated it 4 of 5 (1 answered).');
});

const foot = '<div style="border-top:1px solid #e3e8f2;margin-top:22px">foot</div></div>';
const block = '<b data-zv-feedback></b>';
test.each([
  ['<div>Hi<div class="s"> {{Signature}}</div></div>', '', '<div>Hi|<div class="s"> {{Signature}}</div></div>'],
  [
    `<div>Hi<div style="margin-top:16px"><div>Ann</div><img></div>\n${foot}`,
    '',
    `<div>Hi|<div style="margin-top:16px"><div>Ann</div><img></div>\n${foot}`,
  ],
  [
    `<div>Hi<p style="margin-top:16px">${'x'.repeat(200)}</p>${foot}`,
    '',
    `<div>Hi<p style="margin-top:16px">${'x'.repeat(200)}</p>|${foot}`,
  ],
  ['<div>Hi<div>Ann Fir<br>Quill</div></div>', '<b>Ann Fir</b>', '<div>Hi|<div>Ann Fir<br>Quill</div></div>'],
  ['<div>Hi</div>', '', '<div>Hi|</div>'],
  ['<div>İyi akşamlar</div>', '', '<div>İyi akşamlar|</div>'],
  [`<div>${block}</div>`, '', `<div>${block}</div>`],
])('the question about the event stands above the signature: %s', (html, signature, wanted) =>
  expect(inject(html, block, signature)).toBe(wanted.replace('|', block)),
);

test('who walks in is the person on file with that address, and holds a seat though they had cancelled on the page', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ eventRooms: [{ id: 'room', eventId: 'dinner', token: 'tok' }] });
  await app.store.put(events, { id: 'dinner', name: 'Dinner', date: '2030-03-12' });
  await app.store.put('contact', { id: 'ed', firstName: 'Ed', email: 'ed@ash.example', companyId: 'ash' });
  await app.store.put('lead', { id: 'di', email: 'di@elm.example', eventId: 'dinner', eventRegId: 'tok:1', status: 'unregistered' });
  const came = { company: '', walkIn: true, attended: true, markedBy: 'Bo', ratings: [] };
  const said = { by: 'bo', byEmail: '', byName: 'Bo', text: 'Wants a quote' };
  await applyCheckins(app, { type: events, rec: app.store.get(events, 'dinner') as EventRecord }, 'tok', [
    { ...came, id: 'walk-1', name: 'Ed Ash', email: 'ed@ash.example', notes: [said] },
    { ...came, id: 'walk-2', name: 'Di Elm', email: 'di@elm.example', notes: [] },
  ]);
  expect(await app.store.find('lead', { contactId: 'ed' })).toMatchObject([{ companyId: 'ash', walkIn: true, attended: true }]);
  expect(await app.store.find('note', { entityId: 'ed', kind: 'event_checkin' })).toMatchObject([{ text: 'Wants a quote — Bo' }]);
  expect(await app.api(eventOfPerson, { id: 'ed' })).toMatchObject({ event: { id: 'dinner', state: 'registered' } });
  expect(await heldSeats(app, 'dinner')).toBe(2);
  await app.close();
});

test('what a guest says is noted on their own contact, though two share an address', async () => {
  const app = await startTestApp(features);
  await app.store.put(events, { id: 'dinner', name: 'Dinner', eventToken: 'tok' } as object as EventRecord);
  const email = 'lund@home.example';
  for (const firstName of ['Bo', 'Ada']) await app.store.put('contact', { id: firstName, firstName, lastName: 'Lund', email });
  expect(await _evFeedbackStore(app, [{ token: 'tok', rid: 'reg-1', name: 'Ada Lund', email, rating: 4, at: 1 }])).toBe(1);
  expect(await app.store.find('note', { kind: 'event_feedback' })).toMatchObject([{ entityId: 'Ada' }]);
  await app.close();
});

test('what two hosts mark at the door and what a guest says comes into the book, and a tone set by hand stays', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [app, stranger] = world.installs;
  // The page itself is built with the app.
  world.cloud.page = (name) => readFileSync(new URL(`../../page/evening/${name}.html`, import.meta.url), 'utf8');
  const place = { location: 'Pier 3', locationUrl: 'maps.example/pier-3' };
  const dinner = {
    id: 'dinner',
    name: 'Dinner',
    date: '2030-03-12',
    time: '5:00 PM ET',
    description: 'With **wine**',
    capacity: 1,
    ...place,
  };
  await app.store.put(events, dinner);
  await app.store.put('contact', { id: 'cy', firstName: 'Cy', email: 'cy@fir.example' });
  const made = await app.api(ensureSequences, { type: 'marketing_event', id: 'dinner' });
  const published = await app.api(publishEvent, { recordId: 'dinner' });
  if (!published.ok || !made.ok) throw new Error('not published');
  const eventToken = published.room.token ?? '';
  const ask = (operation: string, sent: object) => world.post<{ ok: boolean; people: { id: string }[] }>(`/events/${operation}`, sent);
  await ask('register', { eventToken, name: 'Cy Fir', email: 'cy@fir.example', company: 'Fir', answers: {}, ref: '' });
  await app.api(pullRegistrations, {});

  const hosts = ['Ann', 'Bo'].map((name) => ({ id: name, name, email: `${name}@quill.example` }));
  expect(await askEvents(stranger, 'hostLinks', { eventToken, hosts, guests: [] })).toMatchObject({ ok: false });
  const given = await askEvents(app, 'hostLinks', { eventToken, hosts, guests: [] });
  const [ann, bo] = given.ok ? hosts.map(({ id }) => ({ eventToken, key: given.links[id]!.split('key=')[1] })) : [];
  expect(await ask('checkinGet', { eventToken, key: 'Ann' })).toMatchObject({ ok: false });
  const { people } = await ask('checkinGet', ann!);
  const { id } = people[0]!;
  await ask('checkinSave', { ...ann, id, attended: true, rating: 'hot', note: 'Wants a visit' });
  await ask('checkinSave', { ...bo, id, rating: 'ice' });
  // She waited for a seat, and came all the same.
  await ask('register', { eventToken, name: 'Di Elm', email: 'di@elm.example', company: '', answers: {}, ref: '' });
  await app.api(pullRegistrations, {});
  expect(await app.store.find('lead', { name: 'Di Elm' })).toMatchObject([{ status: 'waitlist' }]);
  expect(await ask('checkinWalkIn', { ...bo, name: 'Di Elm', email: 'di@elm', company: '' })).toEqual({
    ok: false,
    error: 'Enter a valid email address.',
  });
  await ask('checkinWalkIn', { ...bo, name: 'Di Elm', email: 'di@elm.example', company: '', rating: 'warm', note: 'Asked for a sample' });
  // She is met again; the second of these forms is sent twice.
  for (const entry of ['again', 'again'])
    await ask('checkinWalkIn', { ...bo, entry, name: 'Di Elm', email: 'di@elm.example', company: '', note: 'Wants two' });
  // A form whose answer was lost comes again; the list is sent only where it has changed.
  for (const name of ['Gil', 'Gil Oak']) await ask('checkinWalkIn', { ...bo, entry: 'one-form', name, email: '', company: '' });
  const list = (await ask('checkinGet', bo!)) as { people: object[]; version?: string };
  expect(list.people).toMatchObject([{ name: 'Cy Fir' }, { name: 'Di Elm' }, { name: 'Gil Oak' }]);
  expect(await ask('checkinGet', { ...bo, known: list.version })).not.toHaveProperty('people');
  world.cloud.db.prepare("DELETE FROM event_checkins WHERE id = 'walk-one-form'").run();
  await app.api(pullRegistrations, {});

  const [lead] = await app.store.find('lead', { email: 'cy@fir.example' });
  expect(lead).toMatchObject({ attended: true, attendanceMarkedBy: 'Ann', eventRatingList: [{ rating: 'hot' }, { rating: 'ice' }] });
  expect(await app.store.find('lead', { email: 'di@elm.example' })).toMatchObject([
    {
      status: 'registered',
      walkIn: true,
      attended: true,
      eventId: 'dinner',
      eventRatingList: [{ rating: 'warm' }],
      eventNoteList: [{ text: 'Asked for a sample\nWants two' }],
    },
  ]);
  const summary = (): string => app.store.get('note', summaryKey('dinner'))?.text ?? '';
  expect(summary()).toContain('2 of 2 registered guests came');
  // Her husband has no address of his own.
  await ask('checkinWalkIn', { ...bo, name: 'Al Elm', email: 'di@elm.example', company: '' });
  await app.api(pullRegistrations, {});
  expect((await app.store.find('lead', { email: 'di@elm.example' })).map(({ name }) => name)).toEqual(['Di Elm', 'Al Elm']);
  await app.store.remove('lead', (await app.store.find('lead', { name: 'Al Elm' }))[0]!.id);
  const [note] = await app.store.find('note', { entityId: 'cy', kind: 'event_checkin' });
  expect(note).toMatchObject({ text: 'Wants a visit — Ann', toneOverride: 'positive' });

  await app.store.patch('note', note!.id, { toneOverride: 'negative' });
  await ask('checkinSave', { ...ann, id, note: 'Wants a call' });
  await app.api(markAttendance, { recordId: 'dinner', leadIds: [lead!.id], mode: 'noshow' });
  expect(summary()).toContain('1 of 2 registered guests came');
  await app.api(pullRegistrations, {});
  expect(app.store.get('note', note!.id)).toMatchObject({ text: 'Wants a call — Ann', toneOverride: 'negative' });
  expect(app.store.get('lead', lead!.id)).toMatchObject({ noShow: true });

  const row = { id: 's', sequenceId: made.followupSeqId, anchor: 'event_day_after' };
  const cy = app.store.get('contact', 'cy')!;
  expect(await _evFeedbackLive(app, true)).toBe(true);
  expect(await _evFeedbackFor(app, row, cy)).toContain(`r=${id}`);
  expect(await _evFeedbackFor(app, { ...row, sequenceId: made.noShowSeqId }, cy)).toBeNull();
  expect(await ask('feedbackSubmit', { e: eventToken, r: id, rating: 9 })).toMatchObject({ ok: false });
  // Who stands on the page as waiting may have come all the same.
  world.cloud.db.prepare("UPDATE event_registrations SET status = 'waitlist' WHERE id = ?").run(id);
  expect(await ask('feedbackSubmit', { e: eventToken, r: id, rating: 5, again: 'yes' })).toEqual({ ok: true });
  await app.api(pullRegistrations, {});
  expect(await app.store.find('event_feedback')).toMatchObject([{ rating: 5, contactId: 'cy', eventId: 'dinner' }]);
  expect(app.store.get('note', `Note-evfb-${id}`)).toMatchObject({
    text: 'Feedback after Dinner: rated it 5 of 5 · would come again: yes.',
    sentBy: expect.stringMatching(/^cy/i),
  });
  expect(await _evFeedbackFor(app, { ...row, anchor: 'event_three_days_after' }, cy)).toBeNull();
  expect(await _evFeedbackFor(app, row, cy)).toContain('data-zv-feedback');

  // The hosts' mails, the recap and the summary tell of the same evening.
  const recordId = 'dinner';
  for (const [person, role] of [
    ['bo', 'host'],
    ['el', 'support'],
  ] as const) {
    await app.store.put('contact', { id: person, firstName: person, email: `${person}@elm.example` });
    await app.store.link('dinner', person);
    await app.api(setTeamRole, { recordId, personId: person, role });
    await app.api(summaryTo, { recordId, personId: person, on: true });
  }
  const mailTo = (address: string): string =>
    String(world.smtp.deliveries.findLast(({ to }) => to.includes(address))?.source)
      .replaceAll('=\r\n', '')
      .replaceAll('=3D', '=');
  expect(await app.api(checkinInvite, { recordId })).toMatchObject({ ok: true, sent: 2, hosts: 2, failed: 0 });
  await app.store.put('contact', { id: 'flo', firstName: 'Flo' });
  await app.store.link('dinner', 'flo');
  await app.api(setTeamRole, { recordId, personId: 'flo', role: 'host' });
  expect(await app.api(hostBrief, { recordId })).toMatchObject({ hosts: ['bo'], failed: ['Flo has no email address'] });
  await app.store.unlink('dinner', 'flo');
  const [, key = ''] = /checkin\/\w+\?key=(\w+)/.exec(mailTo('bo@elm.example')) ?? [];
  expect(await ask('checkinGet', { eventToken, key })).toMatchObject({ ok: true, host: { id: 'bo' } });
  expect(await ask('checkinGet', bo!)).toMatchObject({ ok: false });
  expect(await app.api(hostBrief, { recordId })).toMatchObject({ ok: true, hosts: ['bo'] });
  expect(mailTo('bo@elm.example')).toContain('With <strong>wine</strong>');
  expect(mailTo('bo@elm.example')).toContain('<a href="https://maps.example/pier-3">Pier 3</a>');
  expect(await app.api(shareFeedback, { recordId })).toMatchObject({ ok: true, to: ['bo@elm.example'] });
  expect(await app.api(addCost, { recordId, what: 'Venue', amount: '1.250' })).toMatchObject({
    error: expect.stringContaining('Write it like'),
  });
  expect(await app.api(addCost, { recordId, what: 'Venue', amount: '$1,200.50' })).toMatchObject({ amount: 1200.5, total: 1200.5 });
  expect(await app.api(addCost, { recordId, what: 'Wine', amount: '€64.50' })).toMatchObject({ amount: 64.5, currency: 'EUR' });
  expect(await app.api(eventCosts, { recordId })).toMatchObject({ sums: { USD: 1200.5, EUR: 64.5 } });
  const recap = await app.api(eventRecap, { recordId, includeCosts: '1' });
  expect(recap).toMatchObject({ stats: { attended: 1, noShow: 1 } });
  expect(recap.ok && recap.html).toContain('1 of 2 registered guests came (50% turnout), 1 walk-in among them. Guests rated it 5 of 5');
  expect(recap.ok && recap.html).toContain('It cost $1,200.50 + €64.50.');
  expect(await app.api(logRecap, { recordId, includeCosts: false })).toMatchObject({ result: 'created' });
  expect(await app.api(logRecap, { recordId, includeCosts: false })).toMatchObject({ result: 'same' });
  const to = 'bo@elm, "Fir, Cy" <cy@fir.example>';
  expect(await app.api(sendRecap, { recordId, to, message: 'Hi', includeCosts: false })).toMatchObject({
    sent: 1,
    failed: ['bo@elm: not an email address'],
  });
  expect(await app.api(sendSummaryNow, { recordId })).toMatchObject({ sent: 2, failed: [] });

  // The page still has her on its waiting list once a guest who gave up a seat later is known there: she is at the door once.
  await app.store.patch('lead', lead!.id, { status: 'unregistered' });
  const onPage = world.cloud.db.prepare('SELECT status FROM event_registrations WHERE name = ?').pluck();
  await expect.poll(() => onPage.get('Cy Fir')).toBe('unregistered');
  expect(onPage.get('Di Elm')).toBe('waitlist');
  expect(mailTo('el@elm.example')).toContain('?ref=el');
  expect(mailTo('el@elm.example')).not.toContain('?ref=bo');
  // Who wants no mail any more gets none of these that come each morning either.
  await app.store.patch('contact', 'el', { status: 'opt-out' });
  expect(await app.api(sendSummaryNow, { recordId })).toMatchObject({ sent: 1, failed: [], held: ['el@elm.example: opted out of email'] });
  await app.store.unlink('dinner', 'bo');
  await expect.poll(() => app.store.get(events, 'dinner')).toMatchObject({ teamRoles: { el: 'support' }, summaryTo: ['el'] });
});
