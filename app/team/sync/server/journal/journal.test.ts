import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { snapshots } from '#book/backup/server/door.ts';
import { features } from '#features.server.ts';
import { installIdentity } from '#frame/security/server/door.ts';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { convertLead } from '#book/leads/shared/convert.ts';
import { queueWorker, whyNoMail } from '#outreach/sequences/server/door.ts';
import { teamMail } from '#outreach/tracking/server/door.ts';
import { standing, type JournalEntry, type TeamEntry } from '../../shared/journal.ts';
import { adoptContact } from '../../shared/routes.ts';
import { teamJournal } from '../door.ts';
import { teamOn } from '../on-account.ts';
import { exchange, notedDown, startTeam } from '../../../../../services/cloud/testing-team.ts';
import { teamEvents } from '#team/organization/shared/routes.ts';
import { _tsJournalCall, eidOf, journal } from './journal.ts';

const entries = ({ store }: TestApp): JournalEntry[] => store.getAll('journal').toSorted((a, b) => a.seq - b.seq);
const written = async (app: TestApp): Promise<JournalEntry[]> => {
  await notedDown();
  return entries(app);
};
const kinds = (list: readonly TeamEntry[]): string[] => list.map(({ kind }) => kind);

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.use(installIdentity)._ensureInstallId();
  await app.saveConfig({ userEmail: ' Ann@Quill.example' });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await app.store.put('company', { id: 'Comp-life', companyName: 'Dentist', space: 'life' });
  await app.store.put('contact', { id: 'Contact-1', name: 'Dee Olsen', email: 'dee@harbor.example', companyId: 'Comp-1' });
  return app;
}

test('what happens on a work account is journalled once, with what its readers need', async () => {
  const app = await start();
  const { store } = app;
  await store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-1', stage: 'Qualified', amount: 5000 });
  await store.patch('opportunity', 'Opp-1', { amount: 6000 });
  await store.patch('opportunity', 'Opp-1', { stage: 'Closed Won' });
  await store.put('activity', { id: 'Act-1', activityType: 'Call', subject: 'Check-in', status: 'open', companyId: 'Comp-1' });
  await store.patch('activity', 'Act-1', { status: 'done', outcome: 'They buy' });
  await store.put('note', { id: 'Note-1', entityType: 'contact', entityId: 'Contact-1', text: 'Wants a quote', noteType: 'meeting' });
  const all = await written(app);
  expect(kinds(all)).toEqual(['contact_new', 'opp_new', 'stage_change', 'activity', 'note']);
  expect(all).toMatchObject([
    { authorEmail: 'ann@quill.example', entityRef: { name: 'Dee Olsen', email: 'dee@harbor.example', company: 'Harbor' }, pushedAt: '' },
    { payload: { stage: 'Qualified', amount: 5000 } },
    { payload: { from: 'Qualified', to: 'Closed Won', amount: 6000 }, companyId: 'Comp-1' },
    { payload: { activityType: 'Call', subject: 'Check-in', outcome: 'They buy' } },
    { payload: { body: 'Wants a quote' } },
  ]);
  await store.patch('note', 'Note-1', { aiEvaluation: 'They are ready' });
  const [retract, again] = (await written(app)).slice(-2);
  expect([retract?.payload['eids'], again?.payload['aiEvaluation']]).toEqual([[all[4]?.eid], 'They are ready']);
  await store.remove('note', 'Note-1');
  expect((await written(app)).at(-1)).toMatchObject({ kind: 'note_retract', payload: { eids: expect.arrayContaining([again?.eid]) } });
  expect(new Set(entries(app).map(({ eid }) => eid)).size).toBe(entries(app).length);
  expect([7, 1_234_567].map((seq) => eidOf('inst_a', seq))).toEqual(['inst_a:000007', 'inst_a:1234567']);
});

test('a deal that was begun before its account was chosen is told once, when it has one', async () => {
  const app = await start();
  const { store } = app;
  const before = (await written(app)).length;
  await store.put('opportunity', { id: 'Opp-1', name: 'New Opportunity', stage: 'Prospecting' });
  await store.patch('opportunity', 'Opp-1', { name: 'Vaccine room', stage: 'Negotiation', amount: 40_000 });
  await store.patch('opportunity', 'Opp-1', { companyId: 'Comp-1' });
  await written(app);
  await store.patch('opportunity', 'Opp-1', { companyId: '' });
  await store.patch('opportunity', 'Opp-1', { companyId: 'Comp-1' });
  const told = {
    kind: 'opp_new',
    entityRef: { name: 'Vaccine room', company: 'Harbor' },
    payload: { stage: 'Negotiation', amount: 40_000 },
  };
  expect((await written(app)).slice(before)).toMatchObject([told]);
});

