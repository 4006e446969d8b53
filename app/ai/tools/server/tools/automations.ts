import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { route, type Route } from '#core/shared/route.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { isProposal, type Approval } from '#ai/agents/shared/proposal.ts';
import { actOnProposal } from '#ai/agents/shared/queue-routes.ts';
import { keptFromOutside } from '#ai/mcp/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { UnsavedRule } from '#outreach/automations/shared/routes.ts';
import { aFlag, anObject, aText, inputOf, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool, type ToolCall } from '../door.ts';
import { listOf } from './arguments.ts';
import { auditSaid } from './audit.ts';
import { readRule, wordsOf, type Choices } from './rule-arguments.ts';

interface Trigger {
  type?: string;
  entity?: string;
  field?: string;
  to?: string;
  stage?: string;
}
interface Rule {
  id?: string;
  name?: string;
  enabled?: boolean;
  approve?: boolean;
  trigger?: Trigger;
  conditions?: unknown;
  entityTypes?: unknown[];
  actions?: (string | { type?: string })[];
  runs?: number;
  lastRunAt?: string;
}
/** What a sweep for duplicates did, or would do. */
export interface Swept {
  merged?: { keepId: string; keptName?: string; mergedNames?: string[] }[];
  queued?: { names?: string[]; reason?: string }[];
  skipped?: { why?: string }[];
}
interface Tried {
  ok: true;
  sweep?: boolean;
  count?: number;
  wouldMerge?: Swept['merged'];
  wouldAsk?: Swept['queued'];
  sample?: { who: string };
  wouldRun?: boolean;
  note?: string;
}
interface Automations extends Choices {
  ok: true;
  rules: Rule[];
}

const path = '/api/automations';
const automations: Route<object, Automations> = route('GET', path);
const saveRule: Route<{ op: 'save'; rule: Rule }, { ok: true; rule: Rule }> = route('POST', path);
const testRule: Route<{ op: 'test'; id: string }, Tried> = route('POST', path);
/** Runs a rule that goes over all records now, ahead of its clock; a field sweep answers what it applied and what it proposed. */
const runRule: Route<{ op: 'run'; id: string }, { ok: true; applied?: number; proposed?: number } & Swept> = route('POST', path);
interface Settled {
  ok: true;
  said?: string;
  results?: { type: string; ok: boolean; note: string }[];
}
const settleApproval: Route<{ op: 'pending'; id: string; dismiss: boolean; reason: string }, Settled> = route('POST', path);

const plainTriggers: ReadonlyMap<string, string> = new Map(
  Object.entries({
    replied: 'someone replies',
    clicked: 'someone clicks a tracked link',
    opened: 'someone opens an email',
    opened_multi: 'someone opens repeatedly',
    'opp.won': 'a deal is won',
    'opp.lost': 'a deal is lost',
    'email.bounced': 'an email bounces',
    'email.unsubscribed': 'someone unsubscribes',
    'sequence.finished': 'a sequence finishes',
    'task.overdue': 'a task goes overdue',
    'event.attended': 'someone attends an event',
    'event.noshow': 'someone no-shows an event',
    'news.found': 'new headlines appear for a record with News Watch on',
  }),
);

export function _aiWhenWords({ type = '', entity, field, to, stage }: Trigger = {}): string {
  if (type === 'record.created') return `a ${entity || 'record'} is created`;
  if (type === 'field.changed') return `a ${entity || 'record'}’s ${field || 'field'} ${to ? `becomes ${to}` : 'changes'}`;
  if (type === 'opp.stage') return `a deal ${stage ? `reaches ${stage}` : 'moves stage'}`;
  return plainTriggers.get(type) ?? type;
}

function lineOf({ id, name, enabled, approve, trigger, actions = [], runs }: Rule): string {
  const deeds = actions.map((action) => (typeof action === 'string' ? action : action.type)).join(', ') || 'only logs';
  const state = `${enabled ? 'on' : 'off'}${approve ? ', asks first' : ''}${runs ? `, ${counted(runs, 'run')}` : ''}`;
  return `- ${name || '(unnamed)'} (id: ${id}) [${state}]: when ${_aiWhenWords(trigger)} → ${deeds}`;
}

