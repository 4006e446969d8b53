import { expect, onTestFinished, test, vi } from 'vitest';
import { aiAuditLog } from '#ai/models/shared/audit-log.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { draftReply } from '#day/briefs/shared/reply-triage.ts';
import { discardDraft, sendDraft } from '#day/briefs/shared/send-draft.ts';
import { readDraft, saveDraft } from '#mail/composer/shared/routes.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { fails, scriptAi } from '../../../../services/stand-ins/ai.ts';
import { startSmtp } from '../../../../services/stand-ins/mail.ts';
import { DAY, HOUR } from '../shared/days.ts';
import { actOnProposal, approveProposals } from '../shared/queue-routes.ts';
import { accountSummary, agentStatus, heartbeat, qvlTrouble, runAgents, runOnAccount, workDone, type AgentStatus } from '../shared/runs.ts';
import { saveAgentSettings } from '../shared/settings.ts';
import { accountScope, touches } from './account.ts';
import { proposals } from './door.ts';
import { reopenUnsent } from './reopen.ts';
import { scheduler } from './scheduler.ts';
import { hoursAgo, startAgentApp, type AgentApp } from '../../../../tests/kit/agents.ts';

const written = 'Subject: Sensors\n\nHi {{ FIRST_NAME }}, yes they do.';
const question = { subject: 'Sensors', body: 'Do they work below zero?' };

async function withMailbox(app: AgentApp) {
  const smtp = await startSmtp('elin@quill.example');
  onTestFinished(() => smtp.close());
  await app.saveConfig(smtp.settings);
  return smtp;
}

test('a mail of four hours ago gets one draft, which goes once, counts six minutes and is not proposed again', async () => {
  const app = await startAgentApp();
  const [smtp] = [await withMailbox(app), await scriptAi(app, 'Subject: Sensors\n\nYes, they do.')];
  await app.receive('m1', 4, question);
  await app.store.put('contact', { id: 'bo', email: 'bo@other.example' });
  await app.receive('fresh', 1, { ...question, from: 'bo@other.example', addr: 'bo@other.example' });

  const [draft, ...others] = await app.runFor('reply_draft');
  expect(others).toEqual([]);
  expect(draft).toMatchObject({ entityId: 'ann', preview: { to: 'ann@harlow.example', subject: 'Re: Sensors', body: 'Yes, they do.' } });
  expect(draft?.why[0]).toContain('4 hours');
  expect(await app.api(aiAuditLog, {})).toMatchObject({ entries: [{ userQuery: 'draft', details: { feature: 'agents: reply_drafts' } }] });
  await Promise.all([1, 2].map(() => app.api(actOnProposal, { verb: 'approve', id: draft!.id })));
  expect(smtp.deliveries).toHaveLength(1);
  expect(await app.api(workDone, {})).toMatchObject({ count: 1, minutes: 6, hours: 0.1, byKind: { 'qvl.reply_draft': { count: 1 } } });
  expect(await app.api(accountSummary, { type: 'company', id: 'harlow' })).toMatchObject({
    done: [{ status: 'ran' }],
    worth: { minutes: 6 },
  });
  expect(await app.runFor('reply_draft')).toEqual([]);
});

test('a draft that is sent from the composer settles its proposal, and its task is made once', async () => {
  const app = await startAgentApp();
  const [smtp] = [await withMailbox(app), await scriptAi(app, written)];
  await app.store.put('opportunity', { id: 'o', name: 'Sensors', contactId: 'ann', closeDate: '2020-01-01' });
  const [slip] = await app.runFor('deal_slip');
  expect(slip?.preview).toMatchObject({ body: 'Hi Ann, yes they do.' });
  await app.api(sendEmail, {
    purpose: 'personal',
    to: 'ann@harlow.example',
    subject: 'Mine',
    html: 'My words',
    draftId: slip?.action?.draftId,
  });
  expect(app.store.get('automation_pending', slip!.id)).toMatchObject({
    how: 'edited',
    result: { note: '1 task added; sent from the composer' },
  });
  expect([smtp.deliveries.length, app.store.count('activity')]).toEqual([1, 1]);
});

