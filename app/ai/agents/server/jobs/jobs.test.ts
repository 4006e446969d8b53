import { expect, onTestFinished, test, vi } from 'vitest';
import { merges } from '#book/records/server/door.ts';
import { z } from 'zod';
import { nearDay } from '#book/records/shared/near-day.ts';
import { answer } from '#core/server/feature.ts';
import { route } from '#core/shared/route.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { startSmtp } from '../../../../../services/stand-ins/mail.ts';
import { settleReply } from '#day/briefs/shared/reply-triage.ts';
import { abTests } from '#outreach/sequences/server/door.ts';
import type { Step } from '#outreach/sequences/shared/sequence.ts';
import { DAY, dayFrom, workdays } from '../../shared/days.ts';
import type { Proposal } from '../../shared/proposal.ts';
import { runOnAccount } from '../../shared/runs.ts';
import { proposals } from '../door.ts';
import { busyOnCalendars } from './free-times.ts';
import { hoursAgo, startAgentApp, type AgentApp } from '../../../../../tests/kit/agents.ts';

const written = 'Subject: Hello\n\nWords.';
const approve = (app: AgentApp, proposal: Proposal | undefined) => app.use(proposals).resolve(proposal?.id ?? '', 'approve');
const answering = (method: 'GET' | 'POST', path: string, work: (sent: unknown) => object) => answer(route(method, path), z.unknown(), work);

test('a request for a meeting is answered with times, and gets no plain reply beside it', async () => {
  const app = await startAgentApp();
  const date = workdays(3);
  await scriptAi(app, { json: { asks: true, proposed: [{ date, time: '10:00' }] } });
  await app.store.put('activity', { id: 'a', meetingStart: new Date(`${date}T10:00`).toISOString() });
  await app.receive('m1', 5, { subject: 'Demo', body: 'Can we meet at ten?', accountEmail: 'sales@quill.example', references: '<m0@x>' });
  expect(await app.runFor('meeting_reply', 'reply_draft')).toMatchObject([
    { title: 'Offer Ann Lee 3 times to meet', preview: { subject: 'Re: Demo', body: expect.stringMatching(/^Hi Ann,\n\nI can’t make/) } },
  ]);
  // A time that was taken since is no offer: the user changes it in the composer.
  const [offer] = await app.use(proposals).pending();
  const thread = { inReplyToEmailId: 'm1', references: '<m0@x> <m1@x>', accountEmail: 'sales@quill.example' };
  expect(app.store.get('email_send', offer?.action?.draftId ?? '')).toMatchObject(thread);
  const [first = 0] = (offer?.payload?.['offers'] ?? []) as number[];
  await app.store.put('activity', { id: 'b', meetingStart: new Date(first).toISOString() });
  expect(await approve(app, offer)).toMatchObject({ handoff: true, note: expect.stringMatching(/^You are not free on /) });
  await app.receive('own', 1, { dir: 'out', from: 'elin@quill.example', to: 'ann@harlow.example', inReplyTo: '<m1@x>' });
  await app.runFor('meeting_reply', 'reply_draft');
  expect(await app.use(proposals).pending()).toEqual([]);
});

test('whoever is away for a whole day is offered for no hour of it, wherever they are', async () => {
  vi.stubEnv('TZ', 'Australia/Sydney');
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = await startAgentApp();
  const [day, next] = [dayFrom(Date.now(), 3), dayFrom(Date.now(), 4)];
  const times = { meetingStart: `${day}T00:00:00.000Z`, meetingEnd: `${next}T00:00:00.000Z` };
  await app.store.put('activity', { id: 'fair', allDay: true, dueDate: day, ...times });
  expect((await busyOnCalendars(app, Date.now())).busy).toEqual([[Date.parse(`${day}T00:00`), Date.parse(`${next}T00:00`)]]);
});

test('nobody is told that the user can’t make a time that has passed', async () => {
  const app = await startAgentApp();
  await scriptAi(app, { json: { asks: true, proposed: [{ date: dayFrom(Date.now(), -1), time: '10:00' }] } });
  await app.store.patch('contact', 'ann', { firstName: 'Dr. Ann' });
  await app.receive('m1', 50, { subject: 'Demo', body: 'Does tomorrow at ten suit you?' });
  expect(await app.runFor('meeting_reply')).toMatchObject([
    { preview: { body: expect.stringMatching(/^Hi Ann,\n\nSorry for the late answer\./) } },
  ]);
});