function resolveRule(rules: readonly Rule[], input: ToolInput): Rule & { id: string } {
  const [id, name] = [firstText(input, 'id'), firstText(input, 'name')];
  if (!id && !name) throw new ToolRefusal('Say which automation — by name, or by id from list_automations.');
  const found = rules.filter((rule) => (id ? rule.id === id : rule.name?.toLowerCase().includes(name.toLowerCase())));
  if (found.length === 1) return { ...found[0], id: found[0]?.id ?? '' };
  if (id) throw new ToolRefusal(`No automation has id ${id}. Call list_automations for the real ids.`);
  if (found.length) throw new ToolRefusal(`Several match “${name}” — which one?\n${found.map(lineOf).join('\n')}`);
  throw new ToolRefusal(`No automation is named anything like “${name}”. These exist:\n${rules.map(lineOf).join('\n') || '(none)'}`);
}

export function previewText({ merged = [], queued = [], skipped = [] }: Swept, verb: { merge: string; ask: string }): string {
  const numbered = (lines: string[]): string =>
    lines
      .slice(0, 10)
      .map((line, at) => `${at + 1}. ${line}`)
      .join('; ') + (lines.length > 10 ? `; and ${lines.length - 10} more` : '');
  const reasons = skipped.flatMap(({ why }) => (why && !why.includes('cap reached') ? why : []));
  const parts = [
    phrase(
      `${counted(merged.length, 'group')} ${verb.merge}: `,
      numbered(merged.map(({ keepId, keptName, mergedNames = [] }) => `${keptName || keepId} ← ${mergedNames.join(', ')}`)),
    ),
    phrase(`${queued.length} ${verb.ask}: `, numbered(queued.map(({ names = [], reason }) => `${names.join(' / ')} [${reason || '?'}]`))),
    phrase(`${reasons.length} skipped (`, reasons[0], reasons.length > 1 ? ', …)' : ')'),
  ];
  return parts.filter(Boolean).join('. ') || 'nothing to act on — the book is clean for this rule';
}

export function _pendLabel({ id, kind, ruleName, who, entityId, count, changes = [], payload }: Approval): string {
  if (kind === 'field_sweep') return `${ruleName || 'Update fields'} — ${counted(count ?? changes.length, 'change')}`;
  if (kind !== 'merge') return `${ruleName || 'Automation'} on ${who || entityId}`;
  const [kept, ...others] = listOf(payload?.['names']);
  return kept ? `${kept} ← ${others.join(', ')}` : who || id;
}

const whichRule = { id: aText('The rule’s id, from list_automations.'), name: aText('Or its name.') };

const listAutomations: AiTool = {
  name: 'list_automations',
  description: 'Lists the automation rules with their ids.',
  input_schema: inputOf(),
  needs: automations,
  async run(_, { app }) {
    const { rules } = await askSelf(app, automations, {});
    return [`${counted(rules.length, 'automation')}${rules.length ? ':' : '.'}`, ...rules.map(lineOf)].join('\n');
  },
};

function triedText({ sweep, count, wouldMerge, wouldAsk, sample, wouldRun, note }: Tried): string {
  if (!sweep) return sample ? `it would ${wouldRun ? '' : 'not '}fire for ${sample.who}` : note || 'there is no record to try it on yet';
  if (!wouldMerge && !wouldAsk) return `it would make ${counted(count ?? 0, 'change')}`;
  return previewText({ merged: wouldMerge, queued: wouldAsk }, { merge: 'would merge', ask: 'would be asked about' });
}

async function runnable(app: App, input: ToolInput): Promise<Rule & { id: string }> {
  const rule = resolveRule((await askSelf(app, automations, {})).rules, input);
  if (rule.trigger?.type === 'schedule') return rule;
  throw new ToolRefusal(`Cannot run “${rule.name}” by hand: it runs by itself when ${_aiWhenWords(rule.trigger)}.`);
}

