import type { NoticedNews } from '#book/companies/shared/news-texts.ts';
import type { BaseRecord } from '#core/shared/records.ts';

export interface Trigger {
  type: string;
  entity?: string;
  field?: string;
  /** What the field becomes; any change when empty. */
  to?: string;
  every?: string;
  stage?: string;
  days?: number;
  minutes?: number;
  count?: number;
  zoneKind?: string;
}

export interface Condition {
  field?: string;
  /** `eq` when absent. */
  op?: string;
  value?: unknown;
}
export interface Conditions {
  /** `any`: one condition is enough. */
  match?: string;
  rules?: Condition[];
}

/** The parameters that an action may have; each type reads its own. */
export const actionParameters = [
  'subject',
  'assignee',
  'sequenceId',
  'followupId',
  'listId',
  'eventId',
  'field',
  'transform',
  'value',
  'from',
  'to',
  'stage',
  'prompt',
  'url',
  'text',
] as const;
export type ActionParameter = (typeof actionParameters)[number];
export type Action = { type: string } & { [Name in ActionParameter]?: string };

/** When the trigger happens to a record that passes the gates, the actions run. */
export interface Rule extends BaseRecord {
  name?: string;
  enabled?: boolean;
  /** A walkthrough's unfinished copy. */
  draft?: boolean;
  recipe?: string;
  /** Every firing waits for the user's approval. */
  approve?: boolean;
  trigger?: Trigger;
  conditions?: Conditions;
  companyDomainOnly?: boolean;
  /** A plain text is a type without parameters. */
  actions?: (Action | string)[];
  /** The one type that a scheduled rule goes over, or those that an engagement rule may fire for. */
  entityTypes?: string[];
  sources?: string[];
  minScore?: number;
  maxPerRun?: number;
  /** Of older rules: the sequence for an enrolment that names none. */
  sequenceId?: string;
  lastRunAt?: string;
  runs?: number;
}

export interface ActionResult {
  type: string;
  ok: boolean;
  /** What it did, or why it did nothing. */
  note: string;
  /** There was nothing to do, or it may not be done. */
  isIdle?: boolean;
}

export interface Run extends BaseRecord {
  ruleId: string;
  ruleName: string;
  event: string;
  entityType?: string;
  entityId?: string;
  who?: string;
  results: ActionResult[];
  mode: 'auto' | 'approved' | 'sweep';
  kind?: 'field_sweep' | 'merge';
  summary?: { [what: string]: number };
  at: string;
}

/** What an event tells beside its record; a trigger's parameters are compared with it. */
export type Details = { readonly [detail: string]: unknown };

/** Actions of one firing that wait until this computer has a connection. */
export interface Unsent extends BaseRecord {
  ruleId: string;
  event: string;
  entityType: string;
  entityId: string;
  details: Details;
  actions: Action[];
  /** The generation of the record that fired the rule. */
  depth: number;
  at: string;
  /** As it was then. */
  rule?: Rule;
  /** The user said yes to it, whether or not its rule is on. */
  isApproved?: boolean;
}

interface HotMark {
  hot?: boolean | undefined;
  hotAt?: string | undefined;
  hotReason?: string | undefined;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    automation: Rule;
    automation_run: Run;
    automation_state: BaseRecord & { engSeeded?: boolean };
    /** A rule on the clock has fired for this record, as it was at `stamp`. */
    automation_mark: BaseRecord & {
      ruleId: string;
      stamp: string;
      at?: number;
      /** The user said “Not now”: from then on it may ask again. */
      againAt?: number;
    };
    automation_unsent: Unsent;
  }
}
declare module '#book/contacts/shared/contact.ts' {
  interface Contact extends HotMark {
    /** A mail from them gets a drafted answer. */
    autoRespond?: boolean;
  }
}
declare module '#book/leads/shared/lead.ts' {
  interface Lead extends HotMark {}
}
declare module '#ai/agents/shared/proposal.ts' {
  interface Approval {
    /** Of the event that made a rule ask. */
    details?: Details;
    dismissedAt?: string;
    dismissReason?: string;
    dismissNote?: string;
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Read only until the rules stand in their table. */
    engagementRules: Rule[];
    /** Opens and clicks from these domains fire no rule. */
    engIgnoreDomains: string[];
  }
}
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    automation_notice: { id: string; title: string; text: string; news?: NoticedNews };
  }
}

export const MOST_ACTIONS = 5;
export const DEFAULT_TASK_SUBJECT = 'Follow up: {name}';
export const DEFAULT_STAGE = 'Prospecting';

export function _engDefaultRules(): Rule[] {
  const rules: Rule[] = [
    { id: 'rule_clicked', name: 'Link clicked → mark hot + follow-up task', trigger: { type: 'clicked' }, actions: ['flag_hot', 'task'] },
    { id: 'rule_opens3', name: 'Opened 3+ times → mark hot', trigger: { type: 'opened_multi', count: 3 }, actions: ['flag_hot'] },
    {
      id: 'rule_company_new',
      name: 'When a new company is created → enrich, Lighthouse, ICP fit',
      trigger: { type: 'record.created', entity: 'company' },
      actions: ['enrich', 'lighthouse', 'icp_fit'],
    },
    {
      id: 'rule_reply_pause',
      name: 'Reply received → pause their sequence + mark hot',
      trigger: { type: 'replied' },
      actions: ['pause_sequence', 'flag_hot'],
    },
  ];
  return rules.map((rule) => ({ ...rule, enabled: true }));
}

