import { expect, test } from 'vitest';
import type { Member } from '../../shared/people-routes.ts';
import { nameKeyOf, samePeople } from './same-people.ts';

test.each([
  ['Mike Whitlock, MBA, PhD', 'Michael Whitlock', true],
  ['Ana de la Cruz (LinkedIn)', 'Ana DeLaCruz', true],
  ['Ann Lee PhD', 'Ann Lee', false],
  ['Cher', 'cher', true],
  ['Lee, Ann', 'Ann Lee', false],
  ['Ana García', 'Ana Garcia', true],
  ['Иван Петров', 'Иван Сидоров', false],
])('%s and %s are one person: %s', (a, b, same) => expect(nameKeyOf(a) === nameKeyOf(b)).toBe(same));

test('a plain name stands for the same name with a source in brackets, whichever comes first; who has left stands last', () => {
  const member = (id: string, name: string, status = ''): Member => ({
    id,
    entityId: id,
    entityType: 'contact',
    entityLabel: 'Contact',
    name,
    record: { id, status },
  });
  const found = samePeople([
    member('7', 'Di Roe', 'inactive'),
    member('1', 'Bo Kay (import)'),
    member('2', 'Cy Dunn'),
    member('3', 'Bo Kay'),
    member('4', 'Bo Kay (card)'),
    member('3', 'Bo Kay'),
    member('5', ''),
    member('6', ''),
  ]);
  expect(found.map((person) => [person.member.id, person.others.map(({ id }) => id)])).toEqual([
    ['3', ['1', '4']],
    ['2', []],
    ['5', []],
    ['6', []],
    ['7', []],
  ]);
});
