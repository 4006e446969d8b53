import { afterEach, beforeEach, expect, test } from 'vitest';
import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { callAppTool } from '#ai/mcp/shared/app-tools.ts';
import { ToolRefusal } from '#ai/tools/server/door.ts';
import { inputOf } from '#ai/tools/shared/tool.ts';
import { sendDraft, type DraftSent } from '#day/briefs/shared/send-draft.ts';
import { contactMerge } from '#book/contacts/shared/merge.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { features } from '#features.server.ts';
import { dayFrom } from '../shared/days.ts';
import type { Proposal, Wish } from '../shared/proposal.ts';
import { actOnProposal, approveProposals, draftFromOutside, proposalQueue, type OutsideDraft } from '../shared/queue-routes.ts';
import { agentStatus } from '../shared/runs.ts';
import { settleClaims } from './carry-out.ts';
import { chatGate, proposals, type Proposals } from './door.ts';

const day = 86_400_000;
let app: TestApp;
let queue: Proposals;
let sent: string[];
let mailbox: DraftSent | { ok: false; error: string };

const sender: ServerFeature = {
  routes: [answer(sendDraft, { id: z.string() }, ({ id }) => (sent.push(id), mailbox))],
  aiTools: [{ name: 'log_email_send', description: '', input_schema: inputOf(), run: () => Promise.reject(new ToolRefusal('Not sent.')) }],
};
const others = features.map((one) => ({ ...one, routes: one.routes?.filter(({ path }) => path !== sendDraft.path) ?? [] }));

beforeEach(async () => {
  [sent, mailbox] = [[], { ok: true }];
  app = await startTestApp([...others, sender]);
  queue = app.use(proposals);
  await app.saveConfig({ qvl: { enabled: true } });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.test' });
});
afterEach(() => app.close());

const row = (id: string): Proposal => app.store.get('automation_pending', id) as Proposal;
const onAnn = { entityType: 'contact', entityId: 'ann' };
const field = (name: string): Wish => ({
  kind: 'qvl.field_update',
  title: name,
  ...onAnn,
  preview: { kind: 'field', field: name, before: '', after: 1 },
});

async function reply(draftId = 'd1'): Promise<string> {
  await app.store.put('email_send', { id: draftId, status: 'generated' });
  const preview = { kind: 'email', to: 'ann@harlow.test', subject: 'Hi', body: '' } as const;
  return (
    await queue.propose({
      kind: 'qvl.reply_draft',
      title: 'Reply',
      ...onAnn,
      preview,
      action: { type: 'send_draft', draftId },
      stamp: draftId,
    })
  ).id;
}

test('approved in two windows at once, a mail goes once and counts once', async () => {
  const id = await reply();
  const acts = await Promise.all([1, 2].map(() => app.api(actOnProposal, { verb: 'approve', id })));
  expect(acts.filter(({ ok }) => ok)).toHaveLength(1);
  expect(sent).toEqual(['d1']);
  expect(app.store.getAll('work_done')).toMatchObject([{ minutes: 6, how: 'approved', proposalId: id }]);
  expect(await app.api(proposalQueue, {})).toMatchObject({ pending: [], resolved: [{ id, status: 'ran', result: { note: 'sent' } }] });
  expect([await queue.seen('d1'), await queue.seen('d2')]).toEqual([true, false]);
});

test('a send that fails counts nothing, and one that is handed off waits for the composer', async () => {
  const [failing, handed] = [await reply('d1'), await reply('d2')];
  mailbox = { ok: false, error: 'The mailbox said no.' };
  expect(await queue.resolve(failing, 'approve')).toEqual(mailbox);
  expect(row(failing)).toMatchObject({ status: 'failed', error: 'The mailbox said no.' });
  expect(await app.api(proposalQueue, {})).toMatchObject({ unsent: [{ id: failing }] });
  await app.store.patch('email_send', 'd1', { status: 'superseded' });
  expect(await app.api(proposalQueue, {})).toMatchObject({ unsent: [] });
  mailbox = { ok: true, eml: true, to: '', subject: '', html: '', name: '' };
  expect(await app.api(approveProposals, { verb: 'bulk', ids: [handed] })).toMatchObject({ results: [{ ok: true, handoff: true }] });
  expect([row(handed).status, app.store.count('work_done')]).toEqual(['pending', 0]);
  expect(await queue.resolve(handed, 'edit')).toMatchObject({ note: 'sent from the composer' });
  expect(await app.api(approveProposals, { verb: 'bulk', ids: [handed] })).toMatchObject({ results: [{ ok: false, isSettled: true }] });
  expect(sent).toEqual(['d1', 'd2']);
  expect(app.store.get('email_send', 'd2')?.status).toBe('superseded');
});

