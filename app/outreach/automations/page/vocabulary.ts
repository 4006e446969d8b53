/** What triggers and actions are called and drawn as, and which inputs each takes in the builder. */
import { on } from '#core/page/handlers.ts';
import type { IconKey } from '#core/page/kit.ts';
import { actionLabels, type ActionParameter } from '../shared/rule.ts';

export interface Family {
  key: string;
  label: string;
  icon: IconKey;
  triggers: readonly string[];
}
export const families: readonly Family[] = [
  {
    key: 'email',
    label: 'Email',
    icon: 'mail',
    triggers: ['clicked', 'opened', 'opened_multi', 'replied', 'email.bounced', 'email.unsubscribed', 'sequence.finished'],
  },
  { key: 'records', label: 'Records', icon: 'database', triggers: ['record.created', 'field.changed', 'import.completed', 'news.found'] },
  { key: 'deals', label: 'Deals', icon: 'handshake', triggers: ['opp.stage', 'opp.won', 'opp.lost'] },
  {
    key: 'zones',
    label: 'Zones',
    icon: 'globe',
    triggers: ['view', 'dwell', 'question', 'favorite', 'want', 'request', 'form', 'quote', 'expiring'].map((what) => `zone.${what}`),
  },
  { key: 'events', label: 'Events', icon: 'ticket', triggers: ['event.attended', 'event.noshow'] },
  { key: 'time', label: 'On the clock', icon: 'clock', triggers: ['schedule', 'inactive', 'task.overdue'] },
];
/** What buyers do on the pages that show them homes. */
const aboutHomes: ReadonlySet<string> = new Set(['zone.favorite', 'zone.want', 'zone.request']);
/** Whether the trigger can ever be set off here: where no homes are sold, nobody stars one. */
export const canHappen = (trigger: string): boolean => !aboutHomes.has(trigger) || on._edtDef('buyer_zone') !== undefined;

export const otherFamily: Family = { key: 'other', label: 'Other', icon: 'zap', triggers: [] };

export function familyOf(type = ''): Family {
  return families.find(({ triggers }) => triggers.includes(type)) ?? otherFamily;
}

const triggerIcons: ReadonlyMap<string, IconKey> = new Map<string, IconKey>([
  ['clicked', 'link'],
  ['opened', 'mailopen'],
  ['opened_multi', 'mailopen'],
  ['replied', 'reply'],
  ['email.unsubscribed', 'ban'],
  ['record.created', 'plus'],
  ['field.changed', 'pencil'],
  ['opp.won', 'trophy'],
  ['news.found', 'news'],
  ['task.overdue', 'task'],
]);
export const triggerIcon = (type = ''): IconKey => triggerIcons.get(type) ?? familyOf(type).icon;

export interface ActionWords {
  label: string;
  icon: IconKey;
  takes?: readonly ActionParameter[];
}
const actionLooks: ReadonlyMap<string, Omit<ActionWords, 'label'>> = new Map<string, Omit<ActionWords, 'label'>>([
  ['flag_hot', { icon: 'fire' }],
  ['task', { icon: 'task', takes: ['subject', 'assignee'] }],
  ['pause_sequence', { icon: 'pause' }],
  ['enroll_sequence', { icon: 'steps', takes: ['sequenceId'] }],
  ['draft', { icon: 'wand' }],
  ['send_template', { icon: 'send', takes: ['followupId'] }],
  ['add_to_list', { icon: 'addlist', takes: ['listId'] }],
  ['add_to_event', { icon: 'ticket', takes: ['eventId'] }],
  ['set_field', { icon: 'pencil', takes: ['field', 'transform', 'value', 'from', 'to'] }],
  ['move_stage', { icon: 'kanban', takes: ['stage'] }],
  ['create_opportunity', { icon: 'handshake', takes: ['stage'] }],
  ['ai_prompt', { icon: 'sparkle', takes: ['prompt'] }],
  ['webhook', { icon: 'link', takes: ['url'] }],
  ['enrich', { icon: 'building' }],
  ['lighthouse', { icon: 'gauge' }],
  ['icp_fit', { icon: 'target' }],
  ['note', { icon: 'note', takes: ['text'] }],
  ['notify', { icon: 'bell', takes: ['text'] }],
  ['find_duplicates', { icon: 'merge' }],
  ['share_zone', { icon: 'share' }],
]);

export function wordsFor(type: string): ActionWords {
  return { label: actionLabels.get(type) ?? type.replaceAll('_', ' '), ...(actionLooks.get(type) ?? { icon: 'check' }) };
}

export const transforms: { readonly [transform: string]: string } = {
  set: 'Set it to',
  fill_if_empty: 'Fill it when empty',
  template: 'Build it from {fields}',
  ensure_prefix: 'Make it start with',
  strip_prefix: 'Take off its start',
  ensure_suffix: 'Make it end with',
  strip_suffix: 'Take off its end',
  replace: 'Replace text in it',
  guess_email: 'Guess the email address',
};
