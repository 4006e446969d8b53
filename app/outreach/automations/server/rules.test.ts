import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { customTypes } from '#book/records/server/door.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { convertLead, type LeadConverted } from '#book/leads/shared/convert.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { discardDraft, sendDraft } from '#day/briefs/shared/send-draft.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import {
  automations,
  clearHot,
  deleteRule,
  discardDrafts,
  editDraft,
  engagementSignals,
  hotList,
  runRule,
  saveRule,
  settleApproval,
  settleApprovals,
  simulateEngagement,
  testRule,
  toggleRule,
  type UnsavedRule,
} from '../shared/routes.ts';
import { _fieldSweepTick, watchLapses } from './clock.ts';
import type { Action } from '../shared/rule.ts';
import { rules } from './door.ts';
import { answering, autoRespond } from './drafts.ts';
import { lines } from './engine.ts';
import { tryUnsent } from './unsent.ts';

const [hour, day] = [3_600_000, 86_400_000];
const deleting: ServerFeature = {
  ruleActions: { vanish: (_, { app, rec }) => app.store.remove('contact', rec.id).then(() => 'gone') },
};
/** Why nothing leaves the computer, where it has no connection. */
let cut: object | undefined;
const unknown = { code: 'ENOTFOUND', hostname: 'hooks.example' };
let held = Promise.resolve();
const posting: ServerFeature = {
  ruleActions: {
    post({ subject }) {
      if (cut) throw new TypeError('fetch failed', { cause: cut });
      return subject ? `posted ${subject}` : 'posted';
    },
    wait: () => held.then(() => 'waited'),
  },
};
let app: TestApp;

beforeEach(async () => {
  app = await startTestApp([...features, deleting, posting]);
  await app.saveConfig({ userEmail: 'elin@quorvel.example' });
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', companyUrl: 'marsvik.example' });
  await app.store.put('contact', {
    id: 'dana',
    firstName: 'Dana',
    lastName: 'Castell',
    email: 'dana.castell@marsvik.example',
    companyId: 'sea',
  });
});
afterEach(() => app.close());

async function add(rule: UnsavedRule): Promise<string> {
  const saved = await app.api(saveRule, { op: 'save', rule: { name: 'A rule', ...rule } });
  if (!saved.ok) throw new Error(saved.error);
  return saved.rule.id;
}

/** Waits until no rule has a firing under way. */
async function settled(): Promise<void> {
  for (let seen: unknown[] = []; ;) {
    await new Promise(setImmediate);
    const now = [...app.use(lines).values()];
    if (now.every((firing) => seen.includes(firing))) return;
    await Promise.all((seen = now));
  }
}

const tasks = (): string[] => app.store.getAll('activity').map(({ subject = '' }) => subject);
const runs = (): string[] =>
  app.store.getAll('automation_run').flatMap(({ mode, results }) => results.map(({ note }) => `${mode}: ${note}`));
const waiting = (): Promise<string[]> =>
  app.store.find('automation_pending', { status: 'pending' }).then((rows) => rows.map(({ id }) => id));

async function tracked(figures: Partial<EmailTrack>): Promise<EmailTrack> {
  const sent = { id: 't1', toKey: 'dana.castell@marsvik.example', subject: 'Pricing', sentAt: '2026-01-05T09:00:00Z' };
  return app.store.put('email_track', { ...sent, ...app.store.get('email_track', figures.id ?? 't1'), ...figures });
}

test('a person’s click makes one task, however often and however fast the sync runs', async () => {
  const row = await tracked({ clickCount: 1 });
  await Promise.all([app.use(rules)._engRulesEval([{ ...row }]), app.use(rules)._engRulesEval([{ ...row }])]);
  await app.use(rules)._engRulesEval([{ ...row }]);
  expect(app.store.getAll('activity')).toMatchObject([
    { subject: 'Follow up: Dana Castell', ruleName: 'Link clicked → mark hot + follow-up task' },
  ]);
  expect(await app.api(engagementSignals, {})).toMatchObject({ signals: [{ kind: 'click', who: 'Dana Castell', entityId: 'dana' }] });
  // A colleague's people, who has left, and who runs a shop of the user's own life, are nobody to sell to.
  await app.store.put('contact', { id: 'gone', hot: true, status: 'inactive' });
  await app.store.put('contact', { id: 'theirs', hot: true, syncedFromInstall: 'inst_other' });
  await app.store.put('company', { id: 'shop', companyName: 'Shop', space: 'life' });
  await app.store.put('contact', { id: 'clerk', hot: true, companyId: 'shop' });
  expect(await app.api(hotList, {})).toMatchObject({ hot: [{ id: 'dana', hotReason: 'Clicked a link' }] });
  await app.api(clearHot, { type: 'contact', id: 'dana' });
  expect(await app.api(hotList, {})).toMatchObject({ hot: [] });
  await app.store.patch('contact', 'dana', { status: 'opt-out' });
  await expect.poll(() => app.store.getAll('activity')).toMatchObject([{ status: 'cancelled' }]);
});

test('clicks from before a backup was put back were acted on then, and a reply is no news of an old click', async () => {
  const row = await tracked({ clickCount: 1, lastClickAt: '2026-01-06T09:00:00Z' });
  await app.use(rules)._engRulesEval([{ ...row, _isReply: true }]);
  app.store.restoredAt = Date.parse('2026-01-07');
  await app.use(rules)._engRulesEval([{ ...row }]);
  expect(tasks()).toEqual([]);
});

test.each<[string, Partial<EmailTrack>, object?]>([
  ['a scanner', { clickCount: 4, openCount: 5, lastOpenAt: '2026-01-06T09:00:00Z', clickSuspect: true }],
  ['pictures fetched ahead', { openCount: 3, lastOpenAt: '2026-01-05T09:00:02Z' }],
  ['two opens', { openCount: 2, lastOpenAt: '2026-01-06T09:00:00Z' }],
  ['a colleague', { clickCount: 1, toKey: 'idris@quorvel.example' }],
  ['somebody who unsubscribed', { clickCount: 1 }, { status: 'opt-out' }],
  ['a partner’s person', { clickCount: 1 }, { partnerId: 'harbor' }],
])('no rule fires for %s, and the row can fire later', async (_, figures, person = {}) => {
  await app.store.patch('contact', 'dana', person);
  await app.use(rules)._engRulesEval([await tracked(figures)]);
  expect([app.store.get('contact', 'dana')?.hot, app.store.get('email_track', 't1')?.firedRules, tasks()]).toEqual([
    undefined,
    undefined,
    [],
  ]);
});