test('a drafted reply shows what the user made of it, and goes from the composer then', async () => {
  const app = await startAgentApp();
  const [smtp] = [await withMailbox(app), await scriptAi(app, 'Subject: Sensors\n\nYes, they do.')];
  await app.receive('m1', 4, question);
  const [reply] = await app.runFor('reply_draft');
  const [id, draftId] = [reply!.id, reply!.action?.draftId ?? ''];
  // As an outside assistant writes its drafts.
  await app.store.patch('email_send', draftId, { html: '<p>Yes, they do.</p>' });
  const own = { to: 'ann@harlow.example', subject: 'Re: Sensors', body: 'Down to -40.', bodyHtml: '<p>Down to -40.</p>' };
  await app.api(saveDraft, { id: draftId, ...own });
  await expect.poll(() => app.store.get('automation_pending', id)).toMatchObject({ preview: { body: 'Down to -40.' } });
  expect(await app.api(readDraft, { id: draftId })).toMatchObject({ draft: { bodyHtml: '<p>Down to -40.</p>' } });
  const results = [{ id, ok: true, handoff: true, review: expect.stringContaining('You edited') }];
  expect(await app.api(approveProposals, { verb: 'bulk', ids: [id] })).toEqual({ ok: true, results });
  expect([smtp.deliveries.length, app.store.get('automation_pending', id)?.status]).toEqual([0, 'pending']);
  expect(await app.api(draftReply, { action: 'draft', id: 'm1' })).toMatchObject({ draftId });
});

test('a drafted reply that is sent or dismissed in the brief ends its proposal, and the mail that it answers counts as answered', async () => {
  const app = await startAgentApp();
  const [smtp] = [await withMailbox(app), await scriptAi(app, 'Subject: Sensors\n\nYes, they do.')];
  await app.store.put('contact', { id: 'bo', email: 'bo@other.example' });
  await app.receive('m1', 4, question);
  await app.receive('m2', 5, { ...question, from: 'bo@other.example', addr: 'bo@other.example' });
  const drafted = await app.runFor('reply_draft');
  const draftTo = (contact: string): string => drafted.find(({ entityId }) => entityId === contact)?.action?.draftId ?? '';
  await app.api(sendDraft, { id: draftTo('ann') });
  await app.api(discardDraft, { id: draftTo('bo') });
  const ended = drafted.map(({ id, entityId }) => [entityId, app.store.get('automation_pending', id)?.status]);
  expect(Object.fromEntries(ended)).toEqual({ ann: 'ran', bo: 'skipped' });
  expect(['m1', 'm2'].map((id) => Boolean(app.store.get('email', id)?.replied))).toEqual([true, false]);
  expect(smtp.deliveries).toHaveLength(1);
});

test('the clock runs once at the hour, and when idle at most every six hours', async () => {
  const app = await startAgentApp();
  const five = new Date(2031, 2, 3, 5).getTime();
  let minute = -61;
  /** The clock ticks every minute up to this one; a computer that sleeps until then misses the others. */
  async function runsAt(until: number, sleeps = false): Promise<string> {
    app.now = () => five + minute * 60_000;
    if (sleeps) minute = until - 1;
    while (minute < until) {
      minute += 1;
      await app.use(scheduler).tick();
    }
    return String(app.store.getAll('qvl_run').map(({ trigger }) => trigger));
  }
  // To the clock, the years until here were a sleep.
  expect([await runsAt(-56), await runsAt(-55)]).toEqual(['', 'idle']);
  expect([await runsAt(3, true), await runsAt(4), await runsAt(362)]).toEqual(Array(3).fill('idle,hour'));
  await app.api(heartbeat, {});
  expect([await runsAt(381), await runsAt(382)]).toEqual(['idle,hour', 'idle,hour,idle']);

  // What a night's sleep held back comes once the mail is in, though somebody is at work again.
  const [opened, three, four] = [24 * 60 + 5, 'idle,hour,idle', 'idle,hour,idle,idle'];
  expect(await runsAt(opened, true)).toBe(three);
  await app.api(heartbeat, {});
  expect([await runsAt(opened + 4), await runsAt(opened + 5)]).toEqual([three, four]);

  await app.config.setPassphrase('a long walk home');
  app.config.lock();
  expect(await runsAt(opened + 400)).toBe(four);
  await app.config.unlock('a long walk home');
  expect(await runsAt(opened + 401)).toBe(`${four},idle`);
  await app.api(saveAgentSettings, { enabled: false });
  expect(await runsAt(48 * 60)).toBe(`${four},idle`);
});