test('what a colleague finds the account for is still told as its maker’s', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ann.store.put('lead', { id: 'Lead-1', name: 'Ida Roe', email: 'ida@harbor.example', company: 'Harbor' });
  await ann.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', stage: 'Prospecting' });
  await exchange(ann, ben);
  expect(await ben.api(convertLead, { leadId: 'Lead-1' })).toMatchObject({ ok: true });
  await ben.store.patch('opportunity', 'Opp-1', { companyId: ben.store.getAll('company')[0]!.id });
  await exchange(ben, ann);
  const told = await Promise.all([ann, ben].map(written));
  expect(told.map((list) => kinds(list).toSorted())).toEqual([
    ['lead_new', 'opp_new'],
    ['contact_new', 'lead_converted'],
  ]);
});

test('nothing of a personal account, of one kept to oneself or of a colleague’s work is journalled', async () => {
  const app = await start();
  const { store } = app;
  await store.put('company', { id: 'Comp-own', companyName: 'Idea', space: 'work', teamSyncOff: true });
  await store.put('company', { id: 'Comp-none', companyName: 'Secret', space: 'work', shareWith: 'none' });
  await store.put('partner', { id: 'Partner-own', name: 'Ally', space: 'work', teamSyncOff: true });
  for (const companyId of ['Comp-life', 'Comp-own', 'Comp-none', 'Partner-own', ''])
    await store.put('note', { id: `Note-${companyId}`, text: 'x', companyId });
  await store.put('note', { id: 'Note-theirs', text: 'x', companyId: 'Comp-1' }, { actor: 'sync' });
  // On an account that the team has, too.
  await store.put('opportunity', { id: 'Opp-own', name: 'Quiet', companyId: 'Comp-1', stage: 'Qualified', teamSyncOff: true });
  await store.patch('opportunity', 'Opp-own', { stage: 'Closed Won' });
  await store.put('contact', { id: 'Contact-own', email: 'quiet@harbor.example', companyId: 'Comp-1', teamSyncOff: true });
  const before = (await written(app)).length;
  const { _tsJournalEmailOut } = app.use(teamMail);
  const mail = { subject: 'Hello', via: 'smtp', to: [' Dee@Harbor.example', 'b@x.example'], contactId: 'Contact-1' };
  await _tsJournalEmailOut(mail);
  await _tsJournalEmailOut({ ...mail, to: ['', ''] });
  await _tsJournalEmailOut({ ...mail, contactId: 'Contact-own' });
  await _tsJournalEmailOut({ ...mail, entityType: 'opportunity', entityId: 'Opp-own' });
  // A call with somebody who is kept to oneself tells as much of them as a note.
  await store.put('activity', { id: 'Act-own', activityType: 'call', status: 'open', contactId: 'Contact-own', companyId: 'Comp-1' });
  const call = { companyId: 'Comp-1', activityId: 'Act-own', title: 'Call', summary: 'They look for another job' };
  await _tsJournalCall(app, await store.put('transcript', { id: 'Call-own', ...call }));
  await _tsJournalEmailOut({ ...mail, contactId: '', entityType: 'company', entityId: 'Comp-life' });
  const [sent, ...more] = entries(app).slice(before);
  expect(sent).toMatchObject({
    kind: 'email_out',
    entityRef: { email: 'dee@harbor.example' },
    payload: { recipients: 2, subject: 'Hello' },
  });
  expect([kinds(entries(app)), more]).toEqual([['contact_new', 'email_out'], []]);
});