test('what could not leave is sent on the next yes, as one that was approved', async () => {
  const id = await reply();
  mailbox = { ok: false, error: 'No connection.' };
  const approve = async () => app.api(approveProposals, { verb: 'bulk', ids: [id] });
  for (const _ of [1, 2]) expect(await approve()).toEqual({ ok: true, results: [{ id, handoff: false, ...mailbox }] });
  mailbox = { ok: true };
  expect(await approve()).toMatchObject({ results: [{ ok: true }] });
  expect(app.store.getAll('work_done')).toMatchObject([{ proposalId: id, how: 'approved' }]);
  expect(await app.api(proposalQueue, {})).toMatchObject({ pending: [], unsent: [] });
});

test('a mail that could not leave brings its tasks once it has gone from the composer', async () => {
  await app.store.put('email_send', { id: 'd1', status: 'generated' });
  const tasks = [{ subject: 'Send the plans', date: '2030-01-02' }];
  const action = { type: 'after_meeting', draftId: 'd1', tasks, ...onAnn };
  const { id } = await queue.propose({ kind: 'qvl.after_meeting', title: 'After the meeting', ...onAnn, action });
  mailbox = { ok: false, error: 'The mailbox said no.' };
  await queue.resolve(id, 'approve');
  const made = (): unknown[] => app.store.getAll('activity').map(({ subject }) => subject);
  expect([made(), await app.api(agentStatus, {})]).toMatchObject([[], { pending: 1 }]);
  await app.use(sending).draftSent('d1');
  const { status, error } = row(id);
  expect([made(), status, error]).toEqual([['Send the plans'], 'ran', undefined]);
});

test('what a crash left claimed is settled by its draft', async () => {
  const ids = [await reply('gone'), await reply('kept'), (await queue.propose(field('phone'))).id];
  await app.store.patch('email_send', 'gone', { status: 'sent' });
  for (const id of ids) await app.store.patch('automation_pending', id, { claimedAt: '2020-01-01', how: 'approved' } as object);
  await settleClaims(app, '2021-01-01');
  expect(ids.map((id) => [row(id).status, row(id).claimedAt])).toEqual([
    ['ran', undefined],
    ['pending', undefined],
    ['failed', undefined],
  ]);
  expect(sent).toEqual([]);
});

test('only what would do the same is superseded; old rows and those of deleted records expire', async () => {
  const [first, second] = [await reply('d1'), await reply('d2')];
  await Promise.all([queue.propose(field('phone')), queue.propose(field('jobTitle'))]);
  expect([await queue.busy(field('phone')), await queue.busy(field('mobile'))]).toEqual([true, false]);
  const now = Date.now();
  app.now = () => now;
  for (const [id, age] of [
    ['week', 7 * day],
    ['older', 7 * day + 1000],
  ] as const)
    await app.store.put('automation_pending', { id, status: 'pending', at: new Date(now - age).toISOString() });
  expect(await queue.expire()).toBe(1);
  expect([row('week').status, row('older').status]).toEqual(['pending', 'expired']);
  expect(row(first)).toMatchObject({ status: 'superseded', supersededBy: second });
  expect(await queue.pending()).toHaveLength(3);
  await app.store.remove('contact', 'ann');
  expect(await queue.pending()).toEqual([]);
  expect(row(second)).toMatchObject({ status: 'expired', expiredReason: 'the record it was about was deleted' });
});

test('a standing rule runs a task by itself, but nothing built from a stranger’s words', async () => {
  await app.saveConfig({ qvl: { enabled: true, policies: { 'qvl.creator': 'auto', 'qvl.reply_draft': 'auto' } } });
  const action = { type: 'create_task', subject: 'Call', date: '2030-01-02', ...onAnn };
  const task = await queue.propose({ kind: 'qvl.creator', title: 'Task', action });
  expect([(await queue.execute(task.id, 'auto')).ok, (await queue.execute(await reply(), 'auto')).ok]).toEqual([true, false]);
  expect(app.store.getAll('activity')).toMatchObject([{ subject: 'Call', dueDate: '2030-01-02', contactId: 'ann', status: 'open' }]);
  // A deadline that moved takes its open task along.
  const moved = await queue.propose({ kind: 'qvl.creator', title: 'Task', action: { ...action, date: '2030-01-09' } });
  await queue.execute(moved.id, 'auto');
  expect(app.store.getAll('activity')).toMatchObject([{ dueDate: '2030-01-09' }]);
});