test('a reply holds the queue; once seeded, a rule that was switched off stays off; a simulation stores no row', async () => {
  await app.store.put('scheduled_email', { id: 'step', contactId: 'dana', status: 'pending', dueAt: '2999-01-01' });
  expect(await app.api(simulateEngagement, { op: 'engsim', contactId: 'dana', reply: true })).toMatchObject({
    fired: ['rule_reply_pause'],
  });
  expect([app.store.get('scheduled_email', 'step')?.status, app.store.count('email_track')]).toEqual(['paused', 0]);
  // As when the reply itself had held it before the rule came to it.
  await app.api(simulateEngagement, { op: 'engsim', contactId: 'dana', reply: true });
  expect(runs()).toEqual(expect.arrayContaining(['auto: 1 send held', 'auto: 1 send held already']));
  await app.api(automations, {});
  await app.api(toggleRule, { op: 'toggle', id: 'rule_clicked', enabled: false });
  // Another window, which still showed it as on, switched it off too.
  await app.api(toggleRule, { op: 'toggle', id: 'rule_clicked', enabled: false });
  await app.api(automations, {});
  expect(await app.api(simulateEngagement, { op: 'engsim', contactId: 'dana', clicks: 1 })).toMatchObject({ fired: [] });
});

test('writes raise their events, within the gates, and an imported record is not a new one', async () => {
  const conditions = { rules: [{ field: 'source', op: 'contains', value: 'fair' }] };
  await add({
    trigger: { type: 'record.created', entity: 'lead' },
    conditions,
    companyDomainOnly: true,
    actions: [{ type: 'task', subject: 'Call {name}' }],
  });
  await add({ trigger: { type: 'opp.won' }, actions: [{ type: 'task', subject: 'Thank {name}' }] });
  await add({ trigger: { type: 'field.changed', entity: 'contact', field: 'jobTitle', to: 'ceo' }, actions: ['task'] });
  const lead = { source: 'Trade fair', email: 'a@harlow.example' };
  await app.store.put('lead', { id: 'l1', name: 'Ann', ...lead });
  await app.store.put('lead', { id: 'l2', name: 'Bo', ...lead, email: 'bo@gmail.com' });
  await app.store.put('lead', { id: 'l3', name: 'Cy', ...lead, _autoCFired: ['*'] } as Lead);
  await app.store.put('lead', { id: 'l5', name: 'Ed', ...lead }, { reason: 'import' });
  // The user's own dentist is nobody to call.
  await app.store.put('company', { id: 'dentist', companyName: 'Dr. Bones', space: 'life' });
  await app.store.put('lead', { id: 'l4', name: 'Di', ...lead, companyId: 'dentist' });
  await app.store.put('opportunity', { id: 'o1', name: 'Loggers', stage: 'Proposal', companyId: 'sea' });
  for (const stage of ['Negotiating', 'Closed Won']) await app.store.patch('opportunity', 'o1', { stage });
  await app.store.patch('opportunity', 'o1', { notes: 'Signed' });
  await app.store.patch('contact', 'dana', { jobTitle: 'CFO' });
  await settled();
  expect(tasks()).toEqual(['Call Ann', 'Thank Loggers']);
  await app.store.patch('contact', 'dana', { jobTitle: 'CEO' });
  await settled();
  expect(tasks()).toContain('Follow up: Dana Castell');
});

test('a rule that sets itself off ends with the third generation', async () => {
  const trigger = { type: 'field.changed', entity: 'contact', field: 'jobTitle' };
  await add({ trigger, actions: [{ type: 'set_field', field: 'jobTitle', transform: 'template', value: '{jobTitle}!' }] });
  await app.store.patch('contact', 'dana', { jobTitle: 'Hi' });
  await settled();
  expect(app.store.get('contact', 'dana')?.jobTitle).toBe('Hi!!!');
});

test('a record that is deleted during a run is not acted for again, and the log keeps 300 runs', async () => {
  for (let at = 0; at < 301; at++)
    await app.store.put('automation_run', {
      id: `old${at}`,
      ruleId: '',
      ruleName: '',
      event: '',
      results: [],
      mode: 'auto',
      at: new Date(at).toISOString(),
    });
  const id = await add({ trigger: { type: 'email.bounced' }, actions: ['vanish', 'flag_hot'] });
  await app.use(rules)._autoEvalEvent('email.bounced', { type: 'contact', rec: app.store.get('contact', 'dana')! });
  expect([app.store.get('contact', 'dana'), runs()]).toEqual([null, ['auto: gone', 'auto: the record was deleted meanwhile']]);
  expect([app.store.count('automation_run'), app.store.get('automation_run', 'old1'), app.store.get('automation', id)?.runs]).toEqual([
    300,
    null,
    1,
  ]);
});

test('what a rule could not send offline goes out once there is a connection, and what had worked is not done again', async () => {
  await add({ trigger: { type: 'email.bounced' }, actions: ['note', 'post'] });
  cut = unknown;
  await app.use(rules)._autoEvalEvent('email.bounced', { type: 'contact', rec: app.store.get('contact', 'dana')! });
  await tryUnsent(app);
  const first = ['auto: note added', 'auto: No connection to hooks.example'];
  expect(runs()).toEqual(first);
  cut = undefined;
  for (let pass = 0; pass < 2; pass++) await tryUnsent(app);
  expect(runs()).toEqual([...first, 'auto: posted']);
});

test('what waits for a connection while its rule is edited goes as the rule has it by then', async () => {
  const task = (subject: string): Action => ({ type: 'task', subject });
  const edits: [UnsavedRule['actions'], object][] = [
    [['post'], { actions: [task('Call')] }],
    [['note', { type: 'post', subject: 'old' }], { actions: ['note', { type: 'post', subject: 'new' }] }],
    [['note', 'post'], { actions: ['note'] }],
    [['post'], { approve: true }],
    [['post'], { conditions: { rules: [{ field: 'firstName', value: 'Kai' }] } }],
  ];
  cut = unknown;
  const ids = await Promise.all(edits.map(([actions]) => add({ trigger: { type: 'email.bounced' }, actions: actions ?? [] })));
  await app.use(rules)._autoEvalEvent('email.bounced', { type: 'contact', rec: app.store.get('contact', 'dana')! });
  for (const [at, [, edit]] of edits.entries()) await app.store.patch('automation', ids[at]!, edit);
  const before = runs().length;
  cut = undefined;
  await tryUnsent(app);
  expect(runs().slice(before)).toEqual([expect.stringContaining('Call'), 'auto: posted new']);
  expect([await waiting(), app.store.count('automation_unsent')]).toEqual([[expect.anything()], 0]);
});

