import { expect, test } from 'vitest';
import { withCallerMark } from '#core/server/caller-mark.ts';
import { draftFromOutside } from '#ai/agents/shared/queue-routes.ts';
import type { ToolInput } from '../../shared/tool.ts';
import { startToolApp } from '../testing.ts';
import { _pendLabel, previewText } from './automations.ts';

const sequences = [
  { id: 's1', name: 'Pricing' },
  { id: 's2', name: 'Pricing follow-up' },
];
const rules = [
  { id: 'r1', name: 'Hot on reply', enabled: true, trigger: { type: 'replied' }, actions: ['flag_hot'] },
  { id: 'r2', name: 'Merge on Mondays', trigger: { type: 'schedule' }, actions: [{ type: 'find_duplicates' }] },
];

test('a rule is found by its name, and saved with the ids of what its actions name', async () => {
  const posted: ToolInput[] = [];
  await using app = await startToolApp({
    'GET /api/automations': () => ({ ok: true, rules, sequences }),
    'POST /api/automations': (sent) => (
      posted.push(sent),
      { ok: true, rule: sent['rule'], merged: [{ keepId: 'a', mergedNames: ['A', 'B'] }] }
    ),
  });
  expect(await app.read('run_automation', { name: 'nope' })).toBe(
    'No automation is named anything like “nope”. These exist:\n- Hot on reply (id: r1) [on]: when someone replies → flag_hot\n- Merge on Mondays (id: r2) [off]: when schedule → find_duplicates',
  );
  expect(await app.read('run_automation', { name: ' ON ' })).toMatch(/^Several match “ON”/);
  expect(await app.call('run_automation', { id: 'r1' })).toMatchObject({ failed: true });
  expect(await app.read('run_automation', { name: 'merge' })).toBe('✓ Ran “Merge on Mondays”: 1 group merged: 1. a ← A, B.');
  const enrol = (sequence: string): Promise<string> =>
    app.read('update_automation', { id: 'r1', actions: [{ type: 'enroll_sequence', sequence }] });
  expect(await enrol('pric')).toBe('Several sequences match “pric” — which one? Pricing, Pricing follow-up');
  await enrol('pricing');
  await app.read('create_automation', { name: 'Won', trigger: { type: 'opp.won' }, actions: ['task'] });
  expect(posted).toEqual([
    { op: 'run', id: 'r2' },
    { op: 'save', rule: { ...rules[0], actions: [{ type: 'enroll_sequence', sequenceId: 's1' }] } },
    { op: 'save', rule: { name: 'Won', enabled: true, approve: true, trigger: { type: 'opp.won' }, actions: [{ type: 'task' }] } },
  ]);
});

test('a rule holds fields, record types and stages as the records have them', async () => {
  await using app = await startToolApp();
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyIndustry: 'dairy' });
  const conditions = { rules: [{ field: 'industry', op: 'eq', value: 'dairy' }] };
  const given = { name: 'Dairy', trigger: { type: 'schedule', entity: 'account' }, conditions, approve: false };
  await app.read('create_automation', { ...given, actions: [{ type: 'set_field', field: 'Industry', value: 'Milk' }] });
  expect(await app.read('run_automation', { name: 'Dairy' })).toContain('1 value changed');
  expect(app.store.get('company', 'harlow')).toMatchObject({ companyIndustry: 'Milk' });
  const move = (stage: string): Promise<string> =>
    app.read('create_automation', { name: 'Move', trigger: { type: 'opp.stage', stage: 'won' }, actions: [{ type: 'move_stage', stage }] });
  expect(await move('nowhere')).toContain('There is no stage');
  await move('negotiation');
  expect(await app.store.find('automation', { name: 'Move' })).toMatchObject([
    { trigger: { stage: 'Closed Won' }, actions: [{ stage: 'Negotiation' }] },
  ]);
});

