import { _briefFactKey, briefIdOf, type AccountBrief, type FactList, type Provenance } from '#day/briefs/shared/account-brief.ts';
import type { Client, Entry } from './book.ts';

const dayMs = 86_400_000;

/** Each with the word for its source. */
const facts: { readonly [List in FactList]?: readonly (readonly [text: string, tag: string])[] } = {
  whatTheyDo: [['Cold storage: keeps fresh goods for half of the coast', 'web']],
  priorities: [
    ['No loss in summer: two pallets were thrown away last August', 'note'],
    ['One screen for all sites, also for the night shift', 'call'],
  ],
  tech: [['Paper lists in the cold rooms, and one old logger', 'email']],
  signals: [
    ['A second site opens in spring and needs sensors from the first day', 'email'],
    ['They asked for the price of alarms by phone', 'call'],
  ],
  risks: [['Budget: finance signs anything above $10,000', 'note']],
};

/** What is known of the first accounts, as the AI would have written it. */
export function* makeBriefs(clients: readonly Client[], now: Date): Generator<Entry> {
  const day = (ago: number): string => new Date(now.getTime() - ago * dayMs).toISOString().slice(0, 10);
  for (const { company, people } of clients.slice(0, 2)) {
    const lists = Object.fromEntries(Object.entries(facts).map(([list, all]) => [list, all.map(([text, tag]) => `${text} [${tag}]`)]));
    const known = Object.values(facts).flatMap((all) =>
      all.map(([text, tag]): [string, Provenance] => [_briefFactKey(text), { src: [{ k: tag }], tag, at: day(6) }]),
    );
    const events = [
      { date: day(40), what: 'First visit to the cold room [meeting]' },
      { date: day(16), what: 'The trial of three sensors ended without a loss [note]' },
      { date: day(5), what: 'They asked for a quote for the second site [email]' },
    ];
    const record: AccountBrief = {
      id: briefIdOf(company.id),
      companyId: company.id,
      summary: `${company.companyName} stores fresh goods and lost two pallets last summer. The trial went well, and a second site opens in spring. A quote for both sites is what they wait for.`,
      ...lists,
      people: people
        .slice(0, 3)
        .map(({ firstName = '', lastName = '', jobTitle = '' }) => ({ name: `${firstName} ${lastName}`, title: jobTitle })),
      timeline: events,
      milestones: events,
      meta: Object.fromEntries(known),
      suppressed: ['They are looking for a new warehouse [web]'],
      updatedAt: now.toISOString(),
      lastRunAt: now.toISOString(),
      lastMode: 'update',
      lastFullAt: new Date(now.getTime() - 6 * dayMs).toISOString(),
    };
    yield { table: 'account_brief', record };
  }
}