test('times are not called free while a calendar could not be read', async () => {
  const app = await startAgentApp();
  await scriptAi(app, { json: { asks: true } });
  await app.saveConfig({ calIcsOutlook: 'https://127.0.0.1:1/work.ics' });
  await app.receive('m1', 5, { subject: 'Demo', body: 'Could we have a call next week?' });
  expect(await app.runFor('meeting_reply')).toMatchObject([
    { why: [expect.any(String), expect.stringContaining('not all of it could be read (Outlook: ')] },
  ]);
});

test('an hour that was accepted is offered to nobody else, and its invite is a task', async () => {
  const app = await startAgentApp();
  const date = workdays(3);
  await scriptAi(app, { json: { asks: true, proposed: [{ date, time: '10:00' }] } });
  const smtp = await startSmtp('elin@quill.example');
  onTestFinished(() => smtp.close());
  await app.saveConfig(smtp.settings);
  const ask = (id: string, from: string): Promise<unknown> => app.receive(id, 5, { from, addr: from, body: 'Can we meet at ten?' });
  for (const id of ['bo', 'cy']) await app.store.put('contact', { id, firstName: id, email: `${id}@${id}.example` });
  await ask('m1', 'ann@harlow.example');
  await ask('m2', 'bo@bo.example');
  const found = await app.runFor('meeting_reply');
  const accepted = found.filter(({ title }) => title.startsWith('Accept'));
  expect([found.length, accepted.length]).toEqual([2, 1]);
  expect(await approve(app, accepted[0])).toMatchObject({ ok: true });
  expect(await app.store.find('activity', {})).toMatchObject([{ subject: expect.stringMatching(/^Send .+ the invite for /) }]);
  await ask('m3', 'cy@cy.example');
  expect(await app.runFor('meeting_reply')).toMatchObject([{ title: 'Offer cy 3 times to meet' }]);
});

test('an accepted hour waits no longer once its person wants no mail', async () => {
  const app = await startAgentApp();
  const ten = Date.parse(`${workdays(3)}T10:00`);
  const [date, time] = new Date(ten + 9 * 3_600_000).toISOString().slice(0, 16).split('T');
  await scriptAi(app, { json: { asks: true, proposed: [{ date, time, zone: 'Asia/Tokyo' }] } });
  await app.receive('m1', 5, { body: 'Can we meet then, Tokyo time?' });
  const found = await app.runFor('meeting_reply');
  expect(found).toMatchObject([{ title: expect.stringMatching(/^Accept /), payload: { offers: [ten] }, action: { tasks: [{}] } }]);
  await app.store.patch('contact', 'ann', { status: 'Do not contact' });
  await expect.poll(() => app.use(proposals).pending()).toEqual([]);
});

test('a time counts however the model writes it, but on no other weekday than the mail names', async () => {
  const app = await startAgentApp();
  const day = workdays(3);
  const weekday = new Date(`${day}T12:00`).toLocaleDateString('en-US', { weekday: 'long' });
  await scriptAi(app, {
    json: {
      asks: 'yes',
      minutes: '1 hour',
      proposed: { date: `${weekday}, ${new Date(`${day}T12:00`).toLocaleDateString('en-US', { dateStyle: 'long' })}`, time: '2:30 PM' },
    },
  });
  await app.receive('m1', 5, { body: `Can we meet ${weekday} at half past two?` });
  expect(await app.runFor('meeting_reply')).toMatchObject([
    { payload: { accepts: true, minutes: 60, offers: [Date.parse(`${day}T14:30`)] } },
  ]);
  await app.store.put('contact', { id: 'bo', firstName: 'Bo', email: 'bo@bo.example' });
  await app.receive('m2', 4, {
    from: 'bo@bo.example',
    addr: 'bo@bo.example',
    body: `Can we meet on ${weekday === 'Friday' ? 'Monday' : 'Friday'}?`,
  });
  expect(await app.runFor('meeting_reply')).toMatchObject([{ payload: { accepts: false } }]);
});

test('what the user settles elsewhere stops waiting by itself', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  const waiting = async () => (await app.use(proposals).pending()).map(({ stamp }) => stamp);
  await app.receive('m1', 5, { subject: 'Price', body: 'What would forty cost?' });
  await app.runFor('reply_draft');
  const change = { entityType: 'contact', entityId: 'ann', field: 'jobTitle', before: '', after: 'CFO' };
  await app
    .use(proposals)
    .propose({ ...change, kind: 'qvl.field_update', title: '', stamp: 'title', action: { type: 'field_update', ...change } });
  expect(await waiting()).toEqual(['reply:m1', 'title']);
  await app.api(settleReply, { action: 'done', id: 'm1' });
  await expect.poll(waiting).toEqual(['title']);
  await app.store.patch('contact', 'ann', { jobTitle: 'COO' });
  await expect.poll(waiting).toEqual([]);
});

