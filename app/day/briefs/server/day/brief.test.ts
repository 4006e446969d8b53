import { settleActivity } from '#day/calendar/shared/activity-routes.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { contactMerge } from '#book/contacts/shared/merge.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { startDay } from '#day/start/shared/day.ts';
import { startNeeds } from '#day/start/shared/needs.ts';
import {
  briefAction,
  briefExtras,
  briefMutes,
  briefSnooze,
  eveningWrap,
  morningBrief,
  unmute,
  type MorningBrief,
} from '../../shared/morning-brief.ts';
import { _addrsOf } from './engagement.ts';
import { mondayOf } from './wrap.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}
const day = (away: number): string => localDay(new Date(inDays(away)));
const ago = (ms: number): string => new Date(Date.now() - ms).toISOString();

async function briefOf(app: TestApp): Promise<MorningBrief> {
  const answer = await app.api(morningBrief, {});
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

test('the morning brief holds what the day asks for, each thing once', async () => {
  const app = await startApp();
  const deals = {
    soon: { stage: 'Proposal', closeDate: day(7), nextStepDate: day(-1) },
    passed: { stage: 'Proposal', closeDate: day(-2), amount: 1200 },
    won: { stage: 'Closed Won', closeDate: day(1) },
    waits: { stage: 'Qualified', closeDate: day(30), stageEnteredAt: ago(30.5 * 86_400_000) },
    far: { stage: 'Qualified', closeDate: day(8), nextStepDate: day(0) },
  };
  for (const [id, deal] of Object.entries(deals)) await app.store.put('opportunity', { id, name: id, ...deal });
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  const hot = { hot: true, hotReason: 'Clicked twice', hotAt: new Date(2020, 3, 3, 10).toISOString() };
  await app.store.put('contact', { id: 'p1', firstName: 'Dana', lastName: 'Cole', companyId: 'c1', ...hot });
  await app.store.put('lead', { id: 'l1', name: 'Cold', hot: false });
  const now = new Date().toISOString();
  await app.store.put('activity', { id: 'visit', meetingStart: now, companyId: 'c1', notes: 'https://zoom.us/j/1 with Dana Cole' });
  await app.store.put('activity', { id: 'held', meetingStart: now, status: 'done' });
  await app.store.put('activity', { id: 'theirs', subject: 'Demo', meetingStart: ago(0), syncedFromInstall: 'inst_colleague' });
  await app.store.put('activity', { id: 'past', subject: 'Past', meetingStart: ago(2 * 86_400_000) });
  await app.store.put('activity', { id: 'task', subject: 'Call', dueDate: day(0), contactId: 'p1', notes: 'About the cold room' });
  const step = { source: 'sequence-linkedin', status: 'open', linkedinUrl: 'https://www.linkedin.com/in/dana', contactId: 'p1' };
  await app.store.put('activity', { id: 'li', dueDate: day(0), notes: 'Hello Dana\n\nhttps://www.linkedin.com/in/dana', ...step } as never);

  const brief = await briefOf(app);
  const ids = (['today', 'closing', 'stalling', 'hot', 'linkedin'] as const).map((part) => brief[part].map(({ id }) => id));
  expect(ids).toEqual([['task', 'li'], ['passed', 'soon'], ['waits'], ['p1'], ['li']]);
  expect(brief.summary).toEqual({ today: 2, meetings: 1, closing: 2, stalling: 1, hot: 1, drafts: 0, linkedin: 1 });
  expect(brief.hot[0]?.why).toBe('Clicked twice · Apr 3, 2020');
  expect(brief.stalling[0]).toMatchObject({ why: 'nothing for 30 days (since the stage change)' });
  expect(brief.today[0]).toMatchObject({
    linkedName: 'Dana Cole',
    company: 'Marsvik Seafood',
    detail: 'About the cold room',
    linkedVia: 'contact',
  });
  expect(brief.meetings).toMatchObject([
    {
      title: 'Meeting',
      linkedType: 'company',
      linkedName: 'Marsvik Seafood',
      joinUrl: 'https://zoom.us/j/1',
      activityType: 'online_meeting',
    },
  ]);
  expect(brief.linkedin[0]).toMatchObject({ name: 'Dana Cole', message: 'Hello Dana', url: 'https://www.linkedin.com/in/dana' });
  await app.api(settleActivity, { action: 'complete', activityId: 'li' });
  expect(app.store.get('activity', 'li-touch')).toMatchObject({
    activityType: 'linkedin',
    status: 'done',
    contactId: 'p1',
    companyId: 'c1',
  });
  expect(await app.api(eveningWrap, {})).toMatchObject({ tasksDone: 1 });
});

test('a meeting is joined where its place says, and is with nobody who only made the program for the call', async () => {
  const app = await startApp();
  for (const name of ['Microsoft', 'Zoom', 'Harlow']) await app.store.put('company', { id: name, companyName: name });
  const meetings = {
    a: { location: 'Zoom (https://zoom.us/j/12?pwd=ab)', notes: 'Join Zoom Meeting\nhttps://zoom.us/j/12' },
    b: { location: 'https://zoom.us/j/34; Room 4', subject: 'Demo for Zoom' },
    c: { notes: 'Prices for Harlow\nMicrosoft Teams meeting\nhttps://teams.microsoft.com/l/1' },
    d: { notes: 'Microsoft Teams-Besprechung' },
  };
  for (const [id, fields] of Object.entries(meetings))
    await app.store.put('activity', { id, meetingStart: new Date().toISOString(), ...fields } as never);
  expect((await briefOf(app)).meetings.map(({ joinUrl, prospectName }) => [joinUrl, prospectName])).toEqual([
    ['https://zoom.us/j/12?pwd=ab', ''],
    ['https://zoom.us/j/34', 'Zoom'],
    ['https://teams.microsoft.com/l/1', 'Harlow'],
    ['', ''],
  ]);
});

test('errands and deals of the user’s own life are no part of the working day', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'dentist', companyName: 'Dr. Bones', space: 'life' });
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik Seafood' });
  for (const companyId of ['dentist', 'sea']) {
    await app.store.put('contact', { id: `of ${companyId}`, firstName: 'Dana', companyId });
    await app.store.put('activity', {
      id: `call ${companyId}`,
      subject: 'Call',
      status: 'open',
      dueDate: day(0),
      contactId: `of ${companyId}`,
    });
    await app.store.put('opportunity', {
      id: companyId,
      companyId,
      stage: 'Qualified',
      closeDate: day(1),
      stageEnteredAt: ago(90 * 86_400_000),
    });
  }
  const moved = { stage: 'Proposal', stageEnteredAt: ago(0), createdAt: ago(90 * 86_400_000), closeDate: day(60) };
  await app.store.put('company', { id: 'cabin', companyName: 'Cabin', space: 'life' });
  await app.store.put('company', { id: 'ice', companyName: 'Ice Works' });
  for (const companyId of ['cabin', 'ice']) await app.store.put('opportunity', { id: companyId, companyId, ...moved });
  const paid = { subject: 'Paid', status: 'done', completedAt: ago(0) };
  await app.store.put('activity', { id: 'did', ...paid });
  await app.store.put('activity', { id: 'did there', ...paid, companyId: 'dentist' });
  const { today, closing, stalling } = await briefOf(app);
  expect([today, closing, stalling].map((part) => part.map(({ id }) => id))).toEqual([['call sea'], ['sea'], ['sea']]);
  const wrap = { open: [{ id: 'call sea' }], done: [{ id: 'did' }], tasksDone: 1, dealsMoved: [{ id: 'ice' }] };
  expect(await app.api(eveningWrap, {})).toMatchObject(wrap);
  expect(await app.api(briefExtras, {})).toMatchObject({ coverage: [{ id: 'ice' }] });
  expect(await app.api(startNeeds, {})).toMatchObject({ rows: [{ kind: 'tasks', n: 1 }] });
  await app.store.patch('company', 'dentist', { space: 'work' });
  expect((await briefOf(app)).summary).toMatchObject({ today: 2, closing: 2 });
});