test('a task whose day passed while its proposal waited is due today', async () => {
  const task = { type: 'create_task', subject: 'Send the invite', date: dayFrom(Date.now()), ...onAnn };
  const { id } = await queue.propose({ kind: 'qvl.creator', title: 'Task', action: task });
  app.now = () => Date.now() + 3 * day;
  await queue.resolve(id, 'approve');
  expect(app.store.getAll('activity')).toMatchObject([{ subject: 'Send the invite', dueDate: dayFrom(app.now()) }]);
});

test('the chat’s outward calls wait, and an approved one that is refused has failed', async () => {
  const { hold } = app.use(chatGate);
  expect([await hold('search_records', {}, '', ''), await hold('share_record', { to: 'a' }, '', '')]).toEqual([null, null]);
  expect(await hold('log_email_send', { text: 'x'.repeat(300) }, 'contact', 'ann', { prompt: 'Log it' })).toMatch(/^NOT DONE YET/);
  await hold('share_record', { confirm: true, entity_type: 'contact', entity_id: 'ann', to: 'bo@elsewhere.test' }, 'contact', 'ann');
  expect(await queue.collapse()).toBe(0);
  const [held, shared] = await queue.pending();
  expect(shared?.why[0]).toBe('it shares the contact Ann Lee with bo@elsewhere.test');
  expect(held?.why).toEqual(['asked for in the chat: “Log it”', 'tool: log_email_send', expect.stringMatching(/^input: .{237}\.\.\.$/)]);
  expect(await queue.resolve(held!.id, 'approve')).toEqual({ ok: false, error: 'Not sent.' });
});

test('a record is not deleted on a late yes once it was merged with another, and who is gone keeps nobody from being enrolled', async () => {
  const { hold } = app.use(chatGate);
  const held = async (tool: string, input: object) => {
    await hold(tool, { ...input }, '', '');
    return (await queue.pending()).at(-1)!.id;
  };
  for (const id of ['Cont-spare1', 'Cont-spare2', 'Cont-kept'])
    await app.store.put('contact', { id, firstName: 'Tina', lastName: id, email: `${id}@x.test` });
  const merge = (fromId: string, intoId: string) => app.api(contactMerge, { fromId, intoId });

  const first = await held('delete_record', { entity_type: 'contact', entity_id: 'Cont-spare1' });
  await merge('Cont-spare1', 'Cont-kept');
  expect(await queue.resolve(first, 'approve')).toMatchObject({ ok: false });
  const second = await held('delete_record', { entity_type: 'contact', entity_id: 'Cont-kept' });
  await merge('Cont-spare2', 'Cont-kept');
  expect(await queue.resolve(second, 'approve')).toMatchObject({ ok: false });
  expect(app.store.get('contact', 'Cont-kept')).not.toBeNull();
  const third = await held('delete_record', { entity_type: 'contact', entity_id: 'Cont-kept' });

  await app.store.put('sequence', { id: 'seq', name: 'Hello', steps: [{ subject: 'Hi', body: 'Hello' }] } as never);
  const enrolment = await held('enroll_in_sequence', { contact_ids: ['ann', 'Cont-kept'], sequence: 'Hello' });
  expect(await queue.resolve(third, 'approve')).toMatchObject({ ok: true });
  expect(await queue.resolve(enrolment, 'approve')).toMatchObject({ ok: true, note: expect.stringContaining('1 not on file any more') });
});

