import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { route, type Route } from '#core/shared/route.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { isProposal, type Approval } from '#ai/agents/shared/proposal.ts';
import { actOnProposal } from '#ai/agents/shared/queue-routes.ts';
import { keptFromOutside } from '#ai/mcp/server/door.ts';
import { _oppStageOf, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import type { UnsavedRule } from '#outreach/automations/shared/routes.ts';
import { recordTypeOf } from '#outreach/automations/shared/triggers.ts';
import { aFlag, anObject, aText, inputOf, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool } from '../door.ts';
import { _aiResolveByName, listOf, typeNamed } from './arguments.ts';
import { storedKeys } from './field-rules.ts';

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
type Named = { id: string; name?: string }[];
interface Automations {
  ok: true;
  rules: Rule[];
  sequences?: Named;
  lists?: Named;
  followups?: Named;
  events?: Named;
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

const runAutomation: AiTool = {
  name: 'run_automation',
  description: 'Runs a scheduled rule over all its records now. With dry_run it tells what any rule would do, and changes nothing.',
  input_schema: inputOf({ ...whichRule, dry_run: aFlag('Only tell what it would do.') }),
  needs: runRule,
  async run(input, { app }) {
    const { id, name, trigger } = resolveRule((await askSelf(app, automations, {})).rules, input);
    if (input['dry_run'] === true)
      return `Dry run of “${name}”, nothing was changed: ${triedText(await askSelf(app, testRule, { op: 'test', id }))}.`;
    if (trigger?.type !== 'schedule')
      throw new ToolRefusal(`Cannot run “${name}” by hand: it runs by itself when ${_aiWhenWords(trigger)}.`);
    const ran = await askSelf(app, runRule, { op: 'run', id });
    const isOfFields = ran.applied !== undefined || ran.proposed !== undefined;
    const fields = `${counted(ran.applied ?? 0, 'value')} changed, ${ran.proposed ?? 0} waiting for approval`;
    return `✓ Ran “${name}”: ${isOfFields ? fields : previewText(ran, { merge: 'merged', ask: 'waiting for your decision' })}.`;
  },
};

const ruleParts = {
  trigger: anObject(
    `{type, entity, field, to, stage, days, every}. Types: record.created, field.changed, opp.stage, inactive, schedule (every: once, hourly, daily or weekly), ${[...plainTriggers.keys()].join(', ')}.`,
  ),
  conditions: anObject(
    '{match: "all" or "any", rules: [{field, op, value}]}; op is eq, ne, contains, ncontains, starts, ends, empty, nonempty, gt, gte, lt or lte.',
  ),
  actions: {
    type: 'array',
    items: { type: 'object', additionalProperties: true },
    description:
      'Each is {type, …}: flag_hot, task {subject}, pause_sequence, enroll_sequence {sequence}, draft, send_template {template}, add_to_list {list}, add_to_event {event}, set_field {field, value}, move_stage {stage}, create_opportunity, ai_prompt {prompt}, enrich, icp_fit, find_duplicates. Sequences, templates, lists and events go by name.',
  },
  approve: aFlag('Each firing waits for the user’s approval. True for a new rule unless the user says otherwise.'),
  enabled: aFlag('The rule is on.'),
};

/** A model names what an action points at; the rule holds its id, and a stage by its own name. */
function withIds(given: unknown, choices: Automations): Fields & { type?: string } {
  const action: Fields = typeof given === 'string' ? { type: given } : Object(given);
  const { sequence, template, list, event, stage, ...rest } = action;
  if (stage && !_oppStageOf(stage)) throw new ToolRefusal(`There is no stage "${cellText(stage)}". Use one of: ${OPP_STAGES.join(', ')}.`);
  const idOf = (key: string, name: unknown, rows: Named = [], what = key.replace('Id', '')): object =>
    name ? { [key]: _aiResolveByName(rows, String(name), what).id } : {};
  return {
    ...rest,
    ...(stage ? { stage: _oppStageOf(stage) } : {}),
    ...idOf('sequenceId', sequence, choices.sequences),
    ...idOf('followupId', template, choices.followups, 'template'),
    ...idOf('listId', list, choices.lists),
    ...idOf('eventId', event, choices.events),
  };
}

/** With each field under the name by which the records have it. */
function withStoredFields(app: App, rule: Rule): Rule {
  const keyOf = storedKeys(app, recordTypeOf(rule as UnsavedRule));
  const renamed = <Part extends object>(part: Part): Part => {
    const field = firstText(part, 'field');
    return field ? { ...part, field: keyOf(field) } : part;
  };
  const { rules = [], ...match }: { rules?: unknown[] } = Object(rule.conditions);
  return {
    ...rule,
    ...(rule.trigger && { trigger: renamed(rule.trigger) }),
    ...(rules.length > 0 && { conditions: { ...match, rules: rules.map((one) => renamed(Object(one) as object)) } }),
    ...(rule.actions && { actions: rule.actions.map((action) => (typeof action === 'string' ? action : renamed(action))) }),
  };
}

/** A model names a record type and a stage as people do. */
function readTrigger(app: App, { entity, stage, ...rest }: Trigger): Trigger {
  return { ...rest, ...(entity && { entity: typeNamed(app, entity) }), ...(stage && { stage: _oppStageOf(stage) || stage }) };
}

async function save(app: App, rule: Rule, input: ToolInput, choices: Automations): Promise<string> {
  const { trigger: given, conditions, actions, approve, enabled } = input as Rule;
  const trigger = given && readTrigger(app, given);
  const changed: Rule = {
    ...rule,
    ...(trigger && { trigger, ...(trigger.type === 'schedule' && trigger.entity && { entityTypes: [trigger.entity] }) }),
    ...(conditions ? { conditions } : {}),
    ...(actions && { actions: listOf(actions).map((action) => withIds(action, choices)) }),
    ...(typeof approve === 'boolean' && { approve }),
    ...(typeof enabled === 'boolean' && { enabled }),
  };
  if (!changed.name || !changed.trigger?.type)
    throw new ToolRefusal('Nothing was saved: an automation needs a name and a trigger with its type.');
  return lineOf((await askSelf(app, saveRule, { op: 'save', rule: withStoredFields(app, changed) })).rule).slice('- '.length);
}

const createAutomation: AiTool = {
  name: 'create_automation',
  description: 'Creates an automation rule: when the trigger happens and the conditions hold, the actions run.',
  input_schema: inputOf({ name: aText('What the rule is called.'), ...ruleParts }, 'name', 'trigger', 'actions'),
  needs: saveRule,
  async run(input, { app }) {
    const rule = { name: firstText(input, 'name'), enabled: true, approve: true };
    return `✓ Created the automation ${await save(app, rule, input, await askSelf(app, automations, {}))}`;
  },
};

const updateAutomation: AiTool = {
  name: 'update_automation',
  description: 'Changes an automation rule, or switches it on or off. What is not given stays.',
  input_schema: inputOf({ ...whichRule, new_name: aText('Another name for it.'), ...ruleParts }),
  needs: saveRule,
  async run(input, { app }) {
    const choices = await askSelf(app, automations, {});
    const rule = resolveRule(choices.rules, input);
    return `✓ Changed the automation ${await save(app, { ...rule, name: firstText(input, 'new_name') || rule.name }, input, choices)}`;
  },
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

/** Through the routes, which know what an outside assistant may not approve. */
async function settle(app: App, id: string, dismiss: boolean, reason = ''): Promise<string> {
  const row = app.store.get('automation_pending', id);
  if (row?.status !== 'pending')
    throw new ToolRefusal(`Not found: nothing with id ${id || '(none)'} is waiting. Call list_pending_approvals.`);
  const done = dismiss ? '✓ Declined' : '✓ Approved';
  if (!isProposal(row)) {
    const { said, results = [] } = await askSelf(app, settleApproval, { op: 'pending', id, dismiss, reason });
    // A yes is not yet a deed: there may have been nothing to do, or it failed.
    const did = results.map(({ type, ok, note }) => `${note || type}${ok ? '' : ' (failed)'}`).join(', ');
    return `${done}: ${_pendLabel(row)}${phrase('. ', said || did)}`;
  }
  const acted = await app.api(actOnProposal, { verb: dismiss ? 'skip' : 'approve', id });
  if (!acted.ok) throw new ToolRefusal(`Refused: ${acted.error}`);
  if (acted.handoff) throw new ToolRefusal(`Not sent: ${acted.note}. It still waits in Waiting on you.`);
  return `${done}: ${row.title}${dismiss ? '' : ` — ${acted.note}`}`;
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
  run: (input, { app }) => settle(app, firstText(input, 'id'), String(input['dismiss']) === 'true', firstText(input, 'reason')),
};

const actOnAgents: AiTool = {
  name: 'zovira_qvl_act',
  description: 'Approves or declines one proposal that waits in Waiting on you, on the user’s word.',
  input_schema: inputOf({ id: aText('The proposal’s id.'), verb: { type: 'string', enum: ['approve', 'skip'] } }, 'id', 'verb'),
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