test('what was approved of a rule that is off goes out once there is a connection', async () => {
  const id = await add({ trigger: { type: 'email.bounced' }, approve: true, actions: ['post'] });
  await app.use(rules)._autoEvalEvent('email.bounced', { type: 'contact', rec: app.store.get('contact', 'dana')! });
  await app.api(toggleRule, { op: 'toggle', id, enabled: false });
  cut = { code: 'ENETUNREACH' };
  await app.api(settleApproval, { op: 'pending', id: (await waiting())[0]! });
  cut = undefined;
  await tryUnsent(app);
  expect(runs()).toEqual(['approved: No connection to the network', 'approved: posted']);
});

test('a rule that asks first acts once on its approval, for the visitor of a zone', async () => {
  await app.store.put('followup', { id: 'thanks', name: 'Thanks', subject: 'Thanks', body: 'Hello' });
  await add({ trigger: { type: 'zone.dwell', minutes: 5 }, approve: true, actions: [{ type: 'send_template', followupId: 'thanks' }] });
  const sea = { type: 'company', rec: app.store.get('company', 'sea')! };
  // Dana's second visit is no second question.
  for (const [minutes, contactId] of [
    [4, 'dana'],
    [6, 'dana'],
    [7, 'dana'],
    [6, 'other'],
  ] as const)
    await app.use(rules)._autoEvalEvent('zone.dwell', sea, { minutes, contactId });
  const [first = '', second = '', ...more] = await waiting();
  expect([more, runs()]).toEqual([[], []]);
  const presses = await Promise.all([1, 2].map(() => app.api(settleApproval, { op: 'pending', id: first })));
  expect(presses.map(({ ok }) => ok).toSorted()).toEqual([false, true]);
  expect(app.store.getAll('scheduled_email')).toMatchObject([{ contactId: 'dana', followupId: 'thanks' }]);
  expect(runs()).toEqual(['approved: “Thanks” goes to dana.castell@marsvik.example']);
  await app.api(settleApproval, { op: 'pending', id: second, dismiss: true, reason: 'made up', reasonNote: 'x' });
  expect(app.store.get('automation_pending', second)).toMatchObject({ status: 'dismissed' });
  expect(app.store.get('automation_pending', second)).not.toHaveProperty('dismissNote');
});

test('a rule that is switched off or deleted does no more of what stands in line', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  held = promise;
  const onNew = (entity: string): Promise<string> => add({ trigger: { type: 'record.created', entity }, actions: ['wait'] });
  const [off, gone] = [await onNew('lead'), await onNew('contact')];
  for (const id of ['kai', 'lena', 'mio'])
    for (const type of ['lead', 'contact'] as const) void app.store.put(type, { id: `${type} ${id}`, name: id });
  await expect.poll(() => [...app.use(lines).keys()]).toEqual([off, gone]);
  await app.api(toggleRule, { op: 'toggle', id: off, enabled: false });
  await app.api(deleteRule, { op: 'delete', id: gone });
  resolve();
  await settled();
  expect(runs()).toEqual(['auto: waited', 'auto: waited']);
});

test('who stands in line when a rule is edited has what it says by then', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  held = promise;
  const only = { rules: [{ field: 'name', value: 'kai' }] };
  const edits = { lead: { actions: ['post'] }, contact: { approve: true }, product: { conditions: only } };
  const ids = await Promise.all(
    Object.keys(edits).map((entity) => add({ trigger: { type: 'record.created', entity }, actions: ['wait'] })),
  );
  for (const id of ['kai', 'lena']) for (const type of Object.keys(edits)) void app.store.put(tableName(type), { id: type + id, name: id });
  await expect.poll(() => [...app.use(lines).keys()]).toEqual(ids);
  for (const [at, edit] of Object.values(edits).entries()) await app.store.patch('automation', ids[at]!, edit);
  resolve();
  await settled();
  expect([runs().toSorted(), await waiting()]).toEqual([
    ['auto: posted', 'auto: waited', 'auto: waited', 'auto: waited'],
    [expect.anything()],
  ]);
});

test('whom a rule on silence had not come to when it was switched off has their turn once it is on again', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  held = promise;
  const createdAt = new Date(app.now() - 40 * day).toISOString();
  for (const id of ['kai', 'lena', 'mio']) await app.store.put('lead', { id, name: id, createdAt });
  const id = await add({ trigger: { type: 'inactive', entity: 'lead', days: 30 }, actions: ['wait'] });
  const switched = (enabled: boolean): Promise<unknown> => app.api(toggleRule, { op: 'toggle', id, enabled });
  const watching = watchLapses(app);
  await expect.poll(() => [...app.use(lines).keys()]).toEqual([id]);
  await switched(false);
  resolve();
  await watching;
  expect(runs()).toEqual(['auto: waited']);
  await switched(true);
  await watchLapses(app);
  expect(runs()).toHaveLength(3);
});

test('what a rule asks of many records has one answer, and names what it could not do', async () => {
  await add({ trigger: { type: 'record.created', entity: 'lead' }, approve: true, actions: [{ type: 'task', subject: 'Call {name}' }] });
  for (const id of ['kai', 'lena', 'mio']) await app.store.put('lead', { id, name: id });
  await expect.poll(waiting).toHaveLength(3);
  const ids = await waiting();
  await app.store.remove('lead', 'mio');
  expect(await app.api(settleApprovals, { op: 'pendingAll', ids })).toEqual({
    ok: true,
    done: 2,
    failed: ['The record it was about was deleted.'],
  });
  expect(await app.api(settleApprovals, { op: 'pendingAll', ids: ids.slice(0, 1) })).toMatchObject({ done: 0 });

  await app.store.put('followup', { id: 'hello', name: 'Hello', subject: 'Hello', body: 'Hello' });
  await add({ trigger: { type: 'email.bounced' }, approve: true, actions: [{ type: 'send_template', followupId: 'hello' }] });
  await app.use(rules)._autoEvalEvent('email.bounced', { type: 'contact', rec: app.store.get('contact', 'dana')! });
  await app.store.patch('contact', 'dana', { status: 'Do not contact' });
  const idle = ['not sent: they must not be contacted'];
  expect(await app.api(settleApprovals, { op: 'pendingAll', ids: await waiting() })).toMatchObject({ done: 1, idle });
});

