import type { App } from '#core/server/app.ts';
import { nameIndex, type Known } from '#book/search/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { norm } from '../shared/parse/card.ts';
import type { KnownCompany } from '../shared/parse/names.ts';
import { parseNote, type ParsedNote } from '../shared/parse/parse-note.ts';

const capitalized = /(?<![\p{L}\p{N}])\p{Lu}[\p{L}\p{M}\p{N}]*/gu;
/** More firms than a note can be about. */
const mostAccounts = 5;

/** Partners are few, and stand in no index of names. */
async function partnersIn({ store }: App, text: string): Promise<KnownCompany[]> {
  const words = new Set(norm(text).split(' '));
  const partners = await store.findLiteSoon('partner', ['companyName', 'name']);
  const named = partners.filter((partner) => words.has(norm(firstText(partner, 'companyName', 'name')).split(' ')[0]!));
  return named.flatMap(({ id }) => store.get('partner', id) ?? []);
}

/** Reads a note against the few records whose names its words begin: to try each of a large book's would take seconds. */
export async function readNote(app: App, text: string): Promise<ParsedNote> {
  const { store } = app;
  const names = await app.use(nameIndex)();
  const mentioned = names.mentionedIn(text).flatMap(({ records }) => records);
  const begun = [...new Set(text.match(capitalized))].map((word) => names.beginningWith(word));
  const idsOf = (known: readonly Known[], type: Known['type']): string[] => known.flatMap((one) => (one.type === type ? one.id : []));
  const accounts = new Set([...idsOf(mentioned, 'company'), ...begun.flatMap((known) => idsOf(known, 'company').slice(0, 50))]);
  const people = new Set([...idsOf(mentioned, 'contact'), ...begun.flatMap((known) => idsOf(known, 'contact').slice(0, 2))]);
  for (const companyId of new Set(idsOf(mentioned, 'company').slice(0, mostAccounts))) {
    for (const { id } of await store.find('contact', { companyId })) people.add(id);
  }
  const config = app.loadConfig();
  return parseNote(
    text,
    new Date(app.now()),
    [...[...accounts].flatMap((id) => store.get('company', id) ?? []), ...(await partnersIn(app, text))],
    [...people].flatMap((id) => store.get('contact', id) ?? []),
    ['userName', 'callerName', 'fromName'].map((field) => firstText(config, field)).filter(Boolean),
  );
}
