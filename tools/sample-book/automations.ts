import type { Rule } from '#outreach/automations/shared/rule.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';

const rules: Rule[] = [
  {
    id: 'rule-call',
    name: 'No answer to the sequence → call them',
    trigger: { type: 'sequence.finished' },
    conditions: { rules: [{ field: 'jobTitle', op: 'contains', value: 'director' }] },
    approve: true,
    actions: [{ type: 'task', subject: 'Call {name}' }],
  },
  {
    id: 'rule-websites',
    name: 'Websites start with https://',
    trigger: { type: 'schedule', every: 'once' },
    entityTypes: ['company'],
    actions: [{ type: 'set_field', field: 'companyUrl', transform: 'ensure_prefix', value: 'https://' }],
  },
];

/** Two rules of the user's own, and what rules have left lately: signals, a run, an approval and a drafted follow-up. */
export function* makeAutomations(clients: Client[], calendar: Calendar): Generator<Entry> {
  for (const rule of rules) yield { table: 'automation', record: { ...rule, enabled: true } };
  const [first, second] = clients.slice(2, 4).flatMap(({ people }) => people.slice(0, 1));
  if (!first || !second) return;
  const about = ({ id, firstName, lastName }: typeof first): object => ({
    entityType: 'contact',
    entityId: id,
    who: `${firstName} ${lastName}`,
  });
  const [at, subject] = [calendar.past(0, 8, 50), 'Your quote'];
  const clicked = { ...about(first), ruleName: 'Link clicked → mark hot + follow-up task' };
  const opened = { ...about(second), ruleName: 'Opened 3+ times → mark hot' };
  yield { table: 'engagement_signal', record: { id: 'signal-1', kind: 'open', subject, ...opened, createdAt: calendar.past(-1, 15, 5) } };
  yield { table: 'engagement_signal', record: { id: 'signal-2', kind: 'click', subject, ...clicked, createdAt: at } };
  const results = [{ type: 'task', ok: true, note: `task added: Follow up: ${first.firstName} ${first.lastName}` }];
  yield {
    table: 'automation_run',
    record: { id: 'run-1', ruleId: 'rule_clicked', event: 'clicked', ...clicked, results, mode: 'auto', at },
  };
  const director = clients.flatMap(({ people }) => people).find(({ jobTitle }) => /director/i.test(jobTitle ?? '')) ?? second;
  const asking = { ruleId: 'rule-call', ruleName: rules[0]?.name, event: 'sequence.finished', ...about(director) };
  yield { table: 'automation_pending', record: { id: 'approval-1', ...asking, status: 'pending', at } };
  const body = `Hello ${first.firstName},\n\nDid the quote answer everything? I am glad to go through it with you on Thursday.`;
  const whose = { entityType: 'contact', entityId: first.id, contactId: first.id, companyId: first.companyId, contactEmail: first.email };
  const draft = { kind: 'followup', status: 'generated', source: 'engagement-auto', ...whose, to: first.email };
  yield {
    table: 'email_send',
    record: { id: 'AutoDraft-sample', ...draft, subject: `Re: ${subject}`, body, createdAt: at, updatedAt: at },
  };
}
