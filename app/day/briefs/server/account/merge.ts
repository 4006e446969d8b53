/** How a model's reading of new material becomes part of a brief. */
import { withoutMarks } from '#ai/models/shared/own-words.ts';
import { writtenNameKey } from '#book/contacts/shared/same-person.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { type Fields, firstText } from '#book/records/shared/first-text.ts';
import {
  _briefFactKey,
  factLists,
  factText,
  untagged,
  type AccountBrief,
  type FactList,
  type Milestone,
  type Provenance,
} from '../../shared/account-brief.ts';
import type { BriefItem } from '../door.ts';
import { addEvent } from './builder.ts';
import { dealOf, tidy, type AccountContext } from './hygiene.ts';

const mostFacts = 24;
const mostPeople = 40;
const longestFact = 320;
const longestSummary = 2500;

/** The word in brackets that tells where a fact came from. */
const tags: { readonly [kind: string]: string } = {
  mail: 'email',
  transcript: 'call',
  document: 'document',
  text: 'activity',
  record: 'record',
};
export const tagOf = (kind: string): string => tags[kind] ?? (/^(?:note|clip|zone)$/.test(kind) ? kind : 'note');

/** What stands in the brief already, each with a short name by which a model can take it out. */
export function numbered(brief: AccountBrief): { name: string; list: FactList; key: string; text: string }[] {
  return factLists.flatMap((list, at) =>
    (brief[list] ?? []).map((fact, index) => {
      const text = factText(fact);
      return { name: `${'WPTSRO'[at]}${index + 1}`, list, key: _briefFactKey(text), text };
    }),
  );
}

const rowsIn = (list: unknown): Fields[] => (Array.isArray(list) ? list.filter((row) => row && typeof row === 'object') : []);
/** Models write "what_they_do" as well. */
const listNamed = (name: string): FactList | undefined =>
  factLists.find((list) => list.toLowerCase() === name.replace(/[^a-z]/gi, '').toLowerCase());

/** The items that a row of the answer names; all of them where it names none. */
function sourcesOf(row: Fields, items: readonly BriefItem[]): BriefItem[] {
  const numbers = [row['from']].flat().join(' ').match(/\d+/g) ?? [];
  const named = numbers.flatMap((at) => items[Number(at) - 1] ?? []);
  return named.length || items.length !== 1 ? named : [...items];
}

function provenance(sources: readonly BriefItem[], dealId: string, now: number): Provenance {
  const kinds = [...new Set(sources.map(({ kind }) => tagOf(kind)))];
  const by = [...new Set(sources.flatMap(({ rec }) => firstText(rec, 'createdBy', 'authorName') || []))].slice(0, 3);
  const latest = sources
    .map(({ at }) => at)
    .toSorted()
    .at(-1);
  return {
    src: kinds.map((k) => ({ k })),
    at: localDayOf(latest || new Date(now).toISOString()),
    ...(kinds[0] && { tag: kinds[0] }),
    ...(by.length && { by }),
    ...(sources.some(({ rec }) => rec['syncedFromInstall']) && { shared: true }),
    ...(dealId && { deal: dealId }),
  };
}

function dealFor(row: Fields, sources: readonly BriefItem[], context: AccountContext): string {
  const said = firstText(row, 'deal').replace(/^deal\s+/i, '');
  if (context.deals.some(({ id }) => id === said)) return said;
  const own = new Set(sources.map((item) => dealOf(item, context)));
  return own.size === 1 ? [...own][0]! : '';
}

/** Without what the user marked obsolete, in every list. */
export function withoutSuppressed(brief: AccountBrief): AccountBrief {
  const keys = new Set((brief.suppressed ?? []).map(_briefFactKey));
  const kept = { ...brief };
  for (const list of factLists) if (kept[list]) kept[list] = kept[list].filter((fact) => !keys.has(_briefFactKey(factText(fact))));
  return kept;
}