test('who writes again before their answer has left is answered on that; a thank-you asks for nothing new', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  const waiting = async () => (await app.use(proposals).pending()).map(({ stamp }) => stamp);
  await app.receive('m1', 8, { subject: 'Certificates', body: 'Can you send me the certificates?' });
  const [reply] = await app.runFor('reply_draft');
  const again = (id: string, body: string) => app.receive(id, 4, { subject: 'Re: Certificates', inReplyTo: '<m1@x>', body });
  await again('m2', 'Thanks in advance!');
  expect(await app.use(proposals).isOvertaken(reply!)).toBe(false);
  await again('m3', 'Found them. But can you call off the visit?');
  expect(await approve(app, reply)).toMatchObject({ ok: false, error: expect.stringContaining('written again') });
  expect(await app.runFor('reply_draft')).toMatchObject([{ stamp: 'reply:m3' }]);
  expect(await waiting()).toEqual(['reply:m3']);
});

test('a reply that a colleague sent, with a copy to the user or from their own computer, needs no second one', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.receive('m1', 5, { subject: 'Price', body: 'What would forty cost?' });
  expect(await app.runFor('reply_draft')).toHaveLength(1);
  const ben = { from: 'Ben <ben@quill.example>', addr: 'ben@quill.example', cc: 'elin@quill.example', subject: 'Re: Price' };
  await app.receive('other', 2, { ...ben, to: 'someone@birch.example', inReplyTo: '<else@x>' });
  const [waiting] = await app.use(proposals).pending();
  expect(await app.use(proposals).isOvertaken(waiting!)).toBe(false);
  await app.receive('helped', 1, { ...ben, to: 'ann@harlow.example', inReplyTo: '<m1@x>' });
  await expect.poll(() => app.use(proposals).pending()).toEqual([]);

  await app.receive('m2', 4, { subject: 'Lift', body: 'What would two lifts cost?' });
  expect(await app.runFor('reply_draft')).toHaveLength(1);
  const told = { syncedFromInstall: 'inst_ben', status: 'sent', sentAt: hoursAgo(0), fromAddr: ben.addr, email: 'ann@harlow.example' };
  await app.store.put('email_send', { id: 'told', ...told, to: told.email, subject: 'Re: Lift', inReplyTo: '<m2@x>' });
  await expect.poll(() => app.use(proposals).pending()).toEqual([]);
});

test('nobody is asked for a mail whose reason is gone, also at the very press', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  for (const id of ['won', 'met', 'late', 'left']) await app.store.put('contact', { id, firstName: id, email: `${id}@${id}.example` });
  for (const id of ['won', 'met', 'late', 'left'])
    await app.store.put('opportunity', { id: `of ${id}`, name: id, contactId: id, ...(id === 'late' && { closeDate: '2020-01-01' }) });
  app.now = () => Date.now() + 15 * DAY;
  const found = await app.runFor('deal_slip');
  expect(found).toHaveLength(4);
  const at = new Date(app.now() + 1000).toISOString();
  const mail = (id: string, dir: 'in' | 'out') =>
    app.receive(id, 0, { dir, from: `${id}@${id}.example`, addr: `${id}@${id}.example`, date: at });
  await Promise.all([app.store.patch('opportunity', 'of won', { stage: 'Closed Won' }), mail('met', 'in'), mail('late', 'in')]);
  const press = (deal: string) =>
    approve(
      app,
      found.find(({ entityId }) => entityId === deal),
    );
  expect([await press('of won'), await press('of met')]).toMatchObject([{ ok: false }, { ok: false }]);
  // The date that has passed is still to be seen to, until the user writes.
  const waiting = async () => (await app.use(proposals).pending()).map(({ entityId }) => entityId).toSorted();
  expect(await waiting()).toEqual(['of late', 'of left']);
  await app.store.patch('opportunity', 'of late', { closeDate: '2999-01-01' });
  await expect.poll(waiting).toEqual(['of left']);
  await app.store.remove('opportunity', 'of left');
  expect(await press('of left')).toMatchObject({ ok: false });
});

test('a reply to somebody who asked for no more mail stops waiting', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.receive('m1', 5, { subject: 'Price', body: 'What would forty cost?' });
  expect(await app.runFor('reply_draft')).toHaveLength(1);
  await app.store.patch('contact', 'ann', { status: 'opt-out' });
  await expect.poll(() => app.use(proposals).pending()).toEqual([]);
});

test('a reply that waits goes to the address that its person has by now', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.receive('m1', 5, { subject: 'Price', body: 'What would forty cost?' });
  const [reply] = await app.runFor('reply_draft');
  await app.store.patch('contact', 'ann', { email: 'ann@birch.example' });
  await expect.poll(async () => (await app.use(proposals).pending())[0]?.preview).toMatchObject({ to: 'ann@birch.example' });
  expect(app.store.get('email_send', reply?.action?.draftId ?? '')).toMatchObject({ to: 'ann@birch.example' });
});

