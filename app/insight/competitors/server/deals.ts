import type { App } from '#core/server/app.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isLost, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import type { CandidateDeal, Competitor, Counts } from '../shared/competitor.ts';

/** The text names it as a whole word: `Crate` is not in "crates". */
export function names(name: string): (text: string) => boolean {
  const literal = RegExp.escape(name.trim());
  const word = new RegExp(`(?<![a-z0-9])${literal}(?![a-z0-9])`, 'i');
  return (text) => literal.length > 1 && word.test(text);
}

/** The notes whose text names it. */
export async function notesNaming({ store }: App, isNamed: (text: string) => boolean): Promise<Note[]> {
  const texts = (await store.findLiteSoon('note', ['text', 'content', 'body'])) as readonly Note[];
  return store.findLeanIds(
    'note',
    texts.filter((note) => isNamed(textOf(note))).map(({ id }) => id),
  );
}

/** Where a deal names its competitors. */
export function competitionOf({ competition = '', competitor = '', dealSummary }: Opportunity): string {
  return [dealSummary?.['competition'], competition, competitor].filter(Boolean).join('\n');
}

function candidate(deal: Opportunity): CandidateDeal {
  const { id, name = '', company = '', stage = '', closeDate = '' } = deal;
  return { id, name, company, stage, closeDate, ...(isWon(deal) && { outcome: 'won' }), ...(isLost(deal) && { outcome: 'lost' }) };
}

/** Every deal whose name, notes or summary mention it, but for those that are linked to it. */
export async function dealsNaming(
  app: App,
  { id, name = '' }: Competitor,
): Promise<{ candidates: CandidateDeal[]; alreadyLinked: number }> {
  const { store } = app;
  const isNamed = names(name);
  const linked = new Set(store.getLinked(id));
  const notes = await notesNaming(app, isNamed);
  const noted = new Set(
    notes.flatMap(({ opportunityId, entityType, entityId }) => [opportunityId, entityType === 'opportunity' && entityId]),
  );
  const deals = await store.find('opportunity');
  const found = deals.filter(
    (deal) => noted.has(deal.id) || isNamed([deal.name, competitionOf(deal), ...Object.values(deal.dealSummary ?? {})].join('\n')),
  );
  return {
    candidates: found.filter((deal) => !linked.has(deal.id)).map(candidate),
    alreadyLinked: deals.filter((deal) => linked.has(deal.id)).length,
  };
}

/** The deals that it was met in: those linked to it, and those that name it among their competition. */
export async function dealsAgainst({ store }: App, { id, name = '' }: Competitor): Promise<Opportunity[]> {
  const isNamed = names(name);
  const linked = new Set(store.getLinked(id));
  return (await store.find('opportunity')).filter((deal) => linked.has(deal.id) || isNamed(competitionOf(deal)));
}

const derived = { inPlay: 'In play', faced: 'Faced', watching: 'Watching' } as const;
const isDerived = (status: string): boolean => Object.values<string>(derived).includes(status);

/** Counts its deals anew and keeps the counts on it; a status that somebody typed stays. */
export async function _compRecount(app: App, type: TableName, competitor: Competitor): Promise<Counts> {
  const deals = await dealsAgainst(app, competitor);
  const [won, lost] = [deals.filter(isWon).length, deals.filter(isLost).length];
  const winRate = won + lost ? Math.round((100 * won) / (won + lost)) : competitor.winRate;
  const state = deals.some(isOpen) ? derived.inPlay : deals.length ? derived.faced : derived.watching;
  const status = !competitor.status || isDerived(competitor.status) ? { status: state } : {};
  const fields = { dealsFaced: deals.length, dealsWon: won, dealsLost: lost, ...(winRate !== undefined && { winRate }), ...status };
  await app.store.patch(type, competitor.id, fields as Partial<AnyRecord>, { actor: 'system', onlyChanges: true });
  return { faced: deals.length, won, lost, ...(winRate !== undefined && { winRate }) };
}