test.for([
  ['2026-03-04', ['2026-03-05', '2026-03-08']],
  ['2026-03-06', ['2026-03-08', '2026-03-09']],
  ['2026-03-08', ['2026-03-09']],
] as const)('the evening of %s looks ahead over the week, and before a weekend to Monday', async ([today, ahead]) => {
  const app = await startApp();
  for (const dueDate of ['2026-03-05', '2026-03-08', '2026-03-09', '2026-03-10'])
    await app.store.put('activity', { id: dueDate, subject: 'Call', status: 'open', dueDate });
  vi.useFakeTimers({ now: new Date(`${today}T17:00`), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  expect(await app.api(eveningWrap, {})).toMatchObject({ ahead: ahead.map((id) => ({ id })), tasksAhead: ahead.length });
});

test('the evening counts the answers that people wrote, and no absence note or failure report', async () => {
  const app = await startApp();
  const answer = { addr: 'dana@marsvik.example', dir: 'in', date: ago(0), inReplyTo: '<offer@quill.example>' } as const;
  await app.store.put('email', { id: 'yes', subject: 'Re: Offer', ...answer });
  await app.store.put('email', { id: 'away', subject: 'Abwesenheitsnotiz: Offer', ...answer });
  await app.store.put('email', { id: 'failed', subject: 'Undelivered', isBounce: true, ...answer });
  await app.store.put('email', { id: 'invite', subject: 'Accepted: Demo', mailClass: 'event', ...answer });
  expect(await app.api(eveningWrap, {})).toMatchObject({ replies: 1 });
});

test('only real opens make a suggestion, and each tracked mail counts once', async () => {
  const app = await startApp();
  const sentAt = ago(3_600_000);
  const open = (id: string, name: string, isMachine = false): Promise<unknown> => {
    const [contactId, toKey, openCount, lastOpenAt] = [
      name,
      `${name}@quill.example`,
      1,
      isMachine ? new Date(Date.parse(sentAt) + 2000).toISOString() : ago(0),
    ];
    return app.store.put('email_track', { id, contactId, toKey, sentAt, openCount, lastOpenAt });
  };
  for (const [name, company] of [['three'], ['four'], ['deal', ' MARSVIK  seafood'], ['out']])
    await app.store.put('contact', {
      id: name!,
      firstName: name!,
      email: `${name}@quill.example`,
      ...(company && { company }),
      ...(name === 'out' && { status: 'opt-out' }),
    });
  await app.store.put('opportunity', { id: 'd1', company: 'Marsvik Seafood' });
  for (const name of ['three', 'four', 'deal', 'out']) for (const at of [1, 2, 3]) await open(`${name}${at}`, name);
  await open('three-machine', 'three', true);
  for (const name of ['four', 'deal', 'out']) await open(`${name}4`, name);
  const [idea, ...others] = (await briefOf(app)).bizIdeas;
  expect([idea, others]).toMatchObject([{ count: 1, people: [{ id: 'four', why: '4 opens', w: 8, hasDraft: false }] }, []]);
});

test('a lead counts as untouched until a mail has really gone to its address', async () => {
  const app = await startApp();
  for (const id of ['new', 'drafted', 'written', 'second', 'converted'])
    await app.store.put('lead', {
      id,
      name: id,
      email: `${id.toUpperCase()}@Quill.example`,
      ...(id === 'converted' && { converted: true }),
    });
  await app.store.put('lead', { id: 'theirs', name: 'Theirs', email: 'theirs@quill.example', syncedFromInstall: 'inst_colleague' });
  await app.store.put('email_send', {
    id: 'm1',
    contactEmail: 'drafted@quill.example',
    to: 'drafted@quill.example',
    status: 'generated',
    kind: 'followup',
  });
  await app.store.put('email_send', {
    id: 'm2',
    to: '"Written, W" <WRITTEN@quill.example>, second@quill.example',
    status: 'sent',
    sentAt: ago(1000),
  });
  const [idea] = (await briefOf(app)).bizIdeas;
  expect(idea).toMatchObject({
    count: 2,
    people: [
      { id: 'new', why: 'no first touch yet' },
      { id: 'drafted', why: 'draft waiting for review', hasDraft: true },
    ],
  });
  expect(_addrsOf({ to: '"Doe, Ann" <Ann@X.example>, ben@y.example', contactEmail: 'ann@x.example' })).toEqual([
    'ann@x.example',
    'ben@y.example',
  ]);
});

test('a muted person is back after the next mail to them, the next day, or when the user says so', async () => {
  const app = await startApp();
  const write = (id: string, sentAt: string): Promise<unknown> =>
    app.store.put('email_send', { id, contactId: 'p1', to: 'dana@quill.example', status: 'sent', sentAt });
  await app.store.put('contact', { id: 'p1', firstName: 'Dana', email: 'dana@quill.example', hot: true });
  await write('m1', ago(7_200_000));
  const items = [{ type: 'contact', id: 'p1' }];
  const hot = async (): Promise<number> => (await briefOf(app)).hot.length;

  expect(await app.api(briefAction, { action: 'dismiss', items, mode: 'untilContact' })).toEqual({ ok: true, done: 1 });
  expect([await hot(), await app.api(briefMutes, {})]).toMatchObject([
    0,
    { dismissals: [{ id: 'p1', name: 'Dana', mode: 'untilContact' }] },
  ]);
  await write('m2', ago(1000));
  expect([await hot(), await app.api(briefMutes, {})]).toEqual([1, { ok: true, dismissals: [] }]);

  await app.api(briefAction, { action: 'dismiss', items });
  expect(await hot()).toBe(0);
  await app.store.patch('brief_dismissal', 'contact:p1', { day: day(-1) });
  expect(await hot()).toBe(1);
  await app.api(briefAction, { action: 'dismiss', items, mode: 'forever', anchor: '' });
  await app.store.patch('brief_dismissal', 'contact:p1', { day: day(-9) });
  expect(await hot()).toBe(0);
  await app.api(unmute, items[0]!);
  expect(await hot()).toBe(1);
  expect(await app.api(briefSnooze, { section: 'hot', id: 'p1', days: 2 })).toMatchObject({ until: expect.stringContaining('T') });
  expect(await hot()).toBe(0);
  expect(await app.api(briefAction, { action: 'unhot', items })).toEqual({ ok: true, done: 1 });
  expect(app.store.get('contact', 'p1')).toMatchObject({ hot: false });
  expect(await app.api(briefAction, { action: 'task', items: [...items, { type: 'contact', id: 'gone' }] })).toEqual({ ok: true, done: 1 });
});

test('who was merged into a contact leaves their mute to them, and it can be lifted there', async () => {
  const app = await startApp();
  for (const id of ['from', 'into']) await app.store.put('contact', { id, firstName: 'Dana', email: `${id}@quill.example`, hot: true });
  await app.api(briefAction, { action: 'dismiss', items: [{ type: 'contact', id: 'from' }], mode: 'forever' });
  await app.api(contactMerge, { fromId: 'from', intoId: 'into' });
  expect((await briefOf(app)).hot).toEqual([]);
  await app.api(unmute, { type: 'contact', id: 'into' });
  expect([(await briefOf(app)).hot, await app.api(briefMutes, {})]).toMatchObject([[{ id: 'into' }], { dismissals: [] }]);
});

test.each([
  ['2026-03-08', '2026-03-02'],
  ['2026-03-02T23:00', '2026-03-02'],
  ['soon', ''],
])('the week of %s begins on %s', (when, monday) => expect(mondayOf(when)).toBe(monday));

test('a deal that was put aside is told as closing nowhere', async () => {
  const app = await startApp();
  for (const id of ['ice', 'dock']) await app.store.put('opportunity', { id, name: id, stage: 'Proposal', closeDate: day(1) });
  await app.api(briefAction, { action: 'dismiss', items: [{ type: 'opportunity', id: 'ice' }], mode: 'forever' });
  expect([await briefOf(app), await app.api(briefExtras, {})]).toMatchObject([
    { closing: [{ id: 'dock' }] },
    { closing: [{ id: 'dock' }] },
  ]);
});

test('a day of showings is among the meetings of that day', async () => {
  const app = await startApp();
  for (const at of [0, 1]) await app.store.put('showing_day', { id: `D${at}`, name: `Roth ${at}`, date: day(at), time: '10:00' });
  expect((await briefOf(app)).meetings).toMatchObject([
    { title: 'Roth 0', time: expect.stringMatching(/^10:00/), calName: 'Showing days', linkedType: 'showing_day', linkedId: 'D0' },
  ]);
});

test('an event that became a meeting is listed once, in the brief and on the start page', async () => {
  const app = await startApp();
  await app.store.put(tableName('marketing_event'), { id: 'E1', name: 'Kickoff', date: day(0) });
  expect((await briefOf(app)).meetings).toMatchObject([{ title: 'Kickoff', linkedId: 'E1' }]);
  const meeting = { activityType: 'meeting', subject: 'Kickoff', allDay: true, status: 'open', eventId: 'E1' };
  await app.store.put('activity', { id: 'A1', ...meeting, dueDate: day(0), meetingStart: `${day(0)}T12:00:00.000Z` });
  expect((await briefOf(app)).meetings).toMatchObject([{ activityId: 'A1' }]);
  expect(await app.api(startDay, { date: day(0) })).toMatchObject({ items: [{ of: 'meetings', title: 'Kickoff' }] });
});

test('an all-day meeting is held on its own day, also west of Greenwich', async () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = await startApp();
  const fair = { activityType: 'meeting', allDay: true, status: 'open' };
  for (const dueDate of [day(0), day(1)])
    await app.store.put('activity', { id: dueDate, ...fair, dueDate, meetingStart: `${dueDate}T00:00:00.000Z` });
  expect((await briefOf(app)).meetings).toMatchObject([{ activityId: day(0), time: 'All day' }]);
  await app.store.put('activity', { id: 'tour', ...fair, dueDate: day(-1), meetingStart: `${day(-1)}T00:00:00.000Z`, endDate: day(1) });
  expect((await briefOf(app)).meetings).toMatchObject([{ activityId: day(0) }, { activityId: 'tour', time: 'All day' }]);
});