test('the hub gathers what each install journalled, sealed on the way; an account’s own audience holds for its news', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'hub@quill.example']);
  const [ann, ben, hub] = team.installs;
  await hub.saveConfig({ orgSyncHub: true });
  await ann.saveConfig(({ recSync }) => ({ recSync: { ...recSync, hubInst: hub.loadConfig().installId! } }));
  for (const [id, companyName, shareWith] of [
    ['Comp-1', 'Harbor', ''],
    ['Comp-2', 'Marsvik', hub.loadConfig().installId!],
  ] as const) {
    await ann.store.put('company', { id, companyName, space: 'work', shareWith });
    await ann.store.put('contact', { id: `Contact-${id}`, name: 'Dee Olsen', email: `dee@${id}.example`, companyId: id, phone: '555' });
  }
  await ann.store.put('note', { id: 'Note-kept', text: 'Kept a moment later', companyId: 'Comp-1' });
  await written(ann);
  await ann.store.patch('note', 'Note-kept', { teamSyncOff: true });
  expect(await ann.use(teamJournal).push()).toEqual({ ok: true, pushed: 2 });
  expect(await ann.use(teamJournal).push()).toEqual({ ok: true, pushed: 0 });
  expect(team.cloud.db.prepare('SELECT group_concat(ct) FROM transport_team').pluck().get()).not.toMatch(/Dee Olsen|Harbor/);
  expect(await hub.use(teamJournal).pullAsHub()).toEqual({ ok: true, applied: 2, undecryptable: 0 });
  expect(await ben.use(teamJournal).pullAsHub()).toMatchObject({ ok: false, skipped: expect.any(String) });
  expect(await ben.use(teamJournal)._tsCorpCycle()).toEqual({ ok: true, applied: 1, undecryptable: 0 });

  await ben.store.put('company', { id: 'Comp-b', companyName: 'harbor' });
  const { news, teammates } = await teamOn(ben, tableName('company'), 'Comp-b');
  expect([news, teammates]).toMatchObject([[{ kind: 'contact_new', who: 'Ann' }], [{ label: 'Ann', isFollowed: true }, { label: 'Hub' }]]);
  const adopt = { eid: news[0]!.eid };
  expect(await ben.api(adoptContact, adopt)).toMatchObject({ created: true });
  expect(await ben.api(adoptContact, adopt)).toMatchObject({ filled: false });
  expect(ben.store.getAll('contact')).toMatchObject([{ name: 'Dee Olsen', companyId: 'Comp-b', phone: '555' }]);

  await ann.store.put('note', { id: 'Note-1', text: 'Not for the team', companyId: 'Comp-1' });
  await written(ann);
  await ann.store.remove('note', 'Note-1');
  await written(ann);
  await ann.use(teamJournal).push();
  expect(await ben.use(teamJournal)._tsCorpCycle()).toMatchObject({ applied: 2 });
  expect(await ben.api(teamEvents, {})).toMatchObject({ events: [{ kind: 'contact_new' }] });
});

test('a colleague’s contact joins the account of that name, be it a partner; who works elsewhere by the user’s records stays there', async () => {
  const app = await start();
  const { store } = app;
  await store.put('partner', { id: 'Partner-1', name: 'Ally', space: 'work' });
  await store.put('contact', { id: 'Contact-kim', name: 'Kim', email: 'kim@ally.example', partnerId: 'Partner-1', company: 'Ally' });
  const entry = { installId: 'inst_b', authorEmail: 'ben@quill.example', kind: 'contact_new', t: 1, payload: { phone: '555' } } as const;
  for (const [name, company] of [
    ['Kim', 'Harbor'],
    ['Pat', 'Ally'],
  ] as const) {
    const entityRef = { name, email: `${name.toLowerCase()}@ally.example`, company };
    await store.put('corp_journal', { ...entry, id: name, eid: name, account: company.toLowerCase(), entityRef } as unknown as TeamEntry);
    await app.api(adoptContact, { eid: name });
  }
  const adopted = store.getAll('contact').filter(({ phone }) => phone === '555');
  expect(adopted.map(({ name, partnerId, companyId }) => [name, partnerId, companyId])).toEqual([
    ['Kim', 'Partner-1', undefined],
    ['Pat', 'Partner-1', undefined],
  ]);
});

test('work on an account is told to those who have it, and on others to whom the user usually shares with', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cy@quill.example']);
  const [ann, ben, cy] = team.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work', shareWith: ben.loadConfig().installId! });
  await exchange(ann, ben);
  await ben.saveConfig(({ recSync }) => ({ recSync: { ...recSync, defaultAud: 'none' } }));
  await ben.store.put('company', { id: 'Comp-b', companyName: 'Marsvik', space: 'work' });
  for (const companyId of ['Comp-1', 'Comp-b']) await ben.store.put('note', { id: `Note-${companyId}`, text: 'Their margin', companyId });
  await written(ben);
  expect(await ben.use(teamJournal).push()).toEqual({ ok: true, pushed: 2 });
  expect(await ann.use(teamJournal)._tsCorpCycle()).toMatchObject({ applied: 1 });
  expect(await cy.use(teamJournal)._tsCorpCycle()).toMatchObject({ applied: 0, undecryptable: 0 });
});