test('what a rule asked about is no question any more once it was undone, answered or left out of the rule', async () => {
  const task = (subject: string): UnsavedRule => ({ approve: true, trigger: { type: '' }, actions: [{ type: 'task', subject }] });
  const shown = async (): Promise<(string | undefined)[]> => {
    const listed = await app.api(automations, {});
    return listed.ok ? listed.pending.map(({ who }) => who).toSorted() : [];
  };
  const stage = await add({ ...task('Ring'), trigger: { type: 'opp.stage', stage: 'Proposal' } });
  for (const name of ['back', 'lost', 'on', 'stays']) {
    await app.store.put('opportunity', { id: name, name, stage: 'Qualified', companyId: 'sea' });
    await app.store.patch('opportunity', name, { stage: 'Proposal' });
  }
  await expect.poll(waiting).toHaveLength(4);
  const ids = await waiting();
  await app.store.patch('opportunity', 'back', { stage: 'Qualified' });
  await app.store.patch('opportunity', 'lost', { stage: 'Closed Lost' });
  await app.store.patch('opportunity', 'on', { stage: 'Negotiation' });
  // A list that was drawn before acts on no other.
  expect(await app.api(settleApprovals, { op: 'pendingAll', ids: ids.slice(0, 1) })).toMatchObject({ done: 0 });
  // The counts elsewhere go by what is stored.
  await expect.poll(waiting).toHaveLength(2);
  expect(await shown()).toEqual(['on', 'stays']);
  const only = { match: 'all', rules: [{ field: 'name', op: 'eq', value: 'stays' }] };
  await add({ ...task('Ring'), id: stage, trigger: { type: 'opp.stage', stage: 'Proposal' }, conditions: only });
  expect(await shown()).toEqual(['stays']);
  await app.api(deleteRule, { op: 'delete', id: stage });

  const long = new Date(app.now() - 40 * day).toISOString();
  for (const id of ['kai', 'lena']) await app.store.put('lead', { id, name: id, email: `${id}@fair.example`, createdAt: long });
  const quiet = await add({ ...task('Still there?'), trigger: { type: 'inactive', entity: 'lead', days: 30 } });
  await watchLapses(app);
  expect(await shown()).toEqual(['kai', 'lena']);
  const silent = (days: number): UnsavedRule => ({
    ...task('Still there?'),
    id: quiet,
    trigger: { type: 'inactive', entity: 'lead', days },
  });
  await add(silent(60));
  expect(await shown()).toEqual([]);
  await add(silent(35));
  await watchLapses(app);
  expect(await shown()).toEqual(['kai', 'lena']);
  const answered = { addr: 'kai@fair.example', direction: 'in', date: new Date(app.now() + 1000).toISOString() };
  await app.store.put('email', { id: 'answer', subject: 'Yes', ...answered });
  expect(await shown()).toEqual(['lena']);

  const sweep = { trigger: { type: 'schedule' }, entityTypes: ['lead'], actions: [{ type: 'set_field', field: 'source', value: 'Fair' }] };
  const id = await add(sweep);
  await app.api(runRule, { op: 'run', id });
  expect(await shown()).toHaveLength(2);
  await app.api(deleteRule, { op: 'delete', id });
  expect(await shown()).toEqual(['lena']);
});

test('a task for a lead of whom only the firm or the number is known names that', async () => {
  await add({ trigger: { type: 'record.created', entity: 'lead' }, actions: [{ type: 'task', subject: 'Call {name}' }] });
  await app.store.put('lead', { id: 'l1', company: 'Harlow Timber' });
  await app.store.put('lead', { id: 'l2', phone: '555 0148' });
  await settled();
  expect(tasks()).toEqual(['Call Harlow Timber', expect.stringMatching(/^Call .*0148$/)]);
});

test('a dry run names the record that it was tried on', async () => {
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee' });
  const id = await add({ trigger: { type: 'record.created', entity: 'contact' }, actions: [{ type: 'task', subject: 'Call {name}' }] });
  expect(JSON.stringify(await app.api(testRule, { op: 'test', id }))).toMatch(/Call Ann Lee/);
  await app.api(saveType, { type: 'plans', label: 'Maintenance plans', labelSingular: 'Maintenance plan', fields: ['name'] });
  const ofPlans = await add({ trigger: { type: 'record.created', entity: 'plans' }, actions: ['task'] });
  expect(await app.api(testRule, { op: 'test', id: ofPlans })).toMatchObject({ note: 'There is no maintenance plan to try it on yet.' });
});

test('a sweep files one batch, and its approval leaves what was edited since', async () => {
  for (const firstName of ['Ann', 'Bo', 'Cy'])
    await app.store.put('contact', {
      id: firstName,
      ...(firstName === 'Ann' ? { name: 'Ann Lee' } : { firstName, lastName: 'Lee' }),
      companyId: 'sea',
    });
  const actions = [{ type: 'set_field', field: 'email', transform: 'guess_email' }];
  const id = await add({ trigger: { type: 'schedule', every: 'daily' }, entityTypes: ['contact'], actions });
  expect(await app.api(testRule, { op: 'test', id })).toMatchObject({ sweep: true, count: 3, askFirst: true });
  const start = app.now();
  await _fieldSweepTick(app);
  app.now = () => start + 2 * day;
  await _fieldSweepTick(app);
  const [batch = '', ...more] = await waiting();
  expect([more, (await app.api(runRule, { op: 'run', id })).ok]).toEqual([[], false]);

  await app.store.patch('contact', 'Bo', { email: 'typed@marsvik.example' });
  await app.store.remove('contact', 'Cy');
  await app.api(settleApproval, { op: 'pending', id: batch });
  expect(app.store.get('contact', 'Ann')).toMatchObject({ email: 'ann.lee@marsvik.example', emailIsGuess: true });
  expect(app.store.get('contact', 'Bo')?.email).toBe('typed@marsvik.example');
  expect(app.store.getAll('automation_run')).toMatchObject([{ mode: 'approved', summary: { applied: 1, proposed: 3 } }]);
});

test('people whose company a rule renames move to the account of that name', async () => {
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow & Co.' });
  const actions = [{ type: 'set_field', field: 'company', value: 'Harlow & Co.' }];
  const id = await add({ trigger: { type: 'schedule' }, entityTypes: ['contact'], approve: false, actions });
  await app.api(runRule, { op: 'run', id });
  expect(app.store.get('contact', 'dana')).toMatchObject({ company: 'Harlow & Co.', companyId: 'harlow' });
});