test('a fact is proposed on its evidence, read once, and never written over a newer value', async () => {
  const app = await startAgentApp();
  const changes = [
    { field: 'title', value: 'CFO', evidence: "I'm CFO now" },
    // It is on file as the office's.
    { field: 'mobile', value: '503 555 0100', evidence: 'or 503-555-0100' },
    { field: 'mobile', value: '+49 30 1234567', evidence: 'or +49 30 1234567' },
    { field: 'mobile', value: '503 555 0148', evidence: 'on 503-555-0148' },
    { field: 'company', value: 'Birch', evidence: 'I joined Birch' },
    { field: 'email', value: 'x@evil.example', evidence: 'I am CFO now' },
  ];
  const model = await scriptAi(app, { json: { changes } });
  await app.store.patch('contact', 'ann', { phone: '(503) 555-0100', directPhone: '+49 (0)30 1234567' });
  await app.receive('m1', 5, { body: 'I’m CFO now, on 503-555-0148 or 503-555-0100 or +49 30 1234567.' });
  const [title, mobile, ...others] = await app.runFor('field_update');
  expect(mobile?.preview).toMatchObject({ after: '503 555 0148' });
  expect([others, await app.runFor('field_update'), model.asked.length]).toEqual([[], [], 1]);
  await app.store.patch('contact', 'ann', { mobile: '212 555 0000' });
  expect([(await approve(app, title)).ok, (await approve(app, mobile)).ok]).toEqual([true, false]);
  expect(app.store.get('contact', 'ann')).toMatchObject({ jobTitle: 'CFO', mobile: expect.stringContaining('0000') });
});

test('who corrects what they wrote of themselves is taken at their last word', async () => {
  const app = await startAgentApp();
  const says = (value: string) => ({ field: 'title', value, evidence: `I’m ${value} now` });
  const model = await scriptAi(app, { json: { changes: [says('CFO')] } });
  await app.receive('m1', 5, { body: 'I’m CFO now.' });
  await app.runFor('field_update');
  model.say({ json: { changes: [says('Controller'), says('Treasurer')] } });
  await app.receive('m2', 3, { body: 'I’m Treasurer now.' });
  await app.receive('m3', 2, { body: 'I was wrong: I’m Controller now.' });
  await app.runFor('field_update');
  expect(await app.use(proposals).pending()).toMatchObject([{ title: 'Set Ann Lee’s job title to Controller' }]);
});

test('two people named in a note are two proposals, and an approved one is a confirmed contact', async () => {
  const app = await startAgentApp();
  await scriptAi(app, {
    json: {
      people: ['Dana Castell', 'Tom Reed', 'Ann Lee', 'Elin Hale', 'Kim Berg', 'Liv Aas'].map((name) => ({ name, side: 'customer' })),
    },
  });
  await app.store.put('contact', { id: 'liv', firstName: 'Liv', lastName: 'Aas', company: 'Harlow' });
  await app.store.put('note', {
    id: 'n',
    companyId: 'harlow',
    text: `Dana Castell (CFO), Tom Reed, Ann Lee, Liv Aas and Elin Hale met. ${'More. '.repeat(40)}`,
  });
  // A colleague is asked by their own agents.
  await app.store.put('note', {
    id: 'm',
    companyId: 'harlow',
    syncedFromInstall: 'inst_ben',
    text: `Kim Berg met. ${'More. '.repeat(40)}`,
  });
  const found = await app.runFor('new_person');
  expect(found.map(({ title }) => title)).toEqual(['Add Dana Castell, CFO, to Harlow', 'Add Tom Reed to Harlow']);
  expect(await approve(app, found[0])).toMatchObject({ note: 'Dana Castell added to Harlow' });
  const [dana] = await app.store.find('contact', { firstName: 'Dana' });
  expect(dana).toMatchObject({ jobTitle: 'CFO', companyId: 'harlow' });
  expect(dana).not.toHaveProperty('_pendingConfirm', true);
});

