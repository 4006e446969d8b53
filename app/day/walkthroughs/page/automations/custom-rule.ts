/** One rule while the user builds it, and what becomes of it. */
import { OPP_STAGES } from '#book/deals/shared/stages.ts';
import type { UnsavedRule } from '#outreach/automations/shared/routes.ts';
import {
  type Action,
  actionsOf,
  asksFirst,
  type Condition,
  DEFAULT_TASK_SUBJECT,
  faultOf,
  type Rule,
  type Trigger,
} from '#outreach/automations/shared/rule.ts';
import { triggerDefaults } from '#outreach/automations/shared/triggers.ts';

export interface CustomRule {
  trigger: Trigger;
  match: 'all' | 'any';
  conditions: Condition[];
  actions: Action[];
  approve: boolean;
  /** The user chose whether it asks; until then that follows from what it does. */
  approveSet: boolean;
  /** Its summary stands in when this is empty. */
  name: string;
  /** The rule that is edited. */
  edits?: Rule;
}

export const newRule = (): CustomRule => ({
  trigger: { type: '' },
  match: 'all',
  conditions: [],
  actions: [],
  approve: false,
  approveSet: false,
  name: '',
});

const longestName = 110;

/** The types of trigger that are about a record type of the user's choice. */
const ofEntity = ['record.created', 'inactive', 'field.changed'];

/** A name that only sums the rule up follows what the user changes. */
export function editOf(rule: Rule, summary: string): CustomRule {
  const { type, ...settings }: Trigger = rule.trigger ?? { type: '' };
  const entity = type === 'schedule' ? { entity: settings.entity || rule.entityTypes?.[0] || 'company' } : {};
  return {
    trigger: { ...settings, ...entity, type },
    match: rule.conditions?.match === 'any' ? 'any' : 'all',
    conditions: (rule.conditions?.rules ?? []).map((condition) => ({ ...condition })),
    actions: actionsOf(rule).map((action) => ({ ...action })),
    approve: asksFirst(rule),
    approveSet: true,
    name: rule.name === summary.slice(0, longestName) ? '' : (rule.name ?? ''),
    edits: rule,
  };
}

const starts: { readonly [type: string]: Partial<Trigger> } = {
  'record.created': { entity: triggerDefaults.entity },
  'field.changed': { entity: triggerDefaults.entity, field: '' },
  inactive: { entity: triggerDefaults.entity, days: triggerDefaults.quietDays },
  schedule: { entity: 'company', every: 'daily' },
  'task.overdue': { days: 1 },
  'zone.expiring': { days: triggerDefaults.expiryDays },
  'zone.dwell': { minutes: triggerDefaults.minutes },
  opened_multi: { count: triggerDefaults.count },
};
/** A trigger as it begins, with the settings that its type has. */
export const startOf = (type: string): Trigger => ({ ...starts[type], type });

/** The record type that its conditions and actions are given. */
export function kindOf({ type, entity }: Trigger): string {
  if (type === 'schedule' || ofEntity.includes(type)) return entity || triggerDefaults.entity;
  if (type.startsWith('opp.')) return 'opportunity';
  if (type.startsWith('zone.') || type === 'news.found') return 'company';
  return type === 'import.completed' ? 'import_log' : triggerDefaults.entity;
}

export function newAction(type: string): Action {
  if (type === 'task') return { type, subject: DEFAULT_TASK_SUBJECT, assignee: '' };
  return type === 'set_field' ? { type, field: '', transform: 'set', value: '' } : { type };
}

/** These write to people, or tell others of them. */
const needsYes = ['enroll_sequence', 'send_template', 'add_to_event', 'webhook', 'share_zone'];
export function asksByItself({ trigger, actions }: CustomRule): boolean {
  return trigger.type === 'schedule' || actions.some(({ type }) => needsYes.includes(type));
}

/** What a trigger still lacks. */
export function triggerFault({ type, field = '' }: Trigger): string {
  if (!type) return 'Pick what starts it.';
  return type === 'field.changed' && !field.trim() ? 'Say which field to watch.' : '';
}

/** The first thing that keeps the rule from being tried. */
export function faultIn({ trigger, actions }: CustomRule): string {
  const fault = triggerFault(trigger);
  if (fault) return fault;
  if (trigger.type === 'opp.stage' && !trigger.stage) return 'Pick the stage.';
  if (!actions.length) return 'Pick at least one thing for it to do.';
  return faultOf({ actions: actions.map(trimmed) });
}

const trimmed = (action: Action): Action =>
  Object.fromEntries(Object.entries(action).map(([name, value]) => [name, value?.trim() ? value : ''])) as Action;

/** The rule as it is saved; what the builder has no control for stays as it was. */
export function builtRule(custom: CustomRule, summary: (rule: UnsavedRule) => string): UnsavedRule {
  const { trigger: given, match, conditions, actions, approve, name, edits } = custom;
  const { entity, ...trigger } = given;
  const isScheduled = trigger.type === 'schedule';
  const kind = entity || 'company';
  const { id: _id, runs: _runs, lastRunAt: _lastRunAt, entityTypes, maxPerRun, ...kept } = edits ?? {};
  const scope = isScheduled
    ? { entityTypes: entityTypes?.[0] === kind ? entityTypes : [kind], maxPerRun: maxPerRun || 200 }
    : { ...(entityTypes && edits?.trigger?.type !== 'schedule' && { entityTypes }) };
  const rule: UnsavedRule = {
    ...kept,
    ...scope,
    approve,
    trigger: ofEntity.includes(trigger.type) ? { ...trigger, ...(entity && { entity }) } : trigger,
    conditions: { match, rules: conditions.filter(({ field }) => field?.trim()) },
    companyDomainOnly: edits?.companyDomainOnly === true,
    actions: actions.map(
      (action) => Object.fromEntries(Object.entries(action).filter(([key, value]) => key === 'type' || value)) as Action,
    ),
  };
  return { ...rule, name: name.trim() || summary(rule).slice(0, longestName) };
}

export const allStages: readonly string[] = OPP_STAGES;
