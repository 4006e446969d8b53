import { expect, test } from 'vitest';
import { chatGate, proposals } from '#ai/agents/server/door.ts';
import type { ToolInput } from '#ai/tools/shared/tool.ts';
import { hoursAgo, startAgentApp, type AgentApp } from '../../../../../tests/kit/agents.ts';
import { DAY, dayFrom } from '#ai/agents/shared/days.ts';
import { settleReply } from '#day/briefs/shared/reply-triage.ts';
import { dismissNeed, documentRead, needsOf, type NeedsPage } from '../../shared/needs.ts';

async function keysOn(app: AgentApp, type: NeedsPage, id: string): Promise<string[]> {
  const needs = await app.api(needsOf, { type, id });
  return needs.ok ? needs.items.map(({ key }) => key) : [needs.error];
}

test('a company’s page gathers the whole account, a person’s only their own', async () => {
  const app = await startAgentApp();
  const { store } = app;
  await store.put('contact', { id: 'bo', email: 'bo@harlow.example', companyId: 'harlow' });
  await store.put('opportunity', { id: 'soon', companyId: 'harlow', closeDate: dayFrom(Date.now(), 21) });
  await store.put('opportunity', { id: 'later', companyId: 'harlow', closeDate: dayFrom(Date.now(), 22) });
  await store.put('activity', { id: 'whenever', companyId: 'harlow', status: 'open' });
  await store.put('activity', { id: 'due', contactId: 'bo', status: 'open', dueDate: '2020-01-01' });
  await store.put('activity', { id: 'demo', contactId: 'ann', status: 'open', meetingStart: hoursAgo(-20) });
  await store.put('activity', { id: 'far', contactId: 'ann', status: 'open', meetingStart: hoursAgo(-60) });
  for (const [id, length, source] of [
    ['rfp', 400, ''],
    ['short', 399, ''],
    ['quote', 400, 'generated'],
  ] as const)
    await store.put('document', {
      id,
      entityType: 'company',
      entityId: 'harlow',
      filename: `${id}.pdf`,
      extractedText: 'x'.repeat(length),
      source,
    });
  await store.put('prospect_room', {
    id: 'z',
    entityId: 'harlow',
    roomToken: 't',
    activity: [{ kind: 'quote', requested: true, at: hoursAgo(1) }],
  });
  await app.receive('m1', 1, { subject: 'Price', body: 'How much?' });
  await app.receive('bulk', 1, { subject: 'News', mailClass: 'bulk' });
  const { id } = await app.use(proposals).propose({ kind: 'qvl.nudge', title: 'Check in', entityType: 'contact', entityId: 'bo' });
  const times = { kind: 'qvl.meeting_reply', title: 'Offer times', entityType: 'contact', entityId: 'ann', payload: { askedAt: 1 } };
  await app.use(proposals).propose(times);

  const all = [
    `draft|${id}`,
    'reply|m1',
    expect.stringMatching(/^quote\|z\|\d{4}-/),
    'meeting|demo',
    'deal|soon',
    'task|due',
    'task|whenever',
    'doc|rfp',
  ];
  expect(await keysOn(app, 'company', 'harlow')).toEqual(all);
  expect(await keysOn(app, 'contact', 'ann')).toEqual(['reply|m1', 'meeting|demo']);
  // Also what came from another address of theirs.
  await store.patch('contact', 'ann', { email: 'ann@new.example', altEmail: store.get('contact', 'ann')?.email });
  expect(await keysOn(app, 'contact', 'ann')).toEqual(['reply|m1', 'meeting|demo']);
  // But not what came from one that was only guessed: it is somebody else's.
  const guessed = { address: 'ann@harlow.example', convention: 'first' };
  await store.patch('contact', 'bo', { emailCandidates: [guessed] });
  expect(await keysOn(app, 'contact', 'bo')).not.toContain('reply|m1');
  expect(await keysOn(app, 'lead', 'nobody')).toEqual(['no such lead']);

  await app.api(settleReply, { action: 'done', id: 'm1' });
  await app.api(dismissNeed, { key: 'doc|rfp' });
  expect(store.get('document', 'rfp')?.enrichSkipped).toBeTruthy();
  await app.api(dismissNeed, { key: 'doc|rfp', undo: true });
  expect(await keysOn(app, 'company', 'harlow')).toEqual(all.toSpliced(1, 1));
  await app.api(documentRead, { docId: 'rfp' });
  expect(await keysOn(app, 'company', 'harlow')).not.toContain('doc|rfp');
});