test('five slipping deals a run, the most money first, each once a fortnight', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  const later = Date.now() + 30 * DAY;
  const deals = [
    ...[1, 2, 3, 4].map((amount) => ({ id: `quiet${amount}`, amount })),
    { id: 'back', amount: 5, stage: 'won back' },
    { id: 'late', amount: 9, companyId: 'harlow', closeDate: dayFrom(later, -1) },
    { id: 'mailed', amount: 9, companyId: 'harlow' },
    { id: 'far', amount: 9, closeDate: dayFrom(later, 365) },
    { id: 'over', amount: 9, stage: 'Cancelled' },
    { id: 'to meet', amount: 9 },
  ];
  for (const deal of deals) await app.store.put('opportunity', { name: deal.id, ...deal });
  await app.receive('m1', -29 * 24, { dir: 'out', from: 'elin@quill.example', to: 'ann@harlow.example', addr: 'ann@harlow.example' });
  await app.store.put('activity', { id: 'stale', status: 'open', _staleOpp: 'late' } as { id: string });
  await app.store.put('activity', { id: 'ahead', entityId: 'to meet', meetingStart: new Date(later + 3 * DAY).toISOString() });
  const createdAt = new Date(later - DAY).toISOString();
  await app.store.put('note', {
    id: 'read',
    entityType: 'opportunity',
    entityId: 'quiet4',
    kind: 'document_extract',
    text: 'A',
    createdAt,
  });
  app.now = () => later;
  const found = await app.runFor('deal_slip');
  expect(found.map(({ entityId }) => entityId)).toEqual(['late', 'back', 'quiet4', 'quiet3', 'quiet2']);
  expect(found[0]).toMatchObject({ preview: { to: 'ann@harlow.example' }, action: { tasks: [] } });
  expect(await approve(app, found[1])).toMatchObject({ note: '1 task added' });
  const tasks = async () => (await app.store.find('activity', { entityId: 'back' })).map(({ status }) => status);
  expect(await tasks()).toEqual(['open']);
  await app.store.patch('opportunity', 'back', { stage: 'Closed Won' });
  await expect.poll(tasks).toEqual(['done']);
  expect(await app.runFor('deal_slip')).toMatchObject([{ entityId: 'quiet1' }]);
});

test('a check-in goes to nobody who has left the account for another customer', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.store.put('company', { id: 'quay', companyName: 'North Quay' });
  await app.store.put('contact', { id: 'bo', name: 'Bo Ek', email: 'bo@quay.example', companyId: 'quay', company: 'North Quay' });
  await app.store.put('opportunity', { id: 'late', name: 'Sensors', companyId: 'harlow', contactId: 'bo', closeDate: '2020-01-01' });
  expect(await app.runFor('deal_slip')).toMatchObject([
    { preview: { kind: 'text' }, why: expect.arrayContaining(['Bo Ek is at North Quay now']) },
  ]);
  await app.store.put('opportunity', { id: 'also', name: 'Gates', companyId: 'harlow', contactId: 'bo', closeDate: '2020-01-01' });
  await app.receive('m1', 300, { dir: 'out', from: 'elin@quill.example', to: 'ann@harlow.example', addr: 'ann@harlow.example' });
  expect(await app.runFor('deal_slip')).toMatchObject([{ entityId: 'also', preview: { to: 'ann@harlow.example' } }]);
});

test('a deal whose contact is the user goes quiet as others do, whoever else writes to them', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  const later = Date.now() + 30 * DAY;
  await app.store.put('contact', { id: 'elin', firstName: 'Elin', email: 'elin@quill.example' });
  await app.store.put('opportunity', { id: 'quiet', name: 'Sensors', companyId: 'harlow', contactId: 'elin' });
  await app.receive('m1', -29 * 24, { from: 'cy@cy.example', addr: 'cy@cy.example' });
  app.now = () => later;
  // Told by its day, for it may be read days later.
  const why = expect.arrayContaining([`No mail, meeting or note since ${nearDay(new Date())}`]);
  expect(await app.runFor('deal_slip')).toMatchObject([{ entityId: 'quiet', why }]);
});

test('whoever waits for an answer is not asked where their late deal stands', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.store.put('opportunity', { id: 'late', name: 'Sensors', contactId: 'ann', closeDate: '2020-01-01' });
  await app.receive('m1', 5, { subject: 'Price', body: 'What would forty cost?' });
  expect(await app.runFor('deal_slip')).toMatchObject([
    { preview: { text: 'Ann Lee waits for an answer from you.' }, action: { tasks: [{}] } },
  ]);
});