test('an outside assistant drafts and declines; only the user sends, with the agents off too', async () => {
  await app.saveConfig({ qvl: { enabled: false }, signature: 'Elin, Quill' });
  await app.store.put('contact', { id: 'bo', email: 'bo@harlow.test', status: 'opt-out' });
  const draft = (more: OutsideDraft) =>
    app.api(draftFromOutside, { to: 'ann;bo new@x.test', subject: 'Two\nlines', body: '<p>Hi  there</p>', ...more });
  const made = await draft({});
  expect(made).toMatchObject({
    skipped: 1,
    draft: { to: 'ann@harlow.test, new@x.test', subject: 'Two lines', body: 'Hi there', html: '<p>Hi  there</p>', ...onAnn },
  });
  expect(await draft({ body: 'Hi,\n\n**two** rooms. Ask Bo <bo@harlow.test>.' })).toMatchObject({
    draft: { html: '', body: 'Hi,\n\ntwo rooms. Ask Bo <bo@harlow.test>.' },
  });
  expect(await draft({ to: 'bo' })).toMatchObject({ error: 'every recipient is opted out or do-not-contact; nothing drafted' });
  expect(await draft({ to: 'Ann Lee <ann@harlow.test>, New <new@x.test>' })).toMatchObject({
    draft: { to: 'ann@harlow.test, new@x.test' },
  });
  expect(await draft({ to: 'ann@harlow' })).toMatchObject({ error: 'not an email address: ann@harlow' });
  await app.store.put('contact', { id: 'cy', firstName: 'Cy', lastName: 'Ek' });
  expect(await draft({ to: ['ann', 'cy'] })).toMatchObject({ error: expect.stringContaining('no email address is on file for Cy Ek') });
  await app.store.put('opportunity', { id: 'rooms', name: 'Rooms' });
  expect(await draft({ entity_type: 'deal', entity_id: 'rooms' })).toMatchObject({
    proposal: { entityType: 'opportunity', entityId: 'rooms' },
  });
  const elsewhere = await draft({ entity_type: 'company', entity_id: 'gone' });
  expect(elsewhere).toMatchObject({ error: expect.stringContaining('no record has the id gone') });

  const id = made.ok ? made.proposal.id : '';
  for (const verb of ['approve', 'edit', 'eml', 'bulk'])
    await app.request(actOnProposal.path, {
      method: 'POST',
      headers: { 'x-zv-via': 'mcp' },
      body: JSON.stringify({ verb, id, ids: [id] }),
    });
  expect(row(id).status).toBe('pending');
  expect(await queue.resolve(await reply(), 'approve')).toMatchObject({ ok: false });
  expect(await queue.resolve(id, 'approve')).toMatchObject({ ok: true });
  expect(sent).toHaveLength(1);

  const unwanted = await draft({});
  if (unwanted.ok) await queue.resolve(unwanted.proposal.id, 'skip');
  expect(unwanted.ok && app.store.get('email_send', unwanted.draft.id)?.status).toBe('discarded');
});

test('what an outside assistant drafts in answer to a mail stays in its thread, and a mail to somebody else does not', async () => {
  const mail = { from: 'Ann Lee <ann@harlow.test>', addr: 'ann@harlow.test', subject: 'Rooms', accountEmail: 'elin@quill.test' };
  await app.store.put('email', { id: 'm1', ...mail, messageId: '<1@harlow.test>', date: '2026-03-01T10:00:00Z' });
  await app.store.put('email', {
    id: 'm2',
    ...mail,
    messageId: '<2@harlow.test>',
    references: '<1@harlow.test>',
    date: '2026-03-02T10:00:00Z',
  });
  const threadOf = async (more: OutsideDraft): Promise<unknown> => {
    const made = await app.api(draftFromOutside, { to: 'ann', subject: 'RE: Rooms', body: 'Ten.', ...more });
    const { inReplyTo, references, accountEmail } = app.store.get('email_send', made.ok ? made.draft.id : '') ?? {};
    return inReplyTo && [inReplyTo, references, accountEmail];
  };
  const first = { entity_type: 'email', entity_id: 'm1' };
  expect(await threadOf({ ...first, subject: 'Ten rooms' })).toEqual(['<1@harlow.test>', '<1@harlow.test>', 'elin@quill.test']);
  expect(await threadOf({})).toEqual(['<2@harlow.test>', '<1@harlow.test> <2@harlow.test>', 'elin@quill.test']);
  const others = [{ ...first, to: 'bo@nib.test' }, { subject: 'Rooms' }, { subject: 'Re: Vans' }];
  for (const other of others) expect(await threadOf(other)).toBeUndefined();
});

test('an outside assistant may approve what changes the book, and not what reaches others or was held for the user', async () => {
  await app.use(chatGate).hold('log_email_send', {}, 'contact', 'ann');
  await reply();
  await queue.propose({ kind: 'qvl.creator', title: 'Task', action: { type: 'create_task', subject: 'Call', ...onAnn } });
  for (const { id } of await queue.pending()) await app.api(callAppTool, { name: 'zovira_qvl_act', input: { id, verb: 'approve' } });
  expect((await queue.pending()).map(({ kind }) => kind).toSorted()).toEqual(['qvl.chat_tool', 'qvl.reply_draft']);
  expect(sent).toEqual([]);
});