test('what the chat asked for tells on the record’s page what it would do', async () => {
  const app = await startAgentApp();
  const hold = (tool: string, input: ToolInput) => app.use(chatGate).hold(tool, input, 'company', 'harlow', { prompt: 'Tidy up' });
  await hold('submit_support_ticket', { subject: 'Slow' });
  await hold('delete_record', { entity_type: 'contact', entity_id: 'ann' });
  const details = ['Asked for in the chat · it deletes the contact Ann Lee', 'Asked for in the chat: “Tidy up”'];
  expect(await app.api(needsOf, { type: 'company', id: 'harlow' })).toMatchObject({ items: details.map((detail) => ({ detail })) });
});

test('a document of a person is offered where they have an account that its facts can go to', async () => {
  const app = await startAgentApp();
  await app.store.put('contact', { id: 'gil', firstName: 'Gil' });
  const paper = { entityType: 'contact', filename: 'loan.pdf', extractedText: 'x'.repeat(400) };
  for (const entityId of ['ann', 'gil']) await app.store.put('document', { id: `of-${entityId}`, entityId, ...paper });
  expect([await keysOn(app, 'contact', 'ann'), await keysOn(app, 'contact', 'gil')]).toEqual([['doc|of-ann'], []]);
});

test('a task that was given to a colleague says so', async () => {
  const app = await startAgentApp();
  await app.store.put('activity', { id: 'ask', companyId: 'harlow', activityType: 'task', status: 'open', assignee: 'Lena Vogt' });
  const answer = await app.api(needsOf, { type: 'company', id: 'harlow' });
  expect(answer).toMatchObject({ items: [{ detail: 'No due date · for Lena Vogt' }] });
});

test('a meeting that a calendar holds too stands once, and so does a task that has a time', async () => {
  const app = await startAgentApp();
  const [meetingStart, startsAt] = [hoursAgo(-20), hoursAgo(-20)];
  const about = { companyId: 'harlow', status: 'open', meetingStart };
  await app.store.put('activity', { id: 'demo', activityType: 'meeting', subject: 'Demo', ...about });
  await app.store.put('activity', { id: 'ring', activityType: 'task', subject: 'Ring Ann', ...about, meetingStart: hoursAgo(-3) });
  const rec = { type: 'company', id: 'harlow', name: 'Harlow' };
  await app.store.put('meeting', { id: 'cal_1', source: 'outlook', subject: 'Demo', startsAt, rec });
  expect(await keysOn(app, 'company', 'harlow')).toEqual(['meeting|demo', 'task|ring']);
});

test('a deal cleared on the company is gone on the deal too, and is back with Undo or after a week', async () => {
  const app = await startAgentApp();
  const [one = '', two = ''] = ['a', 'b'].map((end) => 'o'.repeat(100) + end);
  for (const id of [one, two]) await app.store.put('opportunity', { id, companyId: 'harlow', closeDate: dayFrom(Date.now(), 3) });
  for (const id of [one, two]) await app.api(dismissNeed, { key: `deal|${id}` });
  expect(await app.api(needsOf, { type: 'company', id: 'harlow' })).toEqual({ ok: true, items: [], count: 0, cleared: 2 });
  await app.api(dismissNeed, { key: `deal|${two}`, undo: true });
  expect([await keysOn(app, 'opportunity', one), await keysOn(app, 'opportunity', two)]).toEqual([[], [`deal|${two}`]]);
  app.now = () => Date.now() + 7 * DAY + 1000;
  expect(await keysOn(app, 'opportunity', one)).toHaveLength(1);
  for (const key of ['deal', '|x']) expect(await app.api(dismissNeed, { key })).toMatchObject({ error: 'which row?' });
});
