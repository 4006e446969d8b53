import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { activityList } from '#day/calendar/shared/activity-routes.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { fails, scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { afterMeeting, followUp, heldMeetings, readMeeting } from '../../shared/after.ts';
import { dueOf } from '../../shared/due-of.ts';
import { normalizePlan } from './plan.ts';
import { pricingLines } from './thanks.ts';

const hour = 3_600_000;
const ago = (hours: number): string => new Date(Date.now() - hours * hour).toISOString();
const dayIn = (days: number): string => localDay(new Date(inDays(days)));
const wednesday = new Date(2026, 2, 4, 15).getTime();

test.each([
  ['by Friday', '2026-03-06'],
  ['Wednesday', '2026-03-11'],
  ['Friday next week', '2026-03-13'],
  ['end of week', '2026-03-06'],
  ['3/1', '2027-03-01'],
  ['3/10', '2026-03-10'],
  ['12/31/25', '2025-12-31'],
  ['2/30', '2027-03-02'],
  ['end of the month', '2026-03-31'],
  ['next month', '2026-04-03'],
  ['in 3 days', '2026-03-07'],
  ['2026-05-01', '2026-05-01'],
  ['by Thursday, March 12', '2026-03-12'],
  ['the 2nd of March', '2027-03-02'],
  ['Send the recap of our January 5 demo by Friday', '2026-03-06'],
  ['before the March 12 demo', '2026-03-12'],
  ['two weeks from today', '2026-03-18'],
  ['the day after tomorrow', '2026-03-06'],
  ['end of day tomorrow', '2026-03-05'],
  ['this afternoon', '2026-03-04'],
  ['end of next month', '2026-04-30'],
  ['31/3/26', '2026-03-31'],
  ['agreed last Friday', ''],
  ['soon', ''],
  ['showed them the demo', ''],
  ['support 24/7', ''],
])('%s is due %s', (words, day) => {
  expect(dueOf(words, wednesday)).toBe(day);
});

test('on the first of March, a step for February 29 is due on a day that its year has', () => {
  expect(dueOf('Renew by February 29', new Date(2028, 2, 1, 9).getTime())).toBe('2029-03-01');
});

test('an AI’s plan is taken in whatever shape it came, and only what can be used', () => {
  const given = {
    ourSteps: [
      'Send the quote by Friday',
      { text: 'Call legal', owner: 'Ann', by: 'tomorrow' },
      { who: 'Ann' },
      { what: 'Angebot senden', when: 'bis Freitag', due: '2026-03-06' },
    ],
    opp: { stage: { to: 'negotiation', why: 'They agreed' }, amount: '50.000 €', closeDate: 'soon', nextStep: '' },
    pricing: { mentioned: true, what: '<b>per seat</b>', send: false },
    suggestions: ['Ask for a reference', { why: 'none' }],
  };
  expect(normalizePlan(given, wednesday)).toMatchObject({
    ourSteps: [
      { what: 'Send the quote by Friday', due: '2026-03-06' },
      { what: 'Call legal', who: 'Ann', when: 'tomorrow', due: '2026-03-05' },
      { what: 'Angebot senden', when: 'bis Freitag', due: '2026-03-06' },
    ],
    opp: { stage: { to: 'Negotiation', why: 'They agreed' }, amount: { to: 50_000, why: '' } },
    pricing: { mentioned: true, what: 'per seat', send: false },
    suggestions: [{ title: 'Ask for a reference' }],
  });
  expect(Object.keys(normalizePlan({ opp: { amount: 0, stage: 'Sold' } }, wednesday).opp)).toEqual([]);
});

test('a deal’s price stands in one line', () => {
  const deal = { id: 'd', amount: '12,500.40', amountBasis: 'Annual', products: ['Sensors', 'Service'], termMonths: 24 };
  expect(pricingLines(deal)).toEqual(['Sensors, Service: $12,500 per year, 24-month term']);
  expect(pricingLines({ id: 'd', amount: 'open' })).toEqual([]);
  expect(pricingLines({ id: 'd', pricingValues: { Rooms: '12', Trucks: '4' } })).toEqual(['Rooms: 12 · Trucks: 4']);
});