const runAutomation: AiTool = {
  name: 'run_automation',
  description: 'Runs a scheduled rule over all its records now. With dry_run it tells what any rule would do, and changes nothing.',
  input_schema: inputOf({ ...whichRule, dry_run: aFlag('Only tell what it would do.') }),
  needs: runRule,
  async foresee(input, { app }) {
    const { name, id } = await runnable(app, input);
    return `runs “${name}” now: ${triedText(await askSelf(app, testRule, { op: 'test', id }))}`;
  },
  async run(input, { app }) {
    if (input['dry_run'] === true) {
      const { id, name } = resolveRule((await askSelf(app, automations, {})).rules, input);
      return `Dry run of “${name}”, nothing was changed: ${triedText(await askSelf(app, testRule, { op: 'test', id }))}.`;
    }
    const { id, name } = await runnable(app, input);
    const ran = await askSelf(app, runRule, { op: 'run', id });
    const isOfFields = ran.applied !== undefined || ran.proposed !== undefined;
    const fields = `${counted(ran.applied ?? 0, 'value')} changed, ${ran.proposed ?? 0} waiting for approval`;
    return `✓ Ran “${name}”: ${isOfFields ? fields : previewText(ran, { merge: 'merged', ask: 'waiting for your decision' })}.`;
  },
};

const ruleParts = {
  trigger: anObject(
    `{type, entity, field, to, stage, days, every}. Types: record.created, field.changed, opp.stage, inactive (no mail, call or meeting for so many days), schedule (every: once, hourly, daily or weekly), ${[...plainTriggers.keys()].join(', ')}.`,
  ),
  conditions: anObject(
    '{match: "all" or "any", rules: [{field, op, value}]}; op is eq, ne, contains, ncontains, starts, ends, empty, nonempty, gt, gte, lt or lte.',
  ),
  actions: {
    type: 'array',
    items: { type: 'object', additionalProperties: true },
    description:
      'Each is {type, …}: flag_hot, task {subject}, notify {text}, note {text}, pause_sequence, enroll_sequence {sequence}, draft, send_template {template}, add_to_list {list}, add_to_event {event}, set_field {field, value}, move_stage {stage}, create_opportunity, ai_prompt {prompt}, enrich, icp_fit, find_duplicates. Sequences, templates, lists and events go by name.',
  },
  approve: aFlag('Each firing waits for the user’s approval. True for a new rule unless the user says otherwise.'),
  enabled: aFlag('The rule is on.'),
};

/** The rule that the arguments make, and what the user is told of it. */
async function made(app: App, rule: Rule, input: ToolInput, choices: Automations): Promise<{ rule: Rule; words: string }> {
  const read = await readRule(app, rule as UnsavedRule, input, choices);
  return { rule: read, words: `“${read.name}” (${read.enabled ? 'on' : 'off'}), ${wordsOf(app, read, choices)}` };
}

async function newRule(input: ToolInput, { app }: ToolCall): ReturnType<typeof made> {
  if (!listOf(input['actions']).length) throw new ToolRefusal('Nothing was saved: say in actions what the automation does.');
  return made(app, { name: firstText(input, 'name'), enabled: true, approve: true }, input, await askSelf(app, automations, {}));
}

async function changedRule(input: ToolInput, { app }: ToolCall): ReturnType<typeof made> {
  const choices = await askSelf(app, automations, {});
  const rule = resolveRule(choices.rules, input);
  return made(app, { ...rule, name: firstText(input, 'new_name') || rule.name }, input, choices);
}

async function save({ app }: ToolCall, { rule, words }: Awaited<ReturnType<typeof made>>): Promise<string> {
  const { id } = (await askSelf(app, saveRule, { op: 'save', rule })).rule;
  return `${words} (id: ${id})`;
}

const createAutomation: AiTool = {
  name: 'create_automation',
  description: 'Creates an automation rule: when the trigger happens and the conditions hold, the actions run.',
  input_schema: inputOf({ name: aText('What the rule is called.'), ...ruleParts }, 'name', 'trigger', 'actions'),
  needs: saveRule,
  foresee: async (input, call) => `creates the automation ${(await newRule(input, call)).words}`,
  run: async (input, call) => `✓ Created the automation ${await save(call, await newRule(input, call))}`,
};

const updateAutomation: AiTool = {
  name: 'update_automation',
  description: 'Changes an automation rule, or switches it on or off. What is not given stays.',
  input_schema: inputOf({ ...whichRule, new_name: aText('Another name for it.'), ...ruleParts }),
  needs: saveRule,
  foresee: async (input, call) => `changes the automation to ${(await changedRule(input, call)).words}`,
  run: async (input, call) => `✓ Changed the automation ${await save(call, await changedRule(input, call))}`,
};