test('a note that is deleted goes from whoever was told of it, also where they have its account no more', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cy@quill.example']);
  const [ann, ben, cy] = team.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work', shareWith: 'org' });
  await cy.store.put('company', { id: 'Comp-c', companyName: 'Harbor' });
  const toldAfter = async (): Promise<string[]> => {
    await written(ann);
    await ann.use(teamJournal).push();
    await cy.use(teamJournal)._tsCorpCycle();
    return (await teamOn(cy, tableName('company'), 'Comp-c')).news.map(({ kind }) => kind);
  };
  for (const [id, shareWith] of [
    ['Note-1', ben.loadConfig().installId!],
    ['Note-2', 'none'],
  ] as const) {
    await ann.store.patch('company', 'Comp-1', { shareWith: 'org' });
    await ann.store.put('note', { id, text: 'Their margin', companyId: 'Comp-1' });
    expect(await toldAfter()).toContain('note');
    await ann.store.patch('company', 'Comp-1', { shareWith });
    await ann.store.remove('note', id);
    expect(await toldAfter()).not.toContain('note');
  }
});

test('a call is told with what was written of it, and no more once it is deleted', async () => {
  const app = await start();
  const { store } = app;
  const done = { status: 'done', companyId: 'Comp-1' };
  await store.put('activity', { id: 'Call', activityType: 'call', subject: 'Call', notes: 'They want 12 loggers', ...done });
  await store.put('activity', {
    id: 'Visit',
    activityType: 'onsite',
    outcome: 'held',
    notes: 'Join the video call',
    icsUid: 'u1',
    ...done,
  });
  await store.put('activity', { id: 'Task', activityType: 'task', notes: 'Ask Kim first', ...done });
  const told = (await written(app)).filter(({ kind }) => kind === 'activity');
  expect(told.map(({ payload }) => payload['outcome'])).toEqual(['They want 12 loggers', '', '']);
  await store.remove('activity', 'Call');
  expect(standing(await written(app)).slice(1)).toEqual(told.slice(1));
});

test('an account’s page tells what colleagues did there under an earlier name, be it a partner', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ann.store.put('partner', { id: 'Partner-1', name: 'Ally', space: 'work' });
  await exchange(ann, ben);
  await ben.store.put('note', { id: 'Note-1', text: 'They buy', companyId: 'Comp-1' });
  await ben.store.put('note', { id: 'Note-2', text: 'They sell', entityType: 'partner', entityId: 'Partner-1' });
  await written(ben);
  // News leaves every hour.
  await ann.store.patch('company', 'Comp-1', { companyName: 'Harbor Freight', name: 'Harbor Freight' });
  await exchange(ann, ben);
  await ben.use(teamJournal).push();
  await ann.use(teamJournal)._tsCorpCycle();
  await ann.store.patch('partner', 'Partner-1', { name: 'Ally & Co.' });
  await written(ann);
  for (const [type, id] of [['company', 'Comp-1'] as const, ['partner', 'Partner-1'] as const])
    expect((await teamOn(ann, tableName(type), id)).news).toMatchObject([{ kind: 'note', who: 'Ben' }]);
});

test('an opt-out that one install records stops the other’s queued mail, also to somebody who comes on file later', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example'], {});
  const [ann, ben] = team.installs;
  const email = 'dee@harbor.example';
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ann.store.put('contact', { id: 'Contact-1', email, companyId: 'Comp-1' });
  await ben.store.put('contact', { id: 'Contact-b', email: 'Dee@Harbor.example' });
  const dueAt = new Date(Date.now() - 1000).toISOString();
  await ben.store.put('scheduled_email', { id: 'Mail-1', contactId: 'Contact-b', subject: 'Hi', body: 'Hi', status: 'pending', dueAt });
  // He met them at a fair as well, and they are coming to his dinner.
  await ben.store.put('lead', { id: 'Lead-b', email });
  await ben.store.put('lead', { id: 'Guest-b', email, eventId: 'dinner', status: 'registered' });
  await ann.store.patch('contact', 'Contact-1', { status: 'opt-out' });
  await written(ann);
  await ben.use(queueWorker).processScheduledEmails();
  expect(ben.store.get('contact', 'Contact-b')).toMatchObject({ status: 'opt-out' });
  expect(ben.store.get('scheduled_email', 'Mail-1')).toMatchObject({ status: 'cancelled' });
  expect(ben.store.get('lead', 'Lead-b')).toMatchObject({ status: 'opt-out' });
  expect(ben.store.get('lead', 'Guest-b')).toMatchObject({ status: 'registered', unsubscribed: true });
  for (const id of ['Contact-b', 'Lead-b', 'Guest-b']) await ben.store.remove(id === 'Contact-b' ? 'contact' : 'lead', id);
  // A list may bring the same person in twice at once.
  await Promise.all(['Contact-late', 'Contact-twice'].map((id) => ben.store.put('contact', { id, email })));
  await ben.store.put('contact', { id: 'Contact-allowed', email, erasedAllowed: new Date().toISOString() });
  await written(ben);
  expect(ben.store.get('contact', 'Contact-allowed')).not.toHaveProperty('status');
  for (const id of ['Contact-late', 'Contact-twice']) expect(ben.store.get('contact', id)).toMatchObject({ status: 'opt-out' });

  // Once the user allows them again, that holds for whoever comes with their address later, such as the guest of another evening.
  await ben.api(updateStatus, { email, status: '', contactId: 'Contact-late', liftOptOut: true });
  await expect.poll(() => whyNoMail(ben, email)).toBe('');
  await ben.store.put('lead', { id: 'Guest-late', email, eventId: 'lunch', status: 'registered' });
  await written(ben);
  expect(await whyNoMail(ben, email)).toBe('');
  expect(ben.use(journal)._tsIdentGet().email).toBe('ben@quill.example');
});