test('a daily sweep is due after 24 hours, and one that runs once only by hand', async () => {
  const sweep = { entityTypes: ['company'], approve: false, actions: [{ type: 'set_field', field: 'notes', value: 'seen' }] };
  const [daily, once] = [
    await add({ ...sweep, trigger: { type: 'schedule' } }),
    await add({ ...sweep, trigger: { type: 'schedule', every: 'once' } }),
  ];
  const start = app.now();
  const counts = [];
  for (const hours of [0, 23, 24]) {
    app.now = () => start + hours * hour;
    await _fieldSweepTick(app);
    counts.push(app.store.get('automation', daily)?.runs);
  }
  expect([counts, app.store.get('automation', once)?.runs]).toEqual([[1, 1, 2], undefined]);
});

test('silence and a late task fire once each', async () => {
  await add({ trigger: { type: 'inactive', days: 14 }, actions: ['note'] });
  await app.store.put('contact', { id: 'the user', firstName: 'Elin', email: 'Elin@quorvel.example' });
  await app.store.put('contact', { id: 'proposed', firstName: 'Bo', _pendingConfirm: true } as object as { id: string });
  await add({ trigger: { type: 'task.overdue', days: 3 }, actions: ['flag_hot'] });
  const start = app.now();
  // A late errand sets off nothing.
  await app.store.put('company', { id: 'clinic', companyName: 'Elm Street', space: 'life' });
  await app.store.put('contact', { id: 'dentist', firstName: 'Bo', companyId: 'clinic' });
  const late = { activityType: 'task', status: 'open', dueDate: new Date(start).toISOString() } as const;
  for (const contactId of ['dana', 'dentist']) await app.store.put('activity', { id: `of-${contactId}`, ...late, contactId });
  const seen: number[] = [];
  await app.config.setPassphrase('a long walk home');
  for (const days of [1, 5, 15, 16]) {
    app.now = () => start + days * day;
    app.config.lock();
    await watchLapses(app);
    expect(runs()).toHaveLength(seen.at(-1) ?? 0);
    await app.config.unlock('a long walk home');
    await watchLapses(app);
    seen.push(runs().length);
  }
  expect(seen).toEqual([0, 1, 2, 2]);
});

test('a rule finds fields by what their columns are headed with, counted ones too, and days as people write them', async () => {
  await app.store.put('company', { id: 'new', companyName: 'Harlow', nextReview: '2026-05-01' } as Company);
  const rules = [
    { field: 'Contacts', op: 'gt', value: 0 },
    { field: 'contactsCount', op: 'lt', value: 1 },
    { field: 'Next review', op: 'gt', value: '4/30/2026' },
    { field: 'next review', op: 'gt', value: '1 June 2026' },
  ];
  const counts = [];
  for (const one of rules) {
    const id = await add({ trigger: { type: 'schedule' }, entityTypes: ['company'], conditions: { rules: [one] }, actions: ['note'] });
    const tried = await app.api(testRule, { op: 'test', id });
    counts.push(tried.ok && tried.count);
  }
  expect(counts).toEqual([1, 1, 1, 0]);
});

test('a value is built from fields by what their columns are headed with, in any language', async () => {
  const action = { type: 'set_field', field: 'Job title', transform: 'template', value: '{First name}, {größe}' };
  await add({ trigger: { type: 'record.created' }, actions: [action] });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', größe: 'M' } as object as { id: string });
  await settled();
  expect(app.store.get('contact', 'ann')?.jobTitle).toBe('Ann, M');
});

test('a scheduled rule comes to everybody in turn, leads too, and sends nobody the same mail twice', async () => {
  await app.store.put('followup', { id: 'hello', name: 'Hello', subject: 'Hello', body: 'Hello' });
  for (const id of ['ann', 'bo', 'cy']) await app.store.put('lead', { id, name: id, email: `${id}@harlow.example` });
  // The user is on file, too.
  await app.store.put('lead', { id: 'elin', name: 'Elin', email: 'elin@quorvel.example' });
  const actions = [{ type: 'send_template', followupId: 'hello' }];
  const id = await add({ trigger: { type: 'schedule' }, entityTypes: ['lead'], approve: false, maxPerRun: 2, actions });
  for (let pass = 0; pass < 3; pass++) await app.api(runRule, { op: 'run', id });
  const queued = app.store.getAll('scheduled_email');
  expect(queued.map(({ contactId }) => contactId).toSorted()).toEqual(['ann', 'bo', 'cy']);
});

test('a scheduled rule asks about nobody for whom it has nothing left to do', async () => {
  await app.store.put('sequence', { id: 'news', name: 'News', steps: [{ stepNum: 1 }] } as never);
  for (const id of ['ann', 'bo']) await app.store.put('lead', { id, name: id, email: `${id}@harlow.example` });
  await app.store.put('lead', { id: 'cy', name: 'Cy', email: 'cy@harlow.example', status: 'opt-out' });
  const id = await add({
    trigger: { type: 'schedule' },
    entityTypes: ['lead'],
    actions: [{ type: 'enroll_sequence', sequenceId: 'news' }],
  });
  expect(await app.api(testRule, { op: 'test', id })).toMatchObject({ count: 2 });
  expect(await app.api(runRule, { op: 'run', id })).toMatchObject({ proposed: 2 });
  await app.api(settleApprovals, { op: 'pendingAll', ids: await waiting() });
  expect([await app.api(runRule, { op: 'run', id }), await waiting()]).toMatchObject([{ proposed: 0 }, []]);
});

test('what a rule sends to many at once leaves one after another', async () => {
  for (const id of ['hello', 'offer']) await app.store.put('followup', { id, name: id, subject: id, body: id });
  await app.store.put('sequence', { id: 'news', name: 'News', steps: [{ stepNum: 1, followupId: 'hello' }] } as never);
  for (let at = 0; at < 6; at++) await app.store.put('lead', { id: `l${at}`, name: `L${at}`, email: `l${at}@harlow.example` });
  const sending = [
    { type: 'enroll_sequence', sequenceId: 'news' },
    { type: 'send_template', followupId: 'offer' },
  ];
  for (const action of sending) {
    const id = await add({ trigger: { type: 'schedule' }, entityTypes: ['lead'], approve: false, actions: [action] });
    await app.api(runRule, { op: 'run', id });
  }
  const due = app.store.getAll('scheduled_email').map(({ dueAt = '' }) => Date.parse(dueAt));
  const gaps = due.toSorted((a, b) => a - b).flatMap((at, index, all) => (index ? at - all[index - 1]! : []));
  expect([due.length, Math.min(...gaps) >= 10_000]).toEqual([12, true]);
});

