import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { type AfterEventPlan, eventsToFollow, eventToFollow, runAfterEvent } from '#day/walkthroughs/shared/after-event.ts';

const marketingEvent = tableName('marketing_event');
let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  const { store } = app;
  await store.put('followup', { id: 'fu', name: 'Thank you', subject: 'Thanks', body: 'Hello' });
  const steps = [{ stepNum: 1, followupId: 'fu' }];
  for (const id of ['invites', 'came', 'missed', 'clicked']) await store.put('sequence', { id, name: id, steps });
  const day = (away: number): string => new Date(Date.now() + away * 86_400_000).toISOString().slice(0, 10);
  const own = { inviteSeqId: 'invites', followupSeqId: 'came', noShowSeqId: 'missed' };
  await store.put(marketingEvent, { id: 'ev', name: 'Cold room evening', date: day(-2), ...own });
  await store.put(marketingEvent, { id: 'old', name: 'Older', date: day(-20) });
  await store.put(marketingEvent, { id: 'next', name: 'Next', date: day(9), inviteSeqId: 'next invites', followupSeqId: 'next thanks' });
  await store.put('sequence', { id: 'next invites', name: 'next invites', steps, source: 'event', eventId: 'next' });
  await store.put('sequence', { id: 'next thanks', name: 'next thanks', steps, source: 'event', eventId: 'next', postEvent: true });
  await store.put('sequence', { id: 'next registered', name: 'next registered', steps, source: 'event', eventId: 'next' });
  await store.put(marketingEvent, { id: 'someday', name: 'Without a day' });
  for (const id of ['ann', 'ben', 'cleo', 'dan', 'eve']) await store.put('contact', { id, firstName: id, email: `${id}@acme.example` });
  for (const id of ['ann', 'ben']) {
    await store.put('lead', {
      id: `l-${id}`,
      firstName: id,
      email: `${id}@acme.example`,
      contactId: id,
      eventId: 'ev',
      status: 'registered',
    });
  }
  await store.put('lead', { id: 'l-wait', firstName: 'Wim', eventId: 'ev', status: 'waitlist' });
  for (const [id, clickCount, openCount] of [
    ['ann', 1, 1],
    ['cleo', 2, 3],
    ['dan', 0, 1],
    ['eve', 0, 0],
  ] as const) {
    await store.put('email_track', { id: `t-${id}`, contactId: id, clickCount, openCount });
    await store.put('email_send', { id: `s-${id}`, status: 'sent', contactId: id, sequenceId: 'invites', trackId: `t-${id}` });
  }
});
afterAll(() => app.close());

const run = async (plan: Omit<AfterEventPlan, 'event'>): Promise<unknown[]> => {
  const answer = await app.api(runAfterEvent, { event: 'ev', ...plan });
  return answer.ok ? answer.parts.map(({ ok, text }) => [ok, text]) : [answer.error];
};

test('the events lead with the latest, and one shows its guests and those who were asked', async () => {
  expect(await app.api(eventsToFollow, {})).toMatchObject({
    events: [
      { id: 'ev', past: true, registered: 2, attended: 0, hasInvites: true, followedUpAt: '' },
      { id: 'old' },
      { id: 'next', past: false },
    ],
  });
  expect(await app.api(eventToFollow, { event: 'ev' })).toMatchObject({
    people: {
      registered: [{ leadId: 'l-ann' }, { leadId: 'l-ben' }],
      clicked: [{ contactId: 'cleo', clicks: 2 }],
      invited: [{ contactId: 'dan', opens: 1 }, { contactId: 'eve' }],
    },
    allSeqs: [{ id: 'clicked', steps: 1 }, { id: 'next invites' }],
    followup: { id: 'came', steps: [{ n: 1, name: 'Thank you' }] },
  });
  expect(await app.api(eventToFollow, { event: 'nope' })).toEqual({ ok: false, error: 'event not found' });
});

