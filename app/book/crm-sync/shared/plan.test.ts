import { expect, test } from 'vitest';
import { edit, fieldKey, stageOf, type Plan, type PlanField } from './plan.ts';

test.for([
  ['Annual Revenue', [], 'annualRevenue'],
  ['Region__c', [], 'region'],
  ['2024 Budget', [], 'f2024Budget'],
  ['?!', [], 'field'],
  ['Name', ['name'], 'nameHubspot'],
  ['Account Type', [], 'accountTypeHubspot'],
  ['Name', ['name', 'nameHubspot'], 'nameHubspot2'],
] as const)('%s beside %s gets the key %s', ([label, taken, key]) => expect(fieldKey(label, taken, 'hubspot')).toBe(key));

test.for([
  ['closed-won', 'Closed Won'],
  ['Decision maker bought-in', 'Negotiation'],
  ['Qualified to buy', 'Qualified'],
  ['Disqualified', 'Disqualified'],
  [' Perception Analysis ', 'Perception Analysis'],
  ['', ''],
])('the stage %s is %s', ([label, stage]) => expect(stageOf(label)).toBe(stage));

test('a skipped field that becomes a new one lands on no field that holds other data, and bookkeeping stays out', () => {
  const skipped = (source: string, reason: string): PlanField => ({
    source,
    label: 'Tier',
    type: 'enum',
    action: 'skip',
    reason,
    readOnly: false,
  });
  const fields = [skipped('a', 'skipped by you'), skipped('b', 'skipped by you'), skipped('c', 'a system field')];
  const plan: Plan = {
    id: 'p',
    system: 'hubspot',
    objects: [{ name: 'o', label: '', labelSingular: '', ztype: 'company', isNewType: false, taken: ['tier'], fields }],
  };
  const create = { action: 'create' };
  edit(plan, { 'o.a': create, 'o.b': { ...create, label: 'Level' }, 'o.c': create, 'other.a': { action: 'skip' } });
  expect(fields).toMatchObject([
    { action: 'create', target: 'tierHubspot', input: 'select' },
    { target: 'level', label: 'Level' },
    { action: 'skip' },
  ]);
});
