import type { App } from '#core/server/app.ts';
import { filterInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { saidOf } from '#book/deals/shared/close-reason.ts';
import { _oppCompetitionText } from '#book/deals/shared/competition.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { _oppOutcome, isLost, isOpen, isWon, listedCloseDay } from '#book/deals/shared/stages.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { CandidateDeal, Competitor, Counts } from '../shared/competitor.ts';
import { names } from './known.ts';

/** The notes whose text names it; those of the user's own life are about no competitor. */
export async function notesNaming({ store, use }: App, isNamed: (text: string) => boolean): Promise<Note[]> {
  const texts = (await store.findLiteSoon('note', ['text', 'content', 'body'])) as readonly Note[];
  const named = await filterInSteps(texts, (note) => isNamed(textOf(note)));
  const isErrand = await use(wall).errands();
  const notes = store.findLeanIds(
    'note',
    named.map(({ id }) => id),
  );
  return notes.filter((note) => !isErrand(note));
}

const dealFields = ['stage', 'competition', 'competitor', 'dealSummary', 'name'] as const;
export type DealRow = Readonly<Lite<(typeof dealFields)[number]>>;

/** What a recount needs of every deal; one read serves many. */
export function dealRows({ store }: App): Promise<readonly DealRow[]> {
  return store.findLiteSoon('opportunity', dealFields);
}

function candidate(deal: Opportunity): CandidateDeal {
  const { id, name = '', company = '', stage = '' } = deal;
  const outcome = _oppOutcome(deal);
  return { id, name, company, stage, closeDate: listedCloseDay(deal), ...(outcome && { outcome }) };
}

/** Every deal whose name, notes, summary or close reason mention it, but for those that are linked to it. */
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
  const isErrand = await app.use(wall).errands();
  const textOn = (deal: Opportunity): string =>
    [deal.name, deal.notes, saidOf(deal), _oppCompetitionText(deal), ...Object.values(deal.dealSummary ?? {})].join('\n');
  const isAbout = (deal: Opportunity): boolean => noted.has(deal.id) || isNamed(textOn(deal));
  const found = await filterInSteps(await store.find('opportunity'), (deal) => (linked.has(deal.id) || isAbout(deal)) && !isErrand(deal));
  const candidates = found.filter((deal) => !linked.has(deal.id));
  return { candidates: candidates.map(candidate), alreadyLinked: found.length - candidates.length };
}

/** The deals of the work side that it was met in: those linked to it, and those that name it among their competition. */
async function rowsAgainst(app: App, { id, name = '' }: Competitor, rows: readonly DealRow[]): Promise<DealRow[]> {
  const isNamed = names(name);
  const linked = new Set(app.store.getLinked(id));
  const isErrand = await app.use(wall).errands();
  return filterInSteps(rows, (row) => (linked.has(row.id) || isNamed(_oppCompetitionText(row))) && !isErrand(row));
}
export async function dealsAgainst(app: App, competitor: Competitor): Promise<Opportunity[]> {
  const rows = await rowsAgainst(app, competitor, await dealRows(app));
  return app.store.findLeanIds(
    'opportunity',
    rows.map(({ id }) => id),
  );
}

const _COMP_STATUS = { inPlay: 'In play', faced: 'Faced', watching: 'Watching' } as const;
const _COMP_STATUS_SET: ReadonlySet<string> = new Set(Object.values(_COMP_STATUS));

/** Counts its deals anew and keeps the counts on it; a status that somebody typed stays. Null when it is gone. `oppsLite` spares another read of all deals. */
export async function _compRecount(app: App, type: TableName, id: string, oppsLite?: readonly DealRow[]): Promise<Counts | null> {
  const competitor = app.store.get(type, id) as Competitor | null;
  if (!competitor) return null;
  const deals = (await rowsAgainst(app, competitor, oppsLite ?? (await dealRows(app)))).map(({ stage }) => ({
    stage: String(stage ?? ''),
  }));
  const [won, lost] = [deals.filter(isWon).length, deals.filter(isLost).length];
  const winRate = won + lost ? Math.round((100 * won) / (won + lost)) : competitor.winRate;
  const state = deals.some(isOpen) ? _COMP_STATUS.inPlay : deals.length ? _COMP_STATUS.faced : _COMP_STATUS.watching;
  const status = !competitor.status || _COMP_STATUS_SET.has(competitor.status) ? { status: state } : {};
  const fields = { dealsFaced: deals.length, dealsWon: won, dealsLost: lost, ...(winRate !== undefined && { winRate }), ...status };
  await app.store.patch(type, id, fields as Partial<AnyRecord>, { actor: 'system', onlyChanges: true });
  return { faced: deals.length, won, lost, ...(winRate !== undefined && { winRate }) };
}