test('an opt-out that is taken back at once does not return with what the organization was told of it', async () => {
  await using team = await startTeam(['ann@quill.example'], {});
  const [ann] = team.installs;
  const who = { email: 'dee@harbor.example', contactId: 'Contact-1' };
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ann.store.put('contact', { id: who.contactId, email: who.email, companyId: 'Comp-1' });
  await ann.api(updateStatus, { ...who, status: 'opt-out' });
  await written(ann);
  await ann.api(updateStatus, { ...who, status: '', liftOptOut: true });
  await ann.use(queueWorker).processScheduledEmails();
  expect(ann.store.count('org_stop')).toBe(1);
  expect(await whyNoMail(ann, who.email)).toBe('');
});

test('an opt-out also holds for who had left or whose mail came back, at colleagues too, once they can be reached again', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example'], {});
  const [ann, ben] = team.installs;
  const statuses = ['inactive', 'bounced'];
  const mailOf = (status: string): string => `${status}@harbor.example`;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  for (const status of statuses) {
    for (const { store } of [ann, ben]) await store.put('contact', { id: status, email: mailOf(status), companyId: 'Comp-1', status });
    await ann.store.patch('contact', status, { status: 'opt-out' });
  }
  await written(ann);
  await ben.use(queueWorker).processScheduledEmails();
  for (const status of statuses) {
    expect(ben.store.get('contact', status)).toMatchObject({ status });
    await ben.api(updateStatus, { email: mailOf(status), contactId: status, status: 'active' });
    expect(await whyNoMail(ben, mailOf(status))).not.toBe('');
  }
});

test('a colleague’s “allowed again” that arrives late lifts no opt-out that was made after it', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  const email = 'dee@harbor.example';
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ann.store.put('contact', { id: 'Contact-1', email, companyId: 'Comp-1', status: 'opt-out' });
  await exchange(ann, ben);
  await ann.api(updateStatus, { email, contactId: 'Contact-1', status: '', liftOptOut: true });
  // She registers for his dinner, and then says that she wants no mail.
  await ben.store.put('lead', { id: 'Guest-b', email, eventId: 'dinner', companyId: 'Comp-1', status: 'registered' });
  await written(ben);
  await ben.store.patch('lead', 'Guest-b', { unsubscribed: false });
  await new Promise((resolve) => setTimeout(resolve, 5));
  await ben.store.patch('lead', 'Guest-b', { unsubscribed: true });
  await written(ben);
  await ben.use(queueWorker).processScheduledEmails();
  await exchange(ann, ben);
  await written(ben);
  expect(ben.store.get('lead', 'Guest-b')).toMatchObject({ unsubscribed: true });
  for (const app of [ann, ben]) {
    await app.use(queueWorker).processScheduledEmails();
    expect(await whyNoMail(app, email)).not.toBe('');
    expect(app.store.get('contact', 'Contact-1')).toMatchObject({ status: 'opt-out' });
  }
});

test('the backup of a member holds nothing of what the team told', async () => {
  const app = await start();
  await app.store.put(tableName('corp_journal'), { id: 'inst_b:1', kind: 'note', payload: { body: 'Theirs' } });
  await app.saveConfig({ orgSyncOrgId: 'harbor', orgSyncKey: Buffer.alloc(32).toString('base64') });
  const { removed } = await app.use(snapshots).write(app.loadConfig(), join(app.dataDir, 'member.zip'));
  expect(removed).toMatchObject({ corp_journal: 1 });
});