async function startMeeting(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userEmail: 'me@seller.example' });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow & Co' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Lee', email: 'dana@harlow.example', companyId: 'harlow' });
  await app.store.put('contact', { id: 'bo', firstName: 'Bo', email: 'bo@harlow.example', companyId: 'harlow' });
  await app.store.put('opportunity', { id: 'deal', name: 'Sensors', amount: 9000, stage: 'Proposal', companyId: 'harlow' });
  await app.store.put('activity', {
    id: 'a',
    subject: 'Demo',
    status: 'done',
    outcome: 'held',
    activityType: 'demo',
    companyId: 'harlow',
    contactId: 'dana',
    transcriptId: 't1',
    meetingStart: ago(3),
    attendees: [{ email: 'me@seller.example' }, { email: 'dana@harlow.example' }],
  });
  const lists = { next_steps: ['Pricing: send the quote tomorrow'], commitments: ['• Book the site visit at 10:30'] };
  await app.store.put('transcript', { id: 't1', summary: 'They want it.', text: 'What does it cost?', ...lists });
  return app;
}

test('somebody who works nowhere has the deals of their own to price and to change, and no others', async () => {
  const app = await startMeeting();
  await app.store.put('contact', { id: 'ida', firstName: 'Ida', email: 'ida@home.example' });
  await app.store.put('opportunity', { id: 'home', name: 'Their home', amount: 5000, stage: 'Proposal', contactId: 'ida' });
  await app.store.put('activity', { id: 'b', status: 'done', activityType: 'meeting', contactId: 'ida', meetingStart: ago(2) });
  expect(await app.api(afterMeeting, { activityId: 'b' })).toMatchObject({ opps: [{ id: 'home' }], pricingLines: ['Their home: $5,000'] });
});

test('no price goes into the thank-you where the reading of the call says that none was talked about', async () => {
  const app = await startMeeting();
  const note = { id: 'call', isTranscript: true, body: 'We saved costs last year.' };
  const isPriced = async (aiOpenPricing: string): Promise<unknown> => {
    await app.store.put('note', { ...note, aiOpenPricing });
    await app.store.patch('activity', 'a', { transcriptId: 'call' });
    const read = await app.api(readMeeting, { activityId: 'a' });
    return read.ok && read.plan?.pricing.send;
  };
  expect([await isPriced('Pricing was not discussed.'), await isPriced('They expect a quote.')]).toEqual([false, true]);
});

test('after a meeting with several companies, the price of one goes to all only where the user says so', async () => {
  const app = await startMeeting();
  const send = async (): Promise<unknown> => {
    const read = await app.api(readMeeting, { activityId: 'a' });
    return read.ok && read.plan?.pricing;
  };
  expect(await send()).toMatchObject({ mentioned: true, send: true });
  await app.store.put('company', { id: 'quay', companyName: 'Quay' });
  await app.store.put('contact', { id: 'ben', firstName: 'Ben', email: 'ben@quay.example', companyId: 'quay' });
  await app.store.patch('activity', 'a', { contactIds: ['dana', 'ben'] });
  expect(await send()).toMatchObject({ mentioned: true, send: false });
});

test('a meeting with a partner tells of the partner’s own deals, and not of those that it sells to others', async () => {
  const app = await startMeeting();
  await app.store.put('partner', { id: 'alder', name: 'Alder' });
  await app.store.put('contact', { id: 'cy', firstName: 'Cy', email: 'cy@alder.example', partnerId: 'alder' });
  const deal = { stage: 'Proposal', partnerId: 'alder', partnerName: 'Alder' };
  await app.store.put('opportunity', { ...deal, id: 'resale', name: 'Resale', amount: 7000 });
  await app.store.put('opportunity', { ...deal, id: 'through', name: 'Probes', amount: 8000, companyId: 'harlow' });
  await app.store.put('activity', { id: 'c', status: 'done', activityType: 'meeting', contactId: 'cy', meetingStart: ago(2) });
  expect((await app.api(afterMeeting, { activityId: 'c' })) as object).toMatchObject({ opps: [{ id: 'resale' }] });
});

test('of an account’s open deals, the one comes first that those who came take part in', async () => {
  const app = await startMeeting();
  await app.store.patch('opportunity', 'deal', { contactId: 'dana' });
  await app.store.put('opportunity', {
    id: 'newer',
    name: 'Service',
    amount: 500,
    stage: 'Proposal',
    companyId: 'harlow',
    contactId: 'bo',
  });
  expect(await app.api(afterMeeting, { activityId: 'a' })).toMatchObject({
    opps: [{ id: 'deal' }, { id: 'newer' }],
    pricingLines: ['Sensors: $9,000'],
  });
});