const listApprovals: AiTool = {
  name: 'list_pending_approvals',
  description: 'Lists all that waits for the user’s approval, with the ids that resolve_approval and zovira_qvl_act take.',
  input_schema: inputOf(),
  async run(_, { app }) {
    const isKept = await keptFromOutside(app);
    const ofRules = (await app.store.find('automation_pending', { status: 'pending' })).filter((row) => !isProposal(row) && !isKept(row));
    const proposed = (await app.use(proposals).pending()).filter((row) => !isKept(row));
    const lines = [
      ...proposed.map(({ id, title, who }) => `- [${id}] ${title}${phrase(' (', who, ')')}`),
      ...ofRules.map((row) => `- [${row.id}] ${_pendLabel(row)}`),
    ];
    return lines.length
      ? [`${lines.length} waiting${lines.length > 50 ? ', of which the first 50' : ''}:`, ...lines.slice(0, 50)].join('\n')
      : 'Nothing is waiting.';
  },
};

function waitingWith({ store }: App, id: string): Approval {
  const row = store.get('automation_pending', id);
  if (row?.status !== 'pending')
    throw new ToolRefusal(`Not found: nothing with id ${id || '(none)'} is waiting. Call list_pending_approvals.`);
  return row;
}

function settling(app: App, id: string, dismiss: boolean): string {
  const row = waitingWith(app, id);
  return `${dismiss ? 'declines' : 'approves'}: ${isProposal(row) ? row.title : _pendLabel(row)}`;
}

/** Through the routes, which know what an outside assistant may not approve. */
async function settle(app: App, id: string, dismiss: boolean, reason = ''): Promise<string> {
  const row = waitingWith(app, id);
  const done = dismiss ? '✓ Declined' : '✓ Approved';
  if (!isProposal(row)) {
    const { said, results = [] } = await askSelf(app, settleApproval, { op: 'pending', id, dismiss, reason });
    // A yes is not yet a deed: there may have been nothing to do, or it failed.
    const did = results.map(({ type, ok, note }) => `${note || type}${ok ? '' : ' (failed)'}`).join(', ');
    return auditSaid(app, 'approval', `${done}: ${_pendLabel(row)}${phrase('. ', said || did)}`);
  }
  const acted = await app.api(actOnProposal, { verb: dismiss ? 'skip' : 'approve', id });
  if (!acted.ok) throw new ToolRefusal(`Refused: ${acted.error}`);
  if (acted.handoff) throw new ToolRefusal(`Not sent: ${acted.note}. It still waits in Waiting on you.`);
  return auditSaid(app, 'approval', `${done}: ${row.title}${dismiss ? '' : ` — ${acted.note}`}`);
}

const resolveApproval: AiTool = {
  name: 'resolve_approval',
  description: 'Approves or dismisses one action that an automation queued, on the user’s word.',
  input_schema: inputOf(
    {
      id: aText('From list_pending_approvals.'),
      dismiss: aFlag('Dismisses it in place of approving.'),
      reason: aText('Why it is dismissed.'),
    },
    'id',
  ),
  foresee: (input, { app }) => settling(app, firstText(input, 'id'), String(input['dismiss']) === 'true'),
  run: (input, { app }) => settle(app, firstText(input, 'id'), String(input['dismiss']) === 'true', firstText(input, 'reason')),
};

const actOnAgents: AiTool = {
  name: 'zovira_qvl_act',
  description: 'Approves or declines one proposal that waits in Waiting on you, on the user’s word.',
  input_schema: inputOf({ id: aText('The proposal’s id.'), verb: { type: 'string', enum: ['approve', 'skip'] } }, 'id', 'verb'),
  foresee: (input, { app }) => settling(app, firstText(input, 'id'), firstText(input, 'verb') === 'skip'),
  run(input, { app }) {
    const verb = firstText(input, 'verb');
    if (verb !== 'approve' && verb !== 'skip') throw new ToolRefusal('verb is approve or skip.');
    return settle(app, firstText(input, 'id'), verb === 'skip');
  },
};

export const automationTools: AiTool[] = [
  listAutomations,
  runAutomation,
  createAutomation,
  updateAutomation,
  listApprovals,
  resolveApproval,
  actOnAgents,
];