test('a rule as models write it acts on what was meant, or is refused before it can act on all or never', async () => {
  await using app = await startToolApp();
  const save = async (rule: ToolInput): Promise<unknown> => {
    const said = await app.read('create_automation', { name: 'Rule', actions: ['task'], ...rule });
    return app.store.get('automation', /\(id: (\w+)\)$/.exec(said)?.[1] ?? '') ?? said;
  };
  const quiet = { type: 'inactive', entity: 'deal', days: '14' };
  expect(await save({ trigger: { type: 'deal_won' } })).toMatchObject({ trigger: { type: 'opp.won' } });
  expect(await save({ trigger: { type: 'opp.stage', to: 'proposal' } })).toMatchObject({ trigger: { stage: 'Proposal' } });
  expect(await save({ trigger: quiet, conditions: [{ field: 'deal stage', operator: 'is', value: 'proposal' }] })).toMatchObject({
    trigger: { entity: 'opportunity', days: 14 },
    conditions: { match: 'all', rules: [{ field: 'stage', op: 'eq', value: 'Proposal' }] },
  });
  expect(await save({ trigger: quiet, conditions: { any: [{ field: 'amount', op: '>', value: 10_000 }] } })).toMatchObject({
    conditions: { match: 'any', rules: [{ field: 'amount', op: 'gt', value: '10000' }] },
  });
  const fit = { field: 'Fit score', op: 'gt', value: 80 };
  expect(await save({ trigger: { type: 'record.created', entity: 'company' }, conditions: [fit] })).toMatchObject({
    conditions: { rules: [{ field: 'icpScore' }] },
  });
  const byOwner = { field: 'owner', op: 'eq', value: 'Ann Lee' };
  expect(await save({ trigger: { type: 'record.created', entity: 'company' }, conditions: [byOwner] })).toMatchObject({
    conditions: { rules: [{ field: 'accountOwner' }] },
  });
  expect(await app.read('create_automation', { name: 'Stuck', trigger: quiet, actions: [{ type: 'task', subject: 'Call' }] })).toContain(
    '“Stuck” (on), when an opportunity has no touch for 14 days: create task “Call”. It asks first each time.',
  );
  await app.read('update_automation', { name: 'Stuck', trigger: { days: 21 } });
  expect(await app.store.find('automation', { name: 'Stuck' })).toMatchObject([
    { trigger: { type: 'inactive', entity: 'opportunity', days: 21 } },
  ]);
  const refused: [ToolInput, string][] = [
    [{ trigger: { type: 'deal.stale', days: 14 } }, 'There is no trigger "deal.stale"'],
    [{ trigger: { type: 'inactive', days: 14 } }, 'say in the trigger’s entity'],
    [{ trigger: { ...quiet, days: 'two weeks' } }, 'days must be a number'],
    [{ trigger: { type: 'schedule', entity: 'deal', every: 'every Monday' } }, 'on no day of choice'],
    [{ trigger: quiet, conditions: { stage: 'Proposal' } }, 'conditions are {match'],
    [{ trigger: quiet, conditions: [{ field: 'mood', op: 'ne', value: 'bad' }] }, 'no opportunity has a field "mood"'],
    [{ trigger: 'replied', conditions: [{ field: 'company', value: 'Harlow' }] }, 'has no conditions'],
    [{ trigger: 'opp.won', actions: [{ type: 'send_email' }] }, 'no rule can do "send_email"'],
    [{ trigger: 'opp.won', actions: [{ type: 'task', due_in_days: 3 }] }, 'task takes no due_in_days'],
  ];
  for (const [rule, why] of refused) expect(await save(rule)).toContain(why);
});

test('sweeps and approvals are told in few words', () => {
  const verb = { merge: 'merged', ask: 'asked' };
  const merged = Array.from({ length: 12 }, () => ({ keepId: 'k', mergedNames: ['m'] }));
  expect(previewText({ merged, queued: [{ names: ['a', 'b'] }], skipped: [{ why: 'x' }, { why: 'y' }] }, verb)).toMatch(
    /^12 groups merged: 1\. k ← m;.* 10\. k ← m; and 2 more\. 1 asked: 1\. a \/ b \[\?\]\. 2 skipped \(x, …\)$/,
  );
  expect(previewText({ skipped: [{ why: 'cap reached' }] }, verb)).toBe('nothing to act on — the book is clean for this rule');
  expect(_pendLabel({ id: 'p', kind: 'field_sweep', changes: [{ et: 'contact', id: 'c', field: 'f' }] })).toBe('Update fields — 1 change');
});

test('an enrolment counts only when somebody was enrolled', async () => {
  let answer = { ok: true, enrolled: 1, blocked: 0 };
  await using app = await startToolApp({ 'POST /api/sequence/enroll': () => answer });
  await Promise.all([app.store.put('contact', { id: 'ann' }), ...sequences.map((one) => app.store.put('sequence', one))]);
  const enrol = (): Promise<unknown> => app.call('enroll_in_sequence', { contact_ids: ['ann'], sequence: 'follow' });
  expect(await enrol()).toEqual({
    result: '✓ Enrolled 1 person in Pricing follow-up.',
    actions: [{ type: 'sequence_enroll', sequenceName: 'Pricing follow-up' }],
  });
  answer = { ok: true, enrolled: 0, blocked: 1 };
  expect(await enrol()).toMatchObject({ failed: true, actions: [] });
});

test('by no tool can an outside assistant approve the mail that it drafted', async () => {
  await using app = await startToolApp({ 'POST /api/brief/send-draft': () => ({ ok: true }) });
  const drafted = await app.api(draftFromOutside, { to: 'ann@harlow.test', subject: 'Hi', body: 'Hello' });
  const id = drafted.ok ? drafted.proposal.id : '';
  for (const name of ['resolve_approval', 'zovira_qvl_act'])
    expect(await withCallerMark('mcp', () => app.read(name, { id, verb: 'approve' }))).toMatch(/^Refused/);
  expect(await app.read('list_pending_approvals')).toContain(id);
  expect(await withCallerMark('mcp', () => app.read('zovira_qvl_act', { id, verb: 'skip' }))).toBe('✓ Declined: Email Claude drafted: Hi');
});

test('the assistant is told what came of an approval', async () => {
  await using app = await startToolApp();
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', email: 'ann@harlow.test', status: 'Do not contact' });
  const actions = [{ type: 'send_template', followupId: 'hello' }];
  await app.store.put('followup', { id: 'hello', name: 'Hello', subject: 'Hello', body: 'Hello' });
  await app.store.put('automation', { id: 'r1', name: 'Greet', enabled: true, approve: true, trigger: { type: 'email.bounced' }, actions });
  const about = { ruleId: 'r1', ruleName: 'Greet', event: 'email.bounced', entityType: 'contact', entityId: 'ann', who: 'Ann' };
  await app.store.put('automation_pending', { id: 'p1', status: 'pending', ...about });
  expect(await app.read('resolve_approval', { id: 'p1' })).toBe('✓ Approved: Greet on Ann. not sent: they must not be contacted');
});