/** The actions as objects, each with the parameters that an older rule keeps at its top. */
export function actionsOf({ actions = [], sequenceId }: Omit<Rule, 'id'>): Action[] {
  return actions
    .map((action): Action => (typeof action === 'string' ? { type: action } : action))
    .map((action) => (action.type === 'enroll_sequence' && sequenceId && !action.sequenceId ? { ...action, sequenceId } : action));
}

const has = (rule: Omit<Rule, 'id'>, type: string): boolean => actionsOf(rule).some((action) => action.type === type);

export function isDuplicateSweep(rule: Omit<Rule, 'id'>): boolean {
  return rule.trigger?.type === 'schedule' && has(rule, 'find_duplicates');
}

export function _isFieldSweepRule(rule: Omit<Rule, 'id'>): boolean {
  return rule.trigger?.type === 'schedule' && has(rule, 'set_field') && !isDuplicateSweep(rule);
}

/** What goes over the whole book asks unless it is told not to. */
export function asksFirst(rule: Omit<Rule, 'id'>): boolean {
  return rule.trigger?.type === 'schedule' ? rule.approve !== false : rule.approve === true;
}

const required: { readonly [type: string]: readonly [ActionParameter, string] } = {
  enroll_sequence: ['sequenceId', 'Pick the sequence to enroll them in.'],
  add_to_list: ['listId', 'Pick the list.'],
  send_template: ['followupId', 'Pick the template to send.'],
  add_to_event: ['eventId', 'Pick the event.'],
  set_field: ['field', 'Say which field to set.'],
  move_stage: ['stage', 'Pick the stage to move it to.'],
  ai_prompt: ['prompt', 'Write the AI prompt.'],
};

/** The sentence for a parameter that an action can't do without; empty when it lacks none. */
export function missingIn(action: Action): string {
  if (action.type === 'webhook') return /^https:\/\/\S+$/i.test(action.url ?? '') ? '' : 'The webhook needs an https:// address.';
  const [name, sentence] = Object.hasOwn(required, action.type) ? required[action.type]! : [];
  return name && sentence && !action[name] ? sentence : '';
}

/** The first thing that keeps a rule's actions from running; a rule without any only logs its matches. */
export function faultOf(rule: Omit<Rule, 'id'>): string {
  const actions = actionsOf(rule);
  if (actions.length > MOST_ACTIONS) return 'Five actions is the most one automation runs — make a second one for more.';
  return actions.map(missingIn).find(Boolean) ?? '';
}

/** What each action does, as its box in the builder says. */
export const actionLabels: ReadonlyMap<string, string> = new Map([
  ['flag_hot', 'mark hot'],
  ['task', 'create a task'],
  ['pause_sequence', 'pause their sequence'],
  ['enroll_sequence', 'enroll in a sequence'],
  ['draft', 'draft a follow-up'],
  ['send_template', 'send a template'],
  ['add_to_list', 'add to a list'],
  ['add_to_event', 'invite to an event'],
  ['set_field', 'set a field'],
  ['move_stage', 'move the stage'],
  ['create_opportunity', 'create an opportunity'],
  ['ai_prompt', 'ask the AI'],
  ['webhook', 'call a webhook'],
  ['enrich', 'enrich the company'],
  ['lighthouse', 'audit its website'],
  ['icp_fit', 'rate its ICP fit'],
  ['note', 'write a note'],
  ['notify', 'tell me'],
  ['find_duplicates', 'find duplicates'],
  ['share_zone', 'share a zone'],
]);

/** An action in plain words, as a dry run lists it. */
export function describe(action: Action, rule: Omit<Rule, 'id'>): string {
  const { type, subject, assignee, stage, url, field, transform } = action;
  if (type === 'task') return `create task “${subject || DEFAULT_TASK_SUBJECT}”${assignee ? ` for ${assignee}` : ''}`;
  if (type === 'enroll_sequence') return 'enroll in sequence';
  if (type === 'send_template') return 'send template email (REAL send)';
  if (type === 'create_opportunity') return `create opportunity (${stage || DEFAULT_STAGE})`;
  if (type === 'move_stage') return `move stage to ${stage || '?'}`;
  if (type === 'webhook') return `POST to ${url || '?'}`;
  if (type === 'set_field' && transform === 'guess_email')
    return `guess ${field || 'email'} from the account’s domain + colleagues’ pattern (when empty)`;
  if (type === 'find_duplicates')
    return `scan for duplicates and ${rule.approve === false ? 'merge on hard evidence, ask on name-only matches' : 'ask before merging'}`;
  return type.replaceAll('_', ' ');
}