test('a lead goes into a sequence as a contact does, and an answer holds it', async () => {
  await app.store.put('sequence', { id: 'hello', name: 'Hello', steps: [{ stepNum: 1 }] } as never);
  await add({ trigger: { type: 'record.created', entity: 'lead' }, actions: [{ type: 'enroll_sequence', sequenceId: 'hello' }] });
  await app.store.put('lead', { id: 'ann', name: 'Ann', email: 'ann@harlow.example' });
  await settled();
  expect(app.store.getAll('scheduled_email')).toMatchObject([{ contactId: 'ann', status: 'pending' }]);
  await app.api(simulateEngagement, { op: 'engsim', email: 'ann@harlow.example', reply: true });
  expect(app.store.getAll('scheduled_email')).toMatchObject([{ status: 'paused', pauseReason: 'replied' }]);
});

test('who missed an event goes into the sequence of a rule, whatever the event itself sends them, but not out of another', async () => {
  for (const id of ['slides', 'reminders', 'offer'])
    await app.store.put('sequence', { id, name: id, steps: [{ stepNum: 1 }], ...(id === 'reminders' && { eventId: 'gala' }) } as never);
  for (const [id, sequenceId] of Object.entries({ ann: 'reminders', bo: 'offer' })) {
    await app.store.put('lead', { id, name: id, email: `${id}@harlow.example` });
    await app.store.put('scheduled_email', { id, contactId: id, sequenceId, stepNum: 1, status: 'pending' });
  }
  await add({ trigger: { type: 'event.noshow' }, actions: [{ type: 'enroll_sequence', sequenceId: 'slides' }] });
  for (const id of ['ann', 'bo']) await app.use(rules)._autoEvalEvent('event.noshow', { type: 'lead', rec: app.store.get('lead', id)! });
  expect(await app.store.find('scheduled_email', { sequenceId: 'slides' })).toMatchObject([{ contactId: 'ann' }]);
  expect(runs().at(-1)).toContain('already enrolled in “offer”');
});

test('a rule that answers the end of a sequence with another enrols nobody in that one for ever', async () => {
  await app.store.put('sequence', { id: 'next', name: 'Next', steps: [{ stepNum: 1 }] } as never);
  await add({ trigger: { type: 'sequence.finished' }, actions: [{ type: 'enroll_sequence', sequenceId: 'next' }] });
  const dana = { type: 'contact', rec: app.store.get('contact', 'dana')! };
  await app.use(rules)._autoEvalEvent('sequence.finished', dana);
  const [step, ...others] = app.store.getAll('scheduled_email');
  expect([step?.sequenceId, others]).toEqual(['next', []]);
  await app.store.patch('scheduled_email', step!.id, { status: 'sent' });
  await app.use(rules)._autoEvalEvent('sequence.finished', dana);
  expect([app.store.count('scheduled_email'), runs().at(-1)]).toEqual([1, 'auto: has been through “Next” already']);
});

test('whoever a mail was written to is in touch, also as one of several, and whose newsletter came is not', async () => {
  for (const id of ['ann', 'cy']) await app.store.put('contact', { id, firstName: id, email: `${id}@harlow.example` });
  await add({ trigger: { type: 'inactive', days: 14 }, actions: ['note'] });
  // Nobody wins back who has left, or asked for no mail.
  await app.store.put('contact', { id: 'left', firstName: 'Bo', status: 'inactive' });
  await app.store.put('contact', { id: 'out', firstName: 'Di', optOut: true } as object as { id: string });
  const date = new Date(app.now() + 10 * day).toISOString();
  const to = 'Dana Castell <Dana.Castell@marsvik.example>, Ann <Ann@harlow.example>';
  await app.store.put('email', { id: 'both', dir: 'out', addr: 'dana.castell@marsvik.example', to, date });
  await app.store.put('email', { id: 'news', dir: 'in', addr: 'cy@harlow.example', mailClass: 'newsletter', date });
  const later = app.now() + 20 * day;
  app.now = () => later;
  await watchLapses(app);
  expect(app.store.getAll('automation_run').map(({ who }) => who)).toEqual(['cy']);
});

test('nobody is asked to wake up a deal that is closed', async () => {
  const createdAt = new Date(app.now() - 40 * day).toISOString();
  for (const id of ['won', 'open']) await app.store.put('opportunity', { id, name: id, stage: 'Proposal', createdAt });
  await add({ trigger: { type: 'inactive', entity: 'opportunity', days: 14 }, actions: [{ type: 'task', subject: 'Move {name}' }] });
  await watchLapses(app);
  await app.store.patch('opportunity', 'won', { stage: 'Closed Won' });
  const left = (): string[] => app.store.getAll('activity').flatMap(({ subject = '', status }) => (status === 'open' ? subject : []));
  await expect.poll(left).toEqual(['Move open']);
});

test('a new rule on silence takes the latest first, and so many a day', async () => {
  const start = app.now();
  await app.store.patch('contact', 'dana', { lastContactedAt: new Date(start - 20 * day).toISOString() });
  await app.store.put('contact', { id: 'old', firstName: 'Old', lastContactedAt: new Date(start - 900 * day).toISOString() });
  const id = await add({ trigger: { type: 'inactive', days: 14 }, maxPerRun: 1, actions: ['note'] });
  expect(await app.api(testRule, { op: 'test', id })).toMatchObject({ sample: { who: 'Dana Castell' } });
  const seen: string[][] = [];
  for (const hours of [0, 1, 25]) {
    app.now = () => start + hours * hour;
    await watchLapses(app);
    seen.push(app.store.getAll('automation_run').map(({ who = '' }) => who));
  }
  expect(seen).toEqual([['Dana Castell'], ['Dana Castell'], ['Dana Castell', 'Old']]);
});

test('what was dismissed is not asked again by the clock, unless it only came at a bad time', async () => {
  const actions = [{ type: 'set_field', field: 'companyUrl', transform: 'ensure_prefix', value: 'https://' }];
  await add({ trigger: { type: 'schedule' }, entityTypes: ['company'], actions });
  await add({ trigger: { type: 'schedule' }, entityTypes: ['company'], actions: ['note'] });
  const start = app.now();
  const asked: number[] = [];
  for (const [days, reason] of ['bad_timing', 'wrong_record', ''].entries()) {
    app.now = () => start + days * day;
    await _fieldSweepTick(app);
    const ids = await waiting();
    asked.push(ids.length);
    for (const id of ids) await app.api(settleApproval, { op: 'pending', id, dismiss: true, reason });
  }
  expect(asked).toEqual([2, 2, 0]);
});

