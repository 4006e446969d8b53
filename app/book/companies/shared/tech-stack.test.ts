import { expect, test } from 'vitest';
import { _splitTech, oldTechText, stackToEdit, techStackOf } from './tech-stack.ts';

test('a free text names each technology once, in its first spelling', () => {
  expect(_splitTech(' Ledger; crm |CRM, ,ledger\nPaper\r\n')).toEqual(['Ledger', 'crm', 'Paper']);
});

test.each([
  [
    'a map, the usual categories first',
    { companyTechStack: { Own: 'x', Cloud: ' None ', CRM: ['A', 'B'], HR: ' ' }, tech_stack: 'old' },
    { CRM: 'A, B', Cloud: 'None', Own: 'x' },
  ],
  ['the text of a map', { companyTechStack: '{"CRM":"A"}' }, { CRM: 'A' }],
  ['what is no map', { companyTechStack: ['A'] }, {}],
])('a stack is stored as %s', (_, record, stack) => {
  expect(techStackOf(record)).toEqual(stack);
  expect(Object.keys(techStackOf(record))).toEqual(Object.keys(stack));
});

test('the first older text that says something counts', () => {
  expect([
    oldTechText({ companyTech: ' ', tech_stack: ['a', 'b'], techStack: 'c' }),
    oldTechText({ companyTechStack: 'plain' }),
    oldTechText({}),
  ]).toEqual(['a, b', 'plain', '']);
});

test('a stack that is one text still is not lost under the first category that is added', () => {
  expect(stackToEdit({ companyTechStack: 'Netbook; Fishbooks' })).toEqual({ Other: 'Netbook, Fishbooks' });
  expect(stackToEdit({ companyTechStack: { CRM: 'Netbook' }, companyTech: 'Fishbooks' })).toEqual({ CRM: 'Netbook' });
  expect(stackToEdit({})).toEqual({});
});
