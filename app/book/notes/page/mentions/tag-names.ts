import { capital } from '#core/shared/capital.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { Mention } from '../../shared/note.ts';
import { isAlsoAWord, plain } from '../../shared/parse/names.ts';

export interface Named {
  id?: string;
  contactId?: string;
  entityId?: string;
  name?: string;
  firstName?: string;
  lastName?: string;
}

function partsOf(named: Named): { full: string; first: string; last: string } {
  const { name, firstName, lastName } = named;
  const full = name?.trim() || personName(named);
  const words = full.split(/\s+/);
  const first = firstName || words[0] || '';
  return { full, first: first.toLowerCase(), last: (lastName || (words.length > 1 ? (words.at(-1) ?? '') : '')).toLowerCase() };
}

/** "Jose" is José, too. */
const wordsIn = (text: string): string[] => plain(text).split(' ');

/** Whether a first name stands for the person: that of "Will call" and "in May" is a word, that of "met Will" is not. */
function isMeant(first: string, text: string): boolean {
  if (!isAlsoAWord(first)) return true;
  const name = capital(first);
  return new RegExp(String.raw`(?<=[\p{L}\d,] )(?<! (?:by|early|in|late|next|of|on|since|this|until) )${name}(?![\p{L}\p{N}])`, 'u').test(
    text,
  );
}

/** The contacts whom a text names: by both names, or by a first name that nobody else has. */
export function _autoTagContactsFromText(text: string, contacts: readonly Named[] = []): Mention[] {
  const words = new Set(wordsIn(text));
  const holds = (name: string): boolean => name !== '' && wordsIn(name).every((word) => words.has(word));
  const people = contacts.map((contact) => ({ id: contact.id || contact.contactId || contact.entityId || '', ...partsOf(contact) }));
  const counts = Map.groupBy(people, ({ first }) => plain(first));
  const tagged = new Map<string, Mention>();
  for (const { id, full, first, last } of people) {
    const isNamed = holds(first) && (holds(last) || (counts.get(plain(first))?.length === 1 && isMeant(first, text)));
    if (id && !tagged.has(id) && first.length > 1 && isNamed) tagged.set(id, { type: 'contact', id, label: full || first });
  }
  return [...tagged.values()];
}