test('a meeting gets one recap from its notes; a hand-off holds its tasks back, and a recap that came ends the matter', async () => {
  const app = await startAgentApp();
  const model = await scriptAi(app, written);
  const meeting = { activityType: 'meeting', meetingStart: hoursAgo(2), meetingEnd: hoursAgo(1), status: 'done' };
  await app.store.put('contact', { id: 'bo', email: 'bo@other.example' });
  await app.store.put('activity', { id: 'a1', ...meeting, subject: 'Demo', companyId: 'harlow', contactIds: ['ann'] });
  await app.store.put('activity', { id: 'a2', ...meeting, contactId: 'bo' });
  await app.store.put('note', { id: 'n1', companyId: 'harlow', text: 'They want ten.', aiNextSteps: ['Send the quote in 9 days'] });
  await app.store.put('note', { id: 'n2', entityType: 'contact', entityId: 'bo', text: 'Fine.' });
  await app.receive('before', 30, { subject: 'Recap' });
  await app.receive('next', 0.5, { subject: 'Accepted: Follow-up call' });
  await app.receive('after', 0.5, { subject: 'Recap of today', from: 'bo@other.example', addr: 'bo@other.example' });
  const found = await app.runFor('after_meeting');
  const tasks = [{ subject: 'Send the quote in 9 days', date: dayFrom(Date.parse(meeting.meetingEnd), 9) }];
  expect(found).toMatchObject([{ preview: { to: 'ann@harlow.example', subject: 'Recap: Demo' }, action: { tasks } }]);
  expect(model.asked.at(-1)?.prompt).toContain('Next step: Send the quote');
  expect(await approve(app, found[0])).toMatchObject({ handoff: true });
  expect(app.store.count('activity')).toBe(2);

  // The user writes it by hand after all: what came out of the meeting is still to be done.
  const date = new Date(app.now() + 1000).toISOString();
  await app.receive('own', 0, { dir: 'out', subject: 'Recap of today', addr: 'ann@harlow.example', to: 'ann@harlow.example', date });
  const waiting = async () => (await app.use(proposals).pending()).map(({ title }) => title);
  await expect.poll(waiting).toEqual(['Add the next steps of Demo']);
  await expect.poll(() => app.store.get('email_send', found[0]?.action?.draftId ?? '')?.status).toBe('discarded');
  expect(await approve(app, found[0])).toMatchObject({ ok: true, note: '1 task added' });
});

test('whom the user wrote to since a meeting needs no plain thank-you', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  const times = { meetingStart: hoursAgo(6), meetingEnd: hoursAgo(5) };
  await app.store.put('activity', { id: 'a1', activityType: 'meeting', ...times, companyId: 'harlow', contactIds: ['ann'] });
  const sent = { dir: 'out', from: 'elin@quill.example', to: 'ann@harlow.example', subject: 'Great to see you' };
  await app.receive('own', 3, sent);
  expect(await app.runFor('after_meeting')).toEqual([]);
  await app.store.remove('email', 'own');
  expect(await app.runFor('after_meeting')).toMatchObject([{ preview: { to: 'ann@harlow.example' } }]);
  await app.receive('later', 0, { ...sent, date: new Date(app.now() + 1000).toISOString() });
  await expect.poll(() => app.use(proposals).pending()).toEqual([]);
});

test('a recap goes to nobody who declined the meeting', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  const guests = ['ann@harlow.example', 'Bo@harlow.example'].map((email) => ({ email, name: '' }));
  const [startsAt, endsAt] = [hoursAgo(5), hoursAgo(4)];
  const onCalendar = { via: 'google' as const, rec: { type: 'company', id: 'harlow' }, startsAt, endsAt };
  await app.store.put('meeting', {
    id: 'm',
    subject: 'Demo',
    ...onCalendar,
    attendees: [guests[0]!, { ...guests[1]!, response: 'declined' }],
  });
  const logged = {
    activityType: 'meeting',
    subject: 'Demo',
    meetingStart: startsAt,
    meetingEnd: endsAt,
    companyId: 'harlow',
    attendees: guests,
  };
  await app.store.put('activity', { id: 'a', ...logged });
  expect(await app.runFor('after_meeting')).toMatchObject([{ preview: { to: 'ann@harlow.example' } }]);
});

test('a meeting with a partner has its recap, also when the agents look at that account alone', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.store.put('partner', { id: 'vale', name: 'Vale Advisers' });
  await app.store.put('contact', { id: 'bo', firstName: 'Bo', email: 'bo@vale.example', partnerId: 'vale' });
  const times = { meetingStart: hoursAgo(2), meetingEnd: hoursAgo(1) };
  await app.store.put('activity', {
    id: 'a',
    activityType: 'meeting',
    subject: 'Plan',
    status: 'done',
    companyId: 'vale',
    contactIds: ['bo'],
    ...times,
  });
  await app.store.put('note', { id: 'n', entityType: 'partner', entityId: 'vale', companyId: 'vale', text: 'They bring two customers.' });
  await app.api(runOnAccount, { type: 'company', id: 'vale' });
  expect(await app.use(proposals).pending()).toMatchObject([
    { entityType: 'partner', who: 'Vale Advisers', preview: { to: 'bo@vale.example', subject: 'Recap: Plan' } },
  ]);
});