test('a rule on silence asks again after a “Not now”, once its days have passed anew, and after no other answer', async () => {
  await add({ trigger: { type: 'inactive', days: 14 }, approve: true, actions: ['note'] });
  const start = app.now();
  const asked: number[] = [];
  for (const [days, reason] of Object.entries({ 15: 'bad_timing', 28: '', 30: 'already_done', 50: '' })) {
    app.now = () => start + Number(days) * day;
    await watchLapses(app);
    const ids = await waiting();
    asked.push(ids.length);
    for (const id of ids) await app.api(settleApproval, { op: 'pending', id, dismiss: true, reason });
  }
  expect(asked).toEqual([1, 0, 1, 0]);
});

test('a rule that could not run is refused with what it lacks', async () => {
  const rule = { trigger: { type: 'opp.won' }, actions: [{ type: 'webhook', url: 'http://a.example' }] };
  expect(await app.api(saveRule, { op: 'save', rule })).toEqual({ ok: false, error: 'The webhook needs an https:// address.' });
  const moving = { trigger: { type: 'replied' }, actions: [{ type: 'move_stage', stage: 'Qualified' }] };
  expect(await app.api(saveRule, { op: 'save', rule: moving })).toMatchObject({ error: expect.stringContaining('Only opportunities') });
  expect(await app.api(saveRule, { op: 'save', rule: { ...moving, trigger: { type: 'opp.won' } } })).toMatchObject({ ok: true });
  const enrolling = { trigger: { type: 'import.completed' }, actions: [{ type: 'enroll_sequence', sequenceId: 's' }] };
  expect(await app.api(saveRule, { op: 'save', rule: enrolling })).toMatchObject({ error: expect.stringContaining('a whole import') });
  // No write ever holds what is counted as lists are read.
  const counting = { trigger: { type: 'field.changed', entity: 'contact', field: 'Emails sent' }, actions: ['notify'] };
  expect(await app.api(saveRule, { op: 'save', rule: counting })).toMatchObject({
    error: expect.stringContaining('Emails sent is worked out'),
  });
});

test('a rule on records of an own type writes to the contact that they name, and is refused where that can’t be told', async () => {
  const machine = { type: 'machine', label: 'Machines', fields: ['name', 'client', 'technician'] };
  const rule = { trigger: { type: 'record.created', entity: 'machine' }, actions: ['flag_hot'] };
  const refusal = async (fieldTypes: { [field: string]: string }): Promise<unknown> => {
    await app.api(saveType, { ...machine, fieldTypes, edit: app.use(customTypes).all().has('machine') });
    return app.api(saveRule, { op: 'save', rule });
  };
  expect(await refusal({})).toMatchObject({ error: expect.stringContaining('Machines have no field that links to a contact') });
  expect(await refusal({ client: 'ref:contact', technician: 'ref:contact' })).toMatchObject({
    error: 'Machines name people in “Client” and “Technician”. Rename the field of the one to write to “Contact”.',
  });
  expect(await refusal({ client: 'ref:contact' })).toMatchObject({ ok: true });
  await app.store.put(tableName('machine'), { id: 'm1', name: 'Pump', client: 'Dana Castell', clientRef: 'contact:dana' });
  await app.store.put(tableName('machine'), { id: 'm2', name: 'Winch', client: 'Somebody' });
  await settled();
  expect(runs()).toEqual(['auto: marked hot', 'auto: Winch names no contact in “Client”']);
  expect(app.store.get('contact', 'dana')).toMatchObject({ hot: true });
});

test('a drafted follow-up waits, goes out as it was edited, and can be discarded with what hangs on it', async () => {
  await scriptAi(app, 'Shall we talk on Friday?');
  await add({ id: 'rule_clicked', trigger: { type: 'clicked' }, actions: ['draft'] });
  await app.use(rules)._engRulesEval([await tracked({ clickCount: 1 })]);
  const [draft] = app.store.getAll('email_send');
  expect(draft).toMatchObject({ status: 'generated', subject: 'Re: Pricing', body: 'Shall we talk on Friday?', contactId: 'dana' });
  const { id } = draft!;
  await app.api(editDraft, { id, body: 'Monday <then>?' });
  expect(await app.api(sendDraft, { id })).toMatchObject({ eml: true, html: expect.stringContaining('Monday &lt;then&gt;?') });
  await app.store.patch('contact', 'dana', { status: 'opt-out' });
  expect(await app.api(sendDraft, { id })).toMatchObject({ ok: false });

  await app.store.put('scheduled_email', { id: 'chained', status: 'pending', parentSendId: id, dueAt: '2999-01-01' });
  expect(await app.api(discardDraft, { id })).toEqual({ ok: true, cancelledFollowups: 1 });
  await app.store.put('email_send', { id: 'old', kind: 'auto_draft' });
  expect(await app.api(discardDrafts, { ids: ['old', 'none'] })).toEqual({ ok: true, updated: 1, missing: 1 });
});

test('two mails that come at once from somebody with Auto-Respond get one drafted answer, and the next gets its own once the user has written', async () => {
  await scriptAi(app, 'Gladly, on Friday.');
  await app.store.patch('contact', 'dana', { autoRespond: true });
  const mail = { contactId: 'dana', subject: 'Pricing', body: 'When?', date: new Date(app.now()).toISOString() };
  await Promise.all(['m1', 'm2'].map((id) => autoRespond({ ...mail, id }, app)));
  await expect.poll(() => app.use(answering).size).toBe(0);
  const drafted = (): unknown[] => app.store.getAll('email_send').map(({ subject }) => subject);
  expect(drafted()).toEqual(['Re: Pricing']);

  for (const id of ['m1', 'm2']) await app.store.put('email', { id, ...mail, replied: true });
  await autoRespond({ ...mail, id: 'm3', subject: 'Delivery', from: 'Dana <dana@home.example>', addr: 'dana@home.example' }, app);
  await expect.poll(() => app.use(answering).size).toBe(0);
  expect(drafted()).toEqual(['Re: Pricing', 'Re: Delivery']);
  expect(app.store.getAll('email_send').at(-1)).toMatchObject({ to: 'dana@home.example' });
});

