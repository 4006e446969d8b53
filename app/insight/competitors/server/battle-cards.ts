import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { tableName, type TableName } from '#core/shared/records.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { customTypes } from '#book/records/server/door.ts';
import { battleCards, type Competitor, competitorChoices, type Faced, isCompetitorType } from '../shared/competitor.ts';
import { _compRecount, competitionOf, names } from './deals.ts';

function competitorTypes({ use }: App): TableName[] {
  return [...use(customTypes).all()].flatMap(([type, definition]) => (isCompetitorType(type, definition) ? [tableName(type)] : []));
}

function allCompetitors(app: App): { type: TableName; record: Competitor }[] {
  return competitorTypes(app).flatMap((type) => app.store.getAll(type).map((record) => ({ type, record: record as Competitor })));
}

/** The competitors on a deal: those linked to it, and those that it names. */
function facedIn(app: App, deal: Opportunity): Faced[] {
  const linked = new Set(app.store.getLinked(deal.id));
  const named = competitionOf(deal);
  return allCompetitors(app)
    .map((one) => ({ ...one, isLinked: linked.has(one.record.id) }))
    .filter(({ record, isLinked }) => isLinked || names(record.name ?? '')(named));
}

/** Counts anew the wins and losses against every competitor of a deal. */
export async function _compRecountForOpp(app: App, oppId: string): Promise<void> {
  const deal = app.store.get('opportunity', oppId);
  for (const { type, record } of deal ? facedIn(app, deal) : []) await _compRecount(app, type, record);
}

export const answerBattleCards: Answered[] = [
  answer(battleCards, { oppId: z.string() }, ({ oppId }, app) => {
    const deal = app.store.get('opportunity', oppId);
    if (!deal) return { ok: false, error: 'That deal is not on file.' };
    return { ok: true, noType: !competitorTypes(app).length, competitors: facedIn(app, deal) };
  }),
  answer(competitorChoices, {}, (_, app) => {
    const choices = allCompetitors(app).map(({ type, record: { id, name = id, status = '' } }) => ({ type, id, name, status }));
    return { ok: true, choices: choices.toSorted((a, b) => a.name.localeCompare(b.name)) };
  }),
];