test('each meeting of a day has a recap for its own people, and one that was not held has none', async () => {
  const app = await startAgentApp();
  const model = await scriptAi(app, written);
  await app.store.put('contact', { id: 'bo', email: 'bo@other.example' });
  for (const [id, who, end] of [
    ['first', 'ann', 2],
    ['second', 'bo', 1],
  ] as const) {
    const times = { meetingStart: hoursAgo(end + 0.5), meetingEnd: hoursAgo(end) };
    const meeting = { id, activityType: 'meeting', subject: id, status: 'done', companyId: 'harlow', contactIds: [who], ...times };
    await app.store.put('activity', meeting);
    await app.store.put('note', {
      id: `of ${id}`,
      companyId: 'harlow',
      activityId: id,
      text: `Said in the ${id}.`,
      aiNextSteps: [`After ${id}`],
    });
  }
  expect(await app.runFor('after_meeting')).toMatchObject([{ preview: { to: 'ann@harlow.example', subject: 'Recap: first' } }]);
  expect(model.asked.at(-1)?.prompt).not.toContain('Next step: After second');
  await app.store.patch('activity', 'first', { status: 'cancelled', outcome: 'not_held' });
  await expect.poll(() => app.use(proposals).pending()).toEqual([]);
  expect(await app.runFor('after_meeting')).toMatchObject([{ preview: { to: 'bo@other.example', subject: 'Recap: second' } }]);
});

test('what was declined is not proposed again once its person is merged into another record', async () => {
  const app = await startAgentApp();
  const about = { entityType: 'contact', entityId: 'ann' };
  const { id } = await app.use(proposals).propose({ ...about, kind: 'qvl.field_update', title: '', stamp: 'fact:ann:jobTitle:cfo' });
  await app.use(proposals).resolve(id, 'skip');
  await app.store.put('contact', { id: 'ann2', firstName: 'Ann', email: 'ann@harlow.example' });
  await app.use(merges).merge({ type: 'contact', keepId: 'ann2', mergeIds: ['ann'] });
  await expect.poll(() => app.use(proposals).seen('fact:ann2:jobTitle:cfo')).toBe(true);
});

test('a weak step is rewritten as a test while it is live, and the test is called when it can be', async () => {
  const totals = { n: 300, openRate: 0.5, clickRate: 0.1 };
  const analytics = {
    ok: true,
    totals,
    abTests: [] as object[],
    sequences: [{ seqId: 's', steps: [{ ...totals, step: 1, matureN: 300, openRate: 0.1 }] }],
  };
  const app = await startAgentApp({ routes: [answering('GET', '/api/email/analytics', () => analytics)] });
  await scriptAi(app, { json: { subject: 'Better', opening: 'New.' } });
  await app.store.put('followup', { id: 't', name: 'Hello', subject: 'Bad', body: '<p>Hi Ann,</p><p>Old.</p>' });
  await app.store.put('sequence', { id: 's', name: 'Cold', steps: [{ stepNum: 1, followupId: 't' }] });
  await app.store.put('scheduled_email', { id: 'q', contactId: 'ann', sequenceId: 's', status: 'pending', dueAt: '2999-01-01' });
  const [tuned] = await app.runFor('tune');
  expect(await approve(app, tuned)).toMatchObject({ note: expect.stringMatching(/^A\/B test started on step 1 of "Cold"/) });
  const variant = app.store.get('followup', app.store.get('followup', 't')?.tunedTo ?? '');
  expect(variant).toMatchObject({ subject: 'Better', body: '<p>Hi Ann,</p><p>New.</p>', tunedFrom: 't' });

  const running = { ...app.store.get('sequence', 's')?.steps?.[0]?.ab, seqId: 's', seqName: 'Cold', step: 1, metric: 'reply', arms: [] };
  async function callAt(total: number, kind: string): Promise<Proposal | undefined> {
    analytics.abTests = [{ ...running, total, verdict: { kind, leader: 'B', text: 'So.' } }];
    return (await app.runFor('ab'))[0];
  }
  expect(await callAt(100, 'leader')).toBeUndefined();
  const draw = await callAt(240, 'no_difference');
  expect(draw?.action).toMatchObject({ winner: 'A' });
  await app.use(proposals).resolve(draw!.id, 'skip');
  expect(await callAt(299, 'no_difference')).toBeUndefined();
  const won = await callAt(300, 'winner');
  expect(won?.title).toMatch(/B wins on replies$/);
  expect(await approve(app, won)).toMatchObject({ followupId: variant?.id });
  const late = await callAt(400, 'winner');
  // Called by hand meanwhile, it is no longer asked about.
  expect(await app.use(proposals).isOvertaken(late!)).toBe('this test was already called');
  expect(await approve(app, late)).toEqual({ ok: false, error: 'this test was already called' });
});

