import { comparable } from '#book/records/shared/comparable.ts';
import { _rowVal } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { displayText } from './conditions.ts';
import type { Details, Rule, Trigger } from './rule.ts';

/** Evaluated on tracked mails, and gated by their scope in place of conditions. */
export const engagementTriggers: readonly string[] = ['clicked', 'opened', 'opened_multi', 'replied'];

export const triggerDefaults = { entity: 'contact', quietDays: 14, expiryDays: 7, minutes: 5, count: 3 } as const;

/** The type of the record that a rule's conditions and actions are given. */
export function recordTypeOf({ trigger, entityTypes }: Omit<Rule, 'id'>): string {
  const { type = '', entity } = trigger ?? {};
  if (type === 'schedule' || engagementTriggers.includes(type)) return entityTypes?.[0] || entity || triggerDefaults.entity;
  if (type.startsWith('opp.')) return 'opportunity';
  // A page on homes belongs to no account, but to the people who read it.
  if (type.startsWith('zone.') && /^(home|seller)$/.test(trigger?.zoneKind ?? '')) return 'contact';
  if (type.startsWith('zone.') || type === 'news.found') return 'company';
  if (type === 'import.completed') return 'import_log';
  return (/^(record\.created|field\.changed|inactive)$/.test(type) && entity) || triggerDefaults.entity;
}

const same = (a: unknown, b: unknown): boolean => comparable(displayText(a)) === comparable(displayText(b));

/**
 * Whether an event of the trigger's type fits its parameters. The details: `previous`, the record before a change; `stage`;
 * `minutes` spent; `days` left to a zone, or of silence or lateness; `zoneKind`. With `minutesBefore` or `daysBefore`, only
 * the event that passes the trigger's mark fits.
 */
export function triggerMatches(trigger: Trigger, { type, rec }: { type: string; rec: object }, details: Details): boolean {
  const [minutes, days] = [Number(details['minutes']), Number(details['days'])];
  if (trigger.type.startsWith('zone.') && trigger.zoneKind && trigger.zoneKind !== details['zoneKind']) return false;
  switch (trigger.type) {
    case 'record.created':
      return type === recordTypeOf({ trigger });
    case 'field.changed': {
      const [before, now] = [Object(details['previous']), rec].map((record) => _rowVal(record, trigger.field ?? ''));
      return type === recordTypeOf({ trigger }) && displayText(before) !== displayText(now) && (!trigger.to || same(now, trigger.to));
    }
    case 'inactive':
      return type === recordTypeOf({ trigger }) && days >= (trigger.days || triggerDefaults.quietDays);
    case 'task.overdue':
      return !trigger.days || days >= trigger.days;
    case 'opp.stage':
      return !trigger.stage || same(details['stage'] ?? _rowVal(rec, 'stage'), trigger.stage);
    case 'zone.dwell': {
      const mark = trigger.minutes || triggerDefaults.minutes;
      return minutes >= mark && Number(details['minutesBefore'] ?? 0) < mark;
    }
    case 'zone.expiring': {
      const mark = trigger.days || triggerDefaults.expiryDays;
      return days <= mark && Number(details['daysBefore'] ?? Infinity) > mark;
    }
    default:
      return true;
  }
}

const plainLabels: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'opp.won': 'an opportunity is Closed Won',
    'opp.lost': 'an opportunity is Closed Lost',
    'zone.view': 'a prospect opens a zone for the first time',
    'zone.question': 'a question is asked in a zone',
    'zone.favorite': 'someone stars a home on their zone',
    'zone.want': 'someone adds a home to their want-to-see list',
    'zone.request': 'someone sends you their want-to-see list',
    'zone.form': 'a zone form is submitted',
    'zone.quote': 'a quote is requested in a zone',
    clicked: 'a link is clicked',
    opened: 'the email is opened',
    replied: 'a reply is received',
    'email.bounced': 'an email bounces',
    'email.unsubscribed': 'someone unsubscribes',
    'sequence.finished': 'a sequence finishes with no reply',
    'event.attended': 'someone attends an event',
    'event.noshow': 'someone no-shows an event',
    'import.completed': 'an import completes',
    'news.found': 'new headlines appear for a watched record',
  }),
);

/** Every type that a trigger can have. */
export const triggerTypes: readonly string[] = [
  'record.created',
  'field.changed',
  'schedule',
  'inactive',
  'task.overdue',
  'opp.stage',
  'opened_multi',
  'zone.dwell',
  'zone.expiring',
  ...plainLabels.keys(),
];

export function periodOf(every: string | undefined): 'hour' | 'day' | 'week' {
  return every === 'hourly' ? 'hour' : every === 'weekly' ? 'week' : 'day';
}

/** What starts a rule, in a few words; `kindOf` names a record type. */
export function triggerLabel(trigger: Trigger | undefined, kindOf: (type: string) => string): string {
  const { type = '', entity, field, to, every, stage, days, minutes, count } = trigger ?? {};
  const kind = kindOf(entity || triggerDefaults.entity);
  const one = `${/^[aeiou]/i.test(kind) ? 'an' : 'a'} ${kind}`;
  switch (type) {
    case 'record.created':
      return `a new ${kind} is created`;
    case 'field.changed':
      return `${one}’s ${field ? labelOf(field) : 'field'} ${to ? `becomes “${to}”` : 'changes'}`;
    case 'schedule':
      return `${every === 'once' ? 'run once' : `every ${periodOf(every)}`}, over every matching record`;
    case 'inactive':
      return `${one} has no touch for ${days || triggerDefaults.quietDays} days`;
    case 'opp.stage':
      return `an opportunity moves to ${stage || 'any stage'}`;
    case 'zone.dwell':
      return `someone spends ${minutes || triggerDefaults.minutes}+ minutes on their zone`;
    case 'zone.expiring':
      return `a zone expires within ${days || triggerDefaults.expiryDays} days`;
    case 'opened_multi':
      return `opened ${count || triggerDefaults.count}+ times`;
    case 'task.overdue':
      return `a task goes ${days ? `${days}+ days ` : ''}overdue`;
    default:
      return plainLabels.get(type) ?? (type || '?');
  }
}

/** How a sentence about a rule begins: "when a link is clicked", "every week, over every matching contact". */
export function startWords(rule: Omit<Rule, 'id'>, kindOf: (type: string) => string): string {
  const label = triggerLabel(rule.trigger, kindOf);
  return rule.trigger?.type === 'schedule' ? label.replace('record', kindOf(recordTypeOf(rule))) : `when ${label}`;
}