test('the agents run also in the night on which the clocks leave their hour out', async () => {
  vi.stubEnv('TZ', 'America/New_York');
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = await startAgentApp();
  await app.api(saveAgentSettings, { hour: 2 });
  app.now = () => Date.parse('2051-03-12T03:01-04:00');
  await app.api(heartbeat, {});
  await app.use(scheduler).tick();
  expect(app.store.getAll('qvl_run')).toMatchObject([{ trigger: 'hour' }]);
});

test('settings are checked, and the first switching on is kept', async () => {
  const app = await startAgentApp();
  expect(await app.api(agentStatus, {})).toMatchObject({ last: null, settings: { hour: 5, idleMin: 20 } });
  const first = await app.api(saveAgentSettings, { enabled: true });
  app.now = () => Date.now() + DAY;
  expect(await app.api(saveAgentSettings, { enabled: true })).toEqual(first);
  expect(await app.api(saveAgentSettings, { hour: 27 })).toMatchObject({ ok: false });
});

test('whoever sells no homes is not asked what to do about quiet buyers', async () => {
  const app = await startAgentApp();
  const offered = async (): Promise<boolean[]> => {
    const { kinds } = (await app.api(agentStatus, {})) as AgentStatus;
    return ['qvl.nudge', 'qvl.reply_draft'].map((kind) => kind in kinds);
  };
  expect(await offered()).toEqual([false, true]);
  await app.api(saveType, { type: 'buyer_need', label: 'Buyer searches' });
  expect(await offered()).toEqual([true, true]);
});

test('one run at a time; a failing job is named, a used-up budget ends what needs the AI, and a standing rule acts only when on', async () => {
  const task = (subject: string) => ({ kind: 'qvl.creator', title: subject, action: { type: 'create_task', subject } });
  let count = 0;
  const app = await startAgentApp({
    agentJobs: [
      { name: 'bad_job', propose: () => JSON.parse('{') },
      {
        name: 'greedy',
        *propose(ctx) {
          for (;;) {
            ctx.spend();
            yield task(`Task ${++count}`);
          }
        },
      },
      { name: 'frugal', propose: () => [task('Needs no AI')] },
    ],
  });
  await app.api(saveAgentSettings, { budget: 2, policies: { 'qvl.creator': 'auto' } });
  const [ran, second] = await Promise.all([app.api(runAgents, {}), app.api(runAgents, {})]);
  expect(second).toMatchObject({ ok: false });
  expect(ran).toMatchObject({ qvl: { proposals: 3, auto: 3, halted: expect.stringContaining('2 AI calls') } });
  expect(ran.ok && qvlTrouble({ ...ran.qvl, halted: '' })).toMatch(/^A call failed \(bad job\): /);
  await app.api(saveAgentSettings, { enabled: false });
  expect(await app.api(runAgents, {})).toMatchObject({ qvl: { proposals: 3, auto: 0, dry: true } });
  expect(app.store.count('activity')).toBe(3);
});

test('agents that are turned off while they run ask the AI nothing more', async () => {
  const asked: string[] = [];
  const app = await startAgentApp({
    agentJobs: [
      {
        name: 'first',
        async *propose(ctx) {
          await app.api(saveAgentSettings, { enabled: false });
          ctx.spend();
          yield { kind: 'qvl.creator', title: 'Late' };
        },
      },
      {
        name: 'next',
        propose() {
          asked.push('next');
          return [];
        },
      },
    ],
  });
  expect(await app.api(runAgents, {})).toMatchObject({ qvl: { proposals: 0, halted: 'they were turned off.' } });
  expect(asked).toEqual([]);
});

