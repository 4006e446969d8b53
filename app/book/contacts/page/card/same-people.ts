import { unaccented } from '#core/shared/searched.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { isInactive } from '../../shared/contact-status.ts';
import { _firstNameCanon } from '../../shared/first-names.ts';
import type { Member } from '../../shared/people-routes.ts';
import { beforeCredentials } from '../../shared/name-marks.ts';

const squash = (text: string): string => unaccented(text).replace(/[^\p{L}\p{M}\p{N}]/gu, '');

/** Under which two rows are the same person; empty for a row without a name. */
export function nameKeyOf(name: string): string {
  const [first = '', ...rest] = beforeCredentials(name.toLowerCase().replace(/\s*\([^)]*\)\s*/g, ' '))
    .trim()
    .split(/\s+/);
  return rest.length ? `${_firstNameCanon(first)}|${squash(rest.join(''))}` : squash(first);
}

export interface Person {
  member: Member;
  /** Other rows of the same person, such as one whose name tells in brackets where it came from. */
  others: Member[];
}

function nameOf({ name, record }: Member): string {
  return name || personName(record ?? {});
}

const hasBrackets = (member: Member): boolean => /\([^)]*\)/.test(nameOf(member));
export const idOf = ({ record, entityId }: Member): string => record?.id || entityId;

/** The record that holds a person's address: the one that stands for them, or another of theirs where that one has none. */
export function reachable({ member, others }: Person): Member {
  return [member, ...others].find(({ record }) => record?.email) ?? member;
}

const hasLeft = ({ member }: Person): boolean => isInactive(member.record ?? {});

/** Each person once, in the order of the list, but whoever has left last; a row with a plain name stands for those with brackets. */
export function samePeople(members: readonly Member[]): Person[] {
  const byKey = new Map<string, Person>();
  const people: Person[] = [];
  for (const member of members) {
    const key = nameKeyOf(nameOf(member));
    const known = key ? byKey.get(key) : undefined;
    if (!known) {
      const person = { member, others: [] };
      people.push(person);
      if (key) byKey.set(key, person);
    } else if (idOf(member) && idOf(member) !== idOf(known.member)) {
      const takesPlace = hasBrackets(known.member) && !hasBrackets(member);
      known.others.push(takesPlace ? known.member : member);
      if (takesPlace) known.member = member;
    }
  }
  return people.toSorted((a, b) => Number(hasLeft(a)) - Number(hasLeft(b)));
}