test('without an AI the transcript gives the tasks with their days and the thank-you', async () => {
  const app = await startMeeting();
  expect(await app.api(afterMeeting, { activityId: 'a' })).toMatchObject({
    plan: null,
    email: null,
    to: [{ name: 'Dana Lee' }],
    others: [{ name: 'Bo' }],
  });
  const read = await app.api(readMeeting, { activityId: 'a' });
  if (!read.ok || !read.plan || !read.email) throw new Error('not read');
  expect(read).toMatchObject({ via: 'transcript', aiError: '', pricingLines: ['Sensors: $9,000'], plan: { recap: 'They want it.' } });
  expect(read.plan.ourSteps).toMatchObject([
    { what: 'send the quote tomorrow', due: dayIn(1) },
    { what: 'Book the site visit at 10:30', due: '' },
  ]);
  expect(read.email.subject).toBe('Thank you, and next steps — Harlow & Co');
  expect(read.email.html).toContain('where Harlow &amp; Co is headed');
  expect([read.email.html.includes('$9,000'), read.email.htmlPricing.includes('$9,000')]).toEqual([false, true]);
  expect(Object.values(read.email.priced)).toEqual([read.email.htmlPricing]);

  const tasks = [
    { subject: ' ' },
    ...Array.from({ length: 12 }, (_, at) => ({ subject: `Task ${at}`, due: at ? dayIn(5) : 'next Friday' })),
  ];
  const updates = { stage: 'negotiation', amount: '12k', owner: 'nobody' };
  const done = await app.api(followUp, { activityId: 'a', tasks, opp: { oppId: 'deal', updates }, email: true });
  expect(done).toMatchObject({ opp: { ok: true, fields: ['stage', 'amount'] } });
  expect(app.store.get('opportunity', 'deal')).toMatchObject({ stage: 'Negotiation', amount: 12_000 });
  // The mail is opened after that, and names the new price.
  expect(await app.api(afterMeeting, { activityId: 'a', oppId: 'deal' })).toMatchObject({ pricingLines: ['Sensors: $12,000'] });
  const made = app.store.getAll('activity').filter(({ source }) => source === 'after_meeting');
  expect([made.length, made[0]?.dueDate, made[1]?.dueDate]).toEqual([11, dayIn(1), dayIn(5)]);
  expect(made[0]).toMatchObject({ companyId: 'harlow', contactId: 'dana', sourceMeetingId: 'a' });
  const onDeal = await app.api(activityList, { oppId: 'deal' });
  expect(onDeal.ok && onDeal.activities).toHaveLength(12);
  expect(await app.api(heldMeetings, {})).toMatchObject({ meetings: [{ id: 'a', company: 'Harlow & Co', recorded: true, read: true }] });
  const heldOn = localDay(new Date(ago(3)));
  await app.store.patch('activity', 'a', { allDay: true, dueDate: heldOn });
  expect(await app.api(heldMeetings, {})).toMatchObject({ meetings: [{ id: 'a', when: heldOn }] });
  expect(app.store.get('activity', 'a')).toMatchObject({ afterDone: { tasks: 11, opp: ['stage', 'amount'], email: true } });
  expect(await app.api(followUp, { activityId: 'gone' })).toMatchObject({ ok: false, error: 'That meeting is not on the books any more.' });
});

test('without an AI and a transcript, the note on a meeting is shown, and its tasks are offered', async () => {
  const app = await startMeeting();
  await app.store.patch('activity', 'a', { transcriptId: '' });
  await app.store.put('note', { id: 'n1', activityId: 'a', text: 'They like it. Send the certificates tomorrow.' });
  expect(await app.api(readMeeting, { activityId: 'a' })).toMatchObject({
    noted: ['They like it. Send the certificates tomorrow.'],
    plan: { recap: '', ourSteps: [], suggestions: [{ title: 'Send the certificates tomorrow', due: dayIn(1) }] },
  });
});

test('a meeting that was read before its transcript came, or before a note was written, is read anew', async () => {
  const app = await startMeeting();
  const seen = async (transcriptId: string): Promise<unknown> => {
    await app.store.patch('activity', 'a', { transcriptId });
    return app.api(afterMeeting, { activityId: 'a' });
  };
  await app.store.patch('activity', 'a', { transcriptId: '' });
  await app.api(readMeeting, { activityId: 'a' });
  expect(await seen('')).toMatchObject({ plan: { recap: expect.any(String) } });
  expect(await seen('t1')).toMatchObject({ plan: null });
  await app.api(readMeeting, { activityId: 'a' });
  expect(await seen('t1')).toMatchObject({ plan: { recap: 'They want it.' } });
  await app.store.put('note', {
    id: 'n1',
    activityId: 'a',
    text: 'I promised a quote.',
    createdAt: new Date(Date.now() + 1000).toISOString(),
  });
  expect(await seen('t1')).toMatchObject({ plan: null });
});

