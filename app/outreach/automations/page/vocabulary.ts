/** What triggers and actions are called and drawn as, and which inputs each takes in the builder. */
import type { IconKey } from '#core/page/kit.ts';
import type { ActionParameter } from '../shared/rule.ts';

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
const actionWords: ReadonlyMap<string, ActionWords> = new Map<string, ActionWords>([
  ['flag_hot', { label: 'mark hot', icon: 'fire' }],
  ['task', { label: 'create a task', icon: 'task', takes: ['subject', 'assignee'] }],
  ['pause_sequence', { label: 'pause their sequence', icon: 'pause' }],
  ['enroll_sequence', { label: 'enroll in a sequence', icon: 'steps', takes: ['sequenceId'] }],
  ['draft', { label: 'draft a follow-up', icon: 'wand' }],
  ['send_template', { label: 'send a template', icon: 'send', takes: ['followupId'] }],
  ['add_to_list', { label: 'add to a list', icon: 'addlist', takes: ['listId'] }],
  ['add_to_event', { label: 'invite to an event', icon: 'ticket', takes: ['eventId'] }],
  ['set_field', { label: 'set a field', icon: 'pencil', takes: ['field', 'transform', 'value', 'from', 'to'] }],
  ['move_stage', { label: 'move the stage', icon: 'kanban', takes: ['stage'] }],
  ['create_opportunity', { label: 'create an opportunity', icon: 'handshake', takes: ['stage'] }],
  ['ai_prompt', { label: 'ask the AI', icon: 'sparkle', takes: ['prompt'] }],
  ['webhook', { label: 'call a webhook', icon: 'link', takes: ['url'] }],
  ['enrich', { label: 'enrich the company', icon: 'building' }],
  ['lighthouse', { label: 'audit its website', icon: 'gauge' }],
  ['icp_fit', { label: 'rate its ICP fit', icon: 'target' }],
  ['note', { label: 'write a note', icon: 'note', takes: ['text'] }],
  ['notify', { label: 'tell me', icon: 'bell', takes: ['text'] }],
  ['find_duplicates', { label: 'find duplicates', icon: 'merge' }],
  ['share_zone', { label: 'share a zone', icon: 'share' }],
]);

export function wordsFor(type: string): ActionWords {
  return actionWords.get(type) ?? { label: type.replaceAll('_', ' '), icon: 'check' };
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
