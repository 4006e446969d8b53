import { expect, test } from 'vitest';
import { actionsOf } from '#outreach/automations/shared/rule.ts';
import { cleanDomains, ruleFor, ruleWith } from './engagement-rules.ts';

const nothing = { hot: false, task: false, draft: false };
const choice = { counts: true, acts: nothing, count: 3, approve: false };

test('a stored rule is taken over with all that the user isn’t asked about', () => {
  const stored = {
    id: 'mine',
    trigger: { type: 'clicked' },
    conditions: { match: 'any', rules: [{ field: 'city' }] },
    minScore: 40,
    sequenceId: 'old',
    actions: [{ type: 'task', subject: 'Call {name}', assignee: 'Ben' }, 'flag_hot', { type: 'enroll_sequence', sequenceId: 's' }],
  };
  const rule = ruleWith('click', { ...choice, acts: { hot: false, task: true, draft: true } }, stored);
  expect(rule).toMatchObject({
    id: 'mine',
    minScore: 40,
    conditions: stored.conditions,
    name: 'Link clicked → follow-up task + draft a follow-up',
  });
  expect(actionsOf(rule)).toEqual([
    { type: 'task', subject: 'Call {name}', assignee: 'Ben' },
    { type: 'draft' },
    { type: 'enroll_sequence', sequenceId: 's' },
  ]);
});

test('a reply always pauses the sequence, and a signal that doesn’t count is switched off', () => {
  expect(ruleWith('reply', { ...choice, counts: false })).toMatchObject({
    id: 'rule_reply_pause',
    name: 'Reply received → pause their sequence',
    enabled: false,
    actions: [{ type: 'pause_sequence' }],
  });
  expect(ruleWith('opens', { ...choice, count: 5 })).toMatchObject({ name: 'Opened 5+ times → nothing more', trigger: { count: 5 } });
  const [own, first] = [
    { id: 'rule_clicked', trigger: { type: 'clicked' } },
    { id: 'a', trigger: { type: 'clicked' } },
  ];
  expect([ruleFor('click', [first, own]), ruleFor('click', [first]), ruleFor('reply', [first])]).toEqual([own, first, undefined]);
});

test('domains are found in whatever was typed, each once', () => {
  expect(cleanDomains('@Agency.com, https://agency.com/about;nothing\nother.example')).toEqual(['agency.com', 'other.example']);
  expect(cleanDomains(Array.from({ length: 300 }, (_, at) => `d${at}.com`))).toHaveLength(200);
});