test('what could not be done leaves the event open; then one press sorts everybody, and a second enrols nobody twice', async () => {
  const lost = { sequenceId: 'gone', contactIds: ['cleo'] };
  expect(await run({ clicked: lost })).toEqual([[false, expect.stringMatching(/^The clicked list did not enrol: /)]]);
  expect(app.store.get(marketingEvent, 'ev')).not.toHaveProperty('afterEventRanAt');

  const plan = { attended: ['l-ann'], noshow: ['l-ben'], clicked: { sequenceId: 'clicked', contactIds: ['cleo'] } };
  expect(await run(plan)).toEqual([
    [true, '1 marked attended; 1 enrolled in the Follow-up sequence'],
    [true, '1 marked no-show; 1 enrolled in the No-show sequence'],
    [true, '1 of 1 who clicked enrolled'],
  ]);
  const queued = (): string[] => app.store.getAll('scheduled_email').map(({ contactId, sequenceId }) => `${contactId} ${sequenceId}`);
  expect(queued().toSorted()).toEqual(['ann came', 'ben missed', 'cleo clicked']);
  expect(await run(plan)).toEqual([
    [true, '1 marked attended; 0 enrolled in the Follow-up sequence'],
    [true, '1 marked no-show; 0 enrolled in the No-show sequence'],
    [true, '0 of 1 who clicked enrolled (1 held back: already in a sequence, do-not-contact, or no address)'],
  ]);
  expect(queued()).toHaveLength(3);
  expect(app.store.get(marketingEvent, 'ev')).toMatchObject({ name: 'Cold room evening', afterEventRanAt: expect.any(String) });
});

test('who changes sides gets the other mails alone', async () => {
  await run({ attended: ['l-ben'] });
  const rows = await app.store.find('scheduled_email', { contactId: 'ben' });
  expect(Object.fromEntries(rows.map(({ sequenceId, status }) => [sequenceId, status]))).toEqual({ missed: 'cancelled', came: 'pending' });
});

test('who wrote back, comes by another address or was never reached is not asked again', async () => {
  const { store } = app;
  const sentAt = new Date(Date.now() - 9 * 86_400_000).toISOString();
  const people = { rita: {}, tom: { altEmail: 'tom@home.example' }, bo: { status: 'Bounced' }, sil: {} };
  for (const [id, more] of Object.entries(people)) {
    await store.put('contact', { id, firstName: id, email: `${id}@late.example`, ...more });
    await store.put('email_send', { id: `s-${id}`, status: 'sent', contactId: id, sequenceId: 'late' });
    await store.put('scheduled_email', { id: `q-${id}`, status: 'sent', sentAt, contactId: id, sequenceId: 'late' });
  }
  const reply = { addr: 'rita@late.example', subject: 'Re: Late evening', date: new Date().toISOString() };
  await store.put('email', { id: 'reply', ...reply });
  await store.put(marketingEvent, { id: 'late', name: 'Late evening', date: sentAt.slice(0, 10), inviteSeqId: 'late' });
  await store.put('lead', { id: 'l-tom', firstName: 'Tom', email: 'tom@home.example', eventId: 'late', status: 'registered' });
  expect(await app.api(eventToFollow, { event: 'late' })).toMatchObject({ people: { clicked: [], invited: [{ contactId: 'sil' }] } });
});

test('the guests of a colleague’s event are marked here and written to from there', async () => {
  const page = { eventUrl: 'https://pages.example/e/1', pageInstallId: 'inst_colleague' };
  await app.store.put(marketingEvent, { id: 'theirs', name: 'Their evening', date: '2026-02-03', ...page });
  await app.store.put('lead', { id: 'l-guest', firstName: 'Gil', email: 'gil@acme.example', eventId: 'theirs', status: 'registered' });
  expect(await app.api(eventToFollow, { event: 'theirs' })).toMatchObject({ elsewhere: true });
  expect(await app.api(runAfterEvent, { event: 'theirs', attended: ['l-guest'] })).toMatchObject({
    parts: [{ ok: true, text: '1 marked attended; their emails leave from the computer that published the event’s page' }],
  });
});
