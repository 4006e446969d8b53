import { expect, test } from 'vitest';
import { asksByItself, builtRule, editOf, faultIn, newAction, newRule, startOf } from './custom-rule.ts';

const build = (rule: object): unknown => builtRule({ ...newRule(), ...rule }, () => 'w'.repeat(200));

test('a rule is saved with what its trigger can have, and without what was left empty', () => {
  const conditions = [
    { field: ' ', op: 'eq', value: 'x' },
    { field: 'city', op: 'eq', value: 'Dover' },
  ];
  expect(build({ trigger: { type: 'schedule', entity: 'lead', every: 'daily' }, approve: true, conditions })).toMatchObject({
    name: 'w'.repeat(110),
    trigger: { type: 'schedule', every: 'daily' },
    entityTypes: ['lead'],
    maxPerRun: 200,
    conditions: { match: 'all', rules: [{ field: 'city' }] },
  });
  expect(build({ trigger: { type: 'zone.dwell', entity: 'lead', minutes: 5 } })).toHaveProperty('trigger', {
    type: 'zone.dwell',
    minutes: 5,
  });
  expect(build({ trigger: startOf('inactive'), actions: [newAction('task')] })).toMatchObject({
    trigger: { entity: 'contact', days: 14 },
    actions: [{ type: 'task', subject: 'Follow up: {name}' }],
  });
});

test('an edited rule keeps what the builder doesn’t know', () => {
  const rule = {
    id: 'r',
    name: 'Mine',
    runs: 4,
    minScore: 40,
    companyDomainOnly: true,
    trigger: { type: 'clicked' },
    entityTypes: ['lead'],
    actions: ['flag_hot', { type: 'own_thing', text: 'x' }],
  };
  const saved = builtRule(editOf(rule, 'When clicked'), () => '');
  expect(saved).toMatchObject({ name: 'Mine', minScore: 40, companyDomainOnly: true, entityTypes: ['lead'] });
  expect([saved.actions, 'id' in saved, 'runs' in saved]).toEqual([[{ type: 'flag_hot' }, { type: 'own_thing', text: 'x' }], false, false]);
  const unnamed = editOf({ ...rule, name: 'When clicked' }, 'When clicked');
  expect(builtRule(unnamed, () => 'When replied').name).toBe('When replied');
});

test.each([
  [{}, 'Pick what starts it.'],
  [{ trigger: { type: 'field.changed', field: ' ' } }, 'Say which field to watch.'],
  [{ trigger: { type: 'opp.stage' } }, 'Pick the stage.'],
  [{ trigger: { type: 'clicked' } }, 'Pick at least one thing for it to do.'],
  [{ trigger: { type: 'clicked' }, actions: [{ type: 'ai_prompt', prompt: ' ' }] }, 'Write the AI prompt.'],
  [{ trigger: { type: 'clicked' }, actions: [{ type: 'webhook', url: 'http://x.example' }] }, 'The webhook needs an https:// address.'],
  [{ trigger: { type: 'clicked' }, actions: [{ type: 'webhook', url: 'HTTPS://x.example' }] }, ''],
])('%j lacks: %s', (rule, fault) => expect(faultIn({ ...newRule(), ...rule })).toBe(fault));

test('what writes to people asks first, and so does what goes over the whole book', () => {
  const asks = (type: string, ...actions: string[]): boolean =>
    asksByItself({ ...newRule(), trigger: { type }, actions: actions.map(newAction) });
  expect([asks('clicked', 'task'), asks('clicked', 'task', 'send_template'), asks('schedule', 'task')]).toEqual([false, true, true]);
});