/** What a merge writes into, and works with. */
interface Merging {
  brief: AccountBrief;
  items: readonly BriefItem[];
  context: AccountContext;
  isSuppressed(text: string): boolean;
}

/** Takes out what the answer calls outdated, and puts in what it tells. */
function mergeFacts({ brief, items, context, isSuppressed }: Merging, answer: Fields): void {
  const meta = (brief.meta ??= {});
  const facts = rowsIn(answer['facts']);
  const outdated = new Set([answer['outdated'], ...facts.map((row) => row['replaces'])].flat(2).map((name) => comparable(name)));
  const gone = new Set(numbered(brief).flatMap(({ name, key }) => (outdated.has(name.toLowerCase()) ? key : [])));
  for (const list of factLists) if (brief[list]) brief[list] = brief[list].filter((fact) => !gone.has(_briefFactKey(factText(fact))));

  for (const row of facts.toReversed()) {
    const [list, said] = [listNamed(firstText(row, 'list')), untagged(withoutMarks(firstText(row, 'text'))).slice(0, longestFact)];
    const key = _briefFactKey(said);
    if (!list || !key || isSuppressed(said)) continue;
    const sources = sourcesOf(row, items);
    const from = provenance(sources, dealFor(row, sources, context), context.now);
    const isKnown = factLists.some((one) => brief[one]?.some((fact) => _briefFactKey(factText(fact)) === key));
    meta[key] = { ...from, src: [...(isKnown ? (meta[key]?.src ?? []) : []), ...(from.src ?? [])] };
    if (!isKnown) brief[list] = [`${said} [${from.tag ?? 'note'}]`, ...(brief[list] ?? [])].slice(0, mostFacts);
  }
}

function mergeEvents({ brief, items, context, isSuppressed }: Merging, answer: Fields): void {
  for (const row of rowsIn(answer['events'])) {
    const given = firstText(row, 'date');
    const [date, what] = [readDay(given) || given.slice(0, 10), untagged(withoutMarks(firstText(row, 'what'))).slice(0, longestFact)];
    if (!/^\d{4}-\d\d-\d\d$/.test(date) || !what || isSuppressed(what)) continue;
    const sources = sourcesOf(row, items);
    const deal = dealFor(row, sources, context);
    const event: Milestone = { date, what: `${what} [${tagOf(sources[0]?.kind ?? 'note')}]`, ...(deal && { deal }) };
    addEvent(brief, event);
  }
}

function mergePeople({ brief, context }: Merging, answer: Fields): void {
  const met = rowsIn(answer['people']).map((row) => ({ name: firstText(row, 'name'), title: firstText(row, 'title') }));
  const people = new Map<string, { name: string; title: string }>();
  for (const { name, title } of [...met, ...(brief.people ?? [])]) {
    const known = people.get(writtenNameKey(name));
    // Who is named again without a title keeps the one that was told before.
    people.set(writtenNameKey(name), { name: known?.name ?? name, title: known?.title || title });
  }
  brief.people = [...people.values()].filter(({ name }) => name && !context.isOwnPerson(name)).slice(0, mostPeople);
}

/** The brief with an answer merged in; `items` are those that the model was shown, in their order. */
export function merge(before: AccountBrief, answer: Fields, items: readonly BriefItem[], context: AccountContext): AccountBrief {
  const brief: AccountBrief = structuredClone(before);
  const suppressed = new Set((brief.suppressed ?? []).map(_briefFactKey));
  const merging = { brief, items, context, isSuppressed: (text: string) => suppressed.has(_briefFactKey(text)) };
  mergeFacts(merging, answer);
  mergeEvents(merging, answer);
  mergePeople(merging, answer);
  const summary = withoutMarks(firstText(answer, 'summary')).slice(0, longestSummary);
  if (summary) brief.summary = summary;
  tidy(brief, context);
  // A fact that left takes its history along.
  const left = new Set(numbered(brief).map(({ key }) => key));
  brief.meta = Object.fromEntries(Object.entries(brief.meta ?? {}).filter(([key]) => left.has(key)));
  return brief;
}