test('a thank-you goes to nobody by itself who was not seen there, or has opted out', async () => {
  const app = await startMeeting();
  await app.store.put('contact', {
    id: 'ann',
    firstName: 'Ann',
    email: 'ann@harlow.example',
    companyId: 'harlow',
    ...({ unsubscribed: true } as object),
  });
  const names = { dana: 'Dana Lee', bo: 'Bo Berg', ann: 'Ann Ode' };
  const attendees = Object.entries(names).map(([key, name]) => ({ email: `${key}@harlow.example`, name }));
  await app.store.patch('activity', 'a', { attendees, contactId: '' });
  const seen = [names.dana, names.ann].map((name) => ({ name, hits: 4 }));
  const watched = { app: 'Zoom', windowTitle: '', title: '', titles: [], startedAt: ago(3), seenAt: ago(2), participants: [] };
  const place = { activityId: 'a', companyId: 'harlow', companyName: '', state: 'logged' } as const;
  await app.store.put('detected_meeting', { id: 'Live-1', ...watched, ...place, roster: { seen, samples: 5, lastAt: '' } });
  expect(await app.api(afterMeeting, { activityId: 'a' })).toMatchObject({
    to: [{ email: 'dana@harlow.example' }],
    others: [{ email: 'ann@harlow.example', why: 'opted out of email' }, { email: 'bo@harlow.example' }],
  });
});

test('a thank-you goes to a lead, and to nobody who had declined', async () => {
  const app = await startMeeting();
  await app.store.put('lead', { id: 'lead', name: 'Kim Ode', email: 'kim@ode.example' });
  await app.store.put('activity', { id: 'b', activityType: 'meeting', entityType: 'lead', entityId: 'lead', meetingStart: ago(2) });
  const attendees = [
    { email: 'dana@harlow.example', response: 'declined' },
    { email: 'Bo@harlow.example' },
    { email: 'fred@fireflies.ai' },
  ];
  await app.store.patch('activity', 'a', { attendees });
  expect(await app.api(afterMeeting, { activityId: 'a' })).toMatchObject({ to: [{ name: 'Bo' }], others: [{ name: 'Dana Lee' }] });
  expect(await app.api(readMeeting, { activityId: 'b' })).toMatchObject({
    to: [{ email: 'kim@ode.example' }],
    plan: { email: { greeting: 'Hi Kim,' } },
  });
  await app.store.patch('activity', 'b', { meetingStart: ago(50) });
  expect(await app.api(readMeeting, { activityId: 'b' })).toMatchObject({ plan: { email: { thanks: 'Thank you for your time.' } } });
  await app.api(followUp, { activityId: 'b', tasks: [{ subject: 'Send the quote' }] });
  expect(await app.store.find('activity', { subject: 'Send the quote' })).toMatchObject([{ entityType: 'lead', entityId: 'lead' }]);
});

test('an AI’s plan has its gaps filled from the transcript, which stands in for one that fails', async () => {
  const app = await startMeeting();
  const ai = await scriptAi(app);
  ai.say({ json: { recap: 'A good demo.', theirSteps: ['Ask legal'], email: { greeting: 'Hi Dana,', thanks: 'Thanks.' } } });
  expect(await app.api(readMeeting, { activityId: 'a' })).toMatchObject({
    via: 'ai',
    plan: { recap: 'A good demo.', theirSteps: [{ what: 'Ask legal' }], ourSteps: [{ due: dayIn(1) }, {}], pricing: { mentioned: true } },
    email: { subject: 'Thank you, and next steps — Harlow & Co' },
  });
  expect(ai.asked.at(-1)?.prompt).toContain('What does it cost?');
  await app.store.patch('transcript', 't1', { text: `We begin. ${'And so on. '.repeat(9000)}Then you get the quote on Friday.` });
  await app.api(readMeeting, { activityId: 'a' });
  expect(ai.asked.at(-1)?.prompt).toMatch(/We begin\.[^]*you get the quote on Friday/);
  ai.say(fails.down);
  expect(await app.api(readMeeting, { activityId: 'a' })).toMatchObject({
    ok: true,
    via: 'transcript',
    aiError: expect.stringMatching(/./),
    plan: { recap: 'They want it.' },
  });
});