test('the weak steps of a sequence that nobody is in are swapped, but for one that was given other words since, and one that is tested', async () => {
  const rates = { n: 50, openRate: 0.1, clickRate: 0 };
  const sequences = [{ seqId: 's', steps: [1, 2, 3, 4].map((step) => ({ ...rates, step, matureN: 50 })) }];
  const app = await startAgentApp({ routes: [answering('GET', '/api/email/analytics', () => ({ ok: true, totals: rates, sequences }))] });
  await scriptAi(app, { json: { subject: 'Better' } });
  for (const id of ['t1', 't2', 't3', 't4', 'own']) await app.store.put('followup', { id, subject: 'Bad' });
  const steps: Step[] = [1, 2, 3, 4].map((stepNum) => ({ stepNum, followupId: `t${stepNum}` }));
  await app.store.put('sequence', { id: 's', name: 'Cold', steps });
  const after = { subject: 'Better', opening: '' };
  const stale = await app.use(proposals).propose({
    kind: 'qvl.tune',
    job: 'tune',
    title: '',
    preview: { kind: 'tune', test: false, rewrites: [{ before: { subject: 'Older', opening: '' }, after }] },
    action: { type: 'tune', followupId: 't1', ...after, siblings: [] },
  });
  expect(await approve(app, stale)).toMatchObject({ ok: false });
  const note = expect.stringMatching(/saved with 1 more for the rest of the sequence; 2 steps of "Cold" use them for new enrollments$/);
  const [tuned] = await app.runFor('tune');
  await app.store.patch('sequence', 's', { steps: steps.with(2, { stepNum: 3, followupId: 'own' }) });
  await app.use(abTests).startTest({ seqId: 's', stepNum: 4, challengers: ['own'], metric: 'open' });
  expect(await approve(app, tuned)).toMatchObject({ note });
  expect(app.store.get('sequence', 's')?.steps).toMatchObject([
    { tunedFrom: 't1' },
    { tunedFrom: 't2' },
    { followupId: 'own' },
    { followupId: 't4' },
  ]);
});

test('who declined the rewrite of one step is still asked about another, once', async () => {
  const rates = { n: 50, openRate: 0.1, clickRate: 0 };
  const sequences = [{ seqId: 's', steps: [{ ...rates, step: 1, matureN: 50 }] }];
  const app = await startAgentApp({ routes: [answering('GET', '/api/email/analytics', () => ({ ok: true, totals: rates, sequences }))] });
  await scriptAi(app, { json: { subject: 'Better' } });
  for (const id of ['t1', 't2', 't3']) await app.store.put('followup', { id, subject: 'Bad' });
  const steps: Step[] = [1, 2, 3].map((stepNum) => ({ stepNum, followupId: `t${stepNum}` }));
  await app.store.put('sequence', { id: 's', name: 'Cold', steps });
  const asked = async (): Promise<unknown[]> => {
    const proposed = await app.runFor('tune');
    for (const { id } of proposed) await app.use(proposals).resolve(id, 'skip');
    return proposed.map(({ title }) => title);
  };
  expect(await asked()).toEqual(['Rewrite step 1 of "Cold"']);
  sequences[0]!.steps.push(...[2, 3].map((step) => ({ ...rates, step, matureN: 50 })));
  expect(await asked()).toEqual(['Rewrite step 2 of "Cold"']);
  expect(await asked()).toEqual([]);
});

test('new companies are found once a week, by the AI where no provider is connected', async () => {
  const companies = [
    { name: 'Harlow Ltd', domain: 'harlow.example' },
    { name: 'Birch', domain: 'birch.example' },
  ];
  const app = await startAgentApp({
    routes: [
      answering('POST', '/api/start/target-list/companies', () => ({ ok: false, error: 'No provider.' })),
      answering('POST', '/api/start/target-list/ai-companies', () => ({ ok: true, companies })),
      answering('POST', '/api/start/target-list/run', () => ({
        ok: true,
        parts: [{ ok: false, key: 'list', text: 'The disk is full' }],
        companyIds: [],
      })),
    ],
  });
  await scriptAi(app, { json: { keywords: ['seafood'] } });
  await app.store.put('opportunity', { id: 'o', companyId: 'harlow', stage: 'Closed Won' });
  const [found] = await app.runFor('icp');
  expect([found?.preview, await app.runFor('icp')]).toEqual([{ kind: 'companies', companies: [companies[1]] }, []]);
  expect(await approve(app, found)).toEqual({ ok: false, error: 'The disk is full' });
  app.now = () => Date.now() + 7 * DAY;
  expect(await app.runFor('icp')).toEqual([]);
});