test('a failing AI is told and proposes nothing, and the next run tries again', async () => {
  const app = await startAgentApp();
  const model = await scriptAi(app, fails.down);
  await app.receive('m1', 4, question);
  await expect(app.runFor('reply_draft')).rejects.toThrow(/./);
  model.say(written);
  expect(await app.runFor('reply_draft')).toHaveLength(1);
});

test('a run for an account reads that account alone, by whole addresses and domains', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.store.put('contact', { id: 'gil', email: 'gil@gmail.com', companyId: 'harlow' });
  await app.store.put('contact', { id: 'bo', email: 'bo@harlow.example.org' });
  const scope = await accountScope(app, 'contact', 'ann');
  const mails = [
    { to: ['x@harlow.example'] },
    { cc: 'Gil <GIL@gmail.com>' },
    { from: 'virgil@gmail.com' },
    { to: 'bo@harlow.example.org' },
    { body: 'ann@harlow.example' },
  ];
  expect(mails.map((mail) => touches(mail, scope))).toEqual([true, true, false, false, false]);

  await app.receive('m1', 4, question);
  await app.receive('m2', 4, { ...question, from: 'bo@harlow.example.org', addr: 'bo@harlow.example.org' });
  expect(await app.api(runOnAccount, { type: 'company', id: 'harlow' })).toMatchObject({ qvl: { proposals: 1 } });
  expect(await app.api(accountSummary, { type: 'contact', id: 'gil' })).toMatchObject({
    pending: [{ entityId: 'ann' }],
    lastHere: { proposals: 1 },
    lastBook: null,
  });
  expect(await app.api(accountSummary, { type: 'lead', id: 'x' })).toMatchObject({ pending: [], worth: { count: 0 } });
});

test('a run on the deal of a private buyer answers what the buyer asked, and the deal’s page shows it', async () => {
  const app = await startAgentApp();
  await scriptAi(app, written);
  await app.store.put('contact', { id: 'gil', firstName: 'Gil', email: 'gil@gmail.com' });
  await app.store.put('opportunity', { id: 'elm', name: '12 Elm Street', contactId: 'gil' });
  await app.receive('m1', 4, { ...question, from: 'gil@gmail.com', addr: 'gil@gmail.com' });
  expect(await app.api(runOnAccount, { type: 'opportunity', id: 'elm' })).toMatchObject({ qvl: { proposals: 1 } });
  expect(await app.api(accountSummary, { type: 'opportunity', id: 'elm' })).toMatchObject({ pending: [{ entityId: 'gil' }] });
});

test('an approved mail that never went comes back once, without its tasks', async () => {
  const app = await startAgentApp();
  const cases = [
    ['back', 6, 'approved'],
    ['old', 8, 'approved'],
    ['edited', 1, 'edited'],
  ] as const;
  for (const [id, days, how] of cases) {
    await app.store.put('email_send', { id, status: 'handed_off' });
    const made = await app
      .use(proposals)
      .propose({ kind: 'qvl.nudge', title: id, why: [...'abcdef'], action: { type: 'send_draft', draftId: id } });
    const ran = { status: 'ran', how, resolvedAt: hoursAgo((days * DAY) / HOUR), result: { note: '1 task added' } } as const;
    await app.store.patch('automation_pending', made.id, ran);
  }
  expect([await reopenUnsent(app), await reopenUnsent(app)]).toEqual([1, 0]);
  const why = [expect.stringMatching(/^Not sent when you approved it/), ...'abcde'];
  expect(await app.use(proposals).pending()).toMatchObject([{ title: 'back', why, action: { tasksDone: true } }]);
  expect(app.store.get('email_send', 'back')?.status).toBe('generated');
});