test('a rule that drafts on a reply answers what they wrote, and drafts nothing once they have their answer', async () => {
  const model = await scriptAi(app, 'New ones leave today.');
  const sent = { messageId: '<sent@x>', contactId: 'dana', to: 'dana.castell@marsvik.example', status: 'sent' };
  await app.store.put('email_send', { id: 'sent', ...sent, subject: 'You’re invited' });
  await add({ trigger: { type: 'replied' }, actions: ['draft'], approve: true });
  const mail = { dir: 'in', addr: sent.to, subject: 'Two probes broke', inReplyTo: sent.messageId } as const;
  /** Gives the approval that the rule asks for. */
  async function arrive(id: string): Promise<string> {
    const date = new Date(app.now()).toISOString();
    const stored = await app.store.put('email', { id, ...mail, date, messageId: `<${id}@x>`, body: `What about ${id}?` });
    for (const { onInbound } of app.gather('mail')) await onInbound?.(stored, app);
    await settled();
    return (await waiting())[0] ?? '';
  }
  const first = await arrive('m1');
  const shown = await app.api(automations, {});
  expect(shown.ok && shown.pending[0]?.view?.sub).toBe('Approving will: draft a follow-up');
  await app.api(settleApproval, { op: 'pending', id: first });
  expect(app.store.getAll('email_send').at(-1)).toMatchObject({ subject: 'Re: Two probes broke', inReplyToEmailId: 'm1' });
  expect(model.asked.at(-1)?.prompt).toContain('What about m1?');

  expect(await arrive('m2')).toBeTruthy();
  await app.store.patch('email', 'm2', { replied: true });
  expect(await app.api(automations, {})).toMatchObject({ pending: [] });
});

test('a new company that was rated before its rule came to it keeps that rating', async () => {
  await app.saveConfig({ aiPersona: { targetCustomer: 'Dairies' } });
  const model = await scriptAi(app, { json: { grade: 'D', score: 30, findings: [] } });
  // Brings the rules that every install begins with.
  await app.api(automations, {});
  const rated = { icpGrade: 'B', icpScore: 71, icpAnalyzedAt: new Date(app.now()).toISOString() };
  await app.store.put('company', { id: 'polar', companyName: 'Polar', ...rated });
  await settled();
  await app.store.put('company', { id: 'fjord', companyName: 'Fjord' });
  await settled();
  expect(runs().filter((line) => line.includes('ICP'))).toEqual(['auto: ICP fit B (71)', 'auto: ICP fit D (30)']);
  expect(model.asked.filter(({ prompt }) => prompt.includes('Dairies'))).toHaveLength(1);
});

test('a rule is offered the events to come, by their days where they share a name', async () => {
  const event = tableName('marketing_event');
  for (const [id, name, date] of [
    ['gala', 'Gala', '2999-05-04'],
    ['may', 'Lunch', '2999-05-12'],
    ['june', 'Lunch', '2999-06-09'],
  ] as const)
    await app.store.put(event, { id, name, date });
  const offered = await app.api(automations, {});
  expect(offered.ok && offered.events.map(({ name }) => name)).toEqual(['Gala', 'Lunch · May 12, 2999', 'Lunch · Jun 9, 2999']);
  for (const id of ['gala', 'may', 'june']) await app.store.remove(event, id);
});

test('a rule opens one deal for a lead, which is the contact’s once the lead is converted', async () => {
  await app.store.put('lead', { id: 'lea', firstName: 'Léa', lastName: 'Dupont', company: 'Nouvelle', email: 'lea@nouvelle.example' });
  const trigger = { type: 'field.changed', entity: 'lead', field: 'status' };
  await add({
    trigger,
    actions: [{ type: 'create_opportunity' }, { type: 'set_field', field: 'title', transform: 'template', value: 'For {name}' }],
  });
  for (const status of ['Qualified', 'Working']) await app.store.patch('lead', 'lea', { status });
  await settled();
  expect(app.store.getAll('opportunity')).toHaveLength(1);
  expect(app.store.get('lead', 'lea')).toMatchObject({ title: 'For Léa Dupont' });
  const { contactId, companyId } = (await app.api(convertLead, { leadId: 'lea' })) as LeadConverted;
  expect(app.store.getAll('opportunity')).toMatchObject([{ contactId, companyId, company: 'Nouvelle' }]);
});

test('what could not be done on a yes waits on, and is done on the next', async () => {
  await app.store.put('followup', { id: 'hello', name: 'Hello', subject: 'Hello', body: '<p>Hi</p>' });
  const trigger = { type: 'field.changed', entity: 'contact', field: 'jobTitle' };
  await add({ trigger, approve: true, actions: [{ type: 'send_template', followupId: 'hello' }] });
  await app.store.patch('contact', 'dana', { email: '', jobTitle: 'Buyer' });
  await settled();
  const [id = ''] = await waiting();
  const note = 'they have no email address';
  expect(await app.api(settleApproval, { op: 'pending', id })).toMatchObject({ results: [{ ok: false, note }] });
  expect(await waiting()).toEqual([id]);
  await app.store.patch('contact', 'dana', { email: 'dana@marsvik.example' });
  expect(await app.api(settleApproval, { op: 'pending', id })).toMatchObject({ results: [{ ok: true }] });
  expect(await waiting()).toEqual([]);
});

test('the log says when somebody is invited already, and who on a zone is nobody on file', async () => {
  await app.store.put(tableName('event'), { id: 'ev', name: 'Harbour day' });
  await add({ trigger: { type: 'zone.view' }, actions: [{ type: 'add_to_event', eventId: 'ev' }] });
  const sea = { type: 'company', rec: app.store.get('company', 'sea')! };
  for (const email of ['dana.castell@marsvik.example', 'dana.castell@marsvik.example', 'kim@other.example'])
    await app.use(rules)._autoEvalEvent('zone.view', sea, { email });
  expect(runs()).toEqual([
    'auto: put on the event’s invitation list',
    'auto: already on the invitation list of “Harbour day”',
    'auto: kim@other.example is not among your contacts',
  ]);
});

test('a follow-up that was not drafted says why', async () => {
  await app.store.put('contact', { id: 'tomas', firstName: 'Tomas', companyId: 'sea' });
  await add({ trigger: { type: 'field.changed', entity: 'contact', field: 'jobTitle' }, actions: ['draft'] });
  for (const id of ['dana', 'tomas']) await app.store.patch('contact', id, { jobTitle: 'Buyer' });
  await settled();
  expect(runs()).toEqual(['auto: No AI provider configured', 'auto: they have no email address']);
});
