import type { App } from '#core/server/app.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { firstOfCouple } from '#book/contacts/shared/person-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { contactIndex } from './contact-index.ts';
import { searches } from './matching/searches.ts';

const bought: ReadonlySet<string> = new Set(['offer', 'transaction']);

/** "Clara & Ben Roth" are two people on file. What is typed in as theirs belongs to both, and to the search of the one who has it. */
export async function joinCouple(type: Table, record: AnyRecord, app: App): Promise<void> {
  const buyer = firstText(record, 'buyer');
  const [, second] = buyer.split(/\s+(?:&|and)\s+/i);
  if (!second || !bought.has(type) || firstText(record, 'buyerRef')) return;
  const { byName } = await app.use(contactIndex)();
  if (byName(buyer).length) return;
  const people = [firstOfCouple(buyer), second].map(byName).flatMap((found) => (found.length === 1 ? found : []));
  const looking = await Promise.all(people.map(async (id) => (await app.use(searches)._bnNeedsForContact(id)).length > 0));
  const named = people[Math.max(0, looking.indexOf(true))];
  if (!named) return;
  await app.store.patch(type, record.id, { buyerRef: `contact:${named}` });
  for (const id of people) await app.store.link(record.id, id);
}
