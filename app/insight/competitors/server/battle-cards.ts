import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { LinkChange } from '#core/server/store.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { TableName } from '#core/shared/records.ts';
import type { CardContract } from '#ai/models/server/door.ts';
import { _oppCompetitionText } from '#book/deals/shared/competition.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { customTypes } from '#book/records/server/door.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { battleCards, type Competitor, competitorChoices, type Faced, isResearchable } from '../shared/competitor.ts';
import { _compRecount, dealRows } from './deals.ts';
import type { BattleCard } from './door.ts';
import { _compTypes, names } from './known.ts';

/** What is still to be counted anew: the competitors of some deals, and some by their ids. */
export interface Uncounted {
  deals: Opportunity[];
  competitors: Map<string, TableName>;
  isCounting: boolean;
}
export const uncounted: Service<Uncounted> = service('competitors to count');

const longestFact = 400;

type Found = Pick<Faced, 'type' | 'record'>;

const competitorsIn = ({ store }: App, types: readonly TableName[]): Found[] =>
  types.flatMap((type) => store.getAll(type).map((record) => ({ type, record: record as Competitor })));

/** The competitors on a deal: those linked to it, and those that it names. */
function facedIn(app: App, deal: Opportunity, among: readonly Found[] = competitorsIn(app, _compTypes(app))): Faced[] {
  const linked = new Set(app.store.getLinked(deal.id));
  const named = _oppCompetitionText(deal);
  return among
    .map((one) => ({ ...one, isLinked: linked.has(one.record.id) }))
    .filter(({ record, isLinked }) => isLinked || names(record.name ?? '')(named));
}

/** Counts anew the wins and losses against every competitor of a deal, those that it named before a change among them. */
export async function _compRecountForOpp(app: App, oppId: string, before?: Opportunity): Promise<void> {
  app.use(uncounted).deals.push(...[app.store.get('opportunity', oppId), before].filter((deal) => deal !== null && deal !== undefined));
  await recountAll(app);
}

export async function recountCompetitor(app: App, type: TableName, id: string): Promise<void> {
  app.use(uncounted).competitors.set(id, type);
  await recountAll(app);
}

/** Counts a competitor anew that was linked to a deal or taken off one, wherever that was done. */
export async function recountLinked(app: App, { a, b }: LinkChange): Promise<void> {
  const { store } = app;
  const types = _compTypes(app);
  for (const [id, dealId] of [
    [a, b],
    [b, a],
  ] as const) {
    const type = types.find((one) => store.get(one, id));
    if (type && store.get('opportunity', dealId)) app.use(uncounted).competitors.set(id, type);
  }
  await recountAll(app);
}

/** Each count reads all deals, so what is asked for meanwhile is counted together after it. */
async function recountAll(app: App): Promise<void> {
  const state = app.use(uncounted);
  if (state.isCounting) return;
  state.isCounting = true;
  try {
    while (state.deals.length || state.competitors.size) {
      const linked = new Map(state.competitors);
      state.competitors.clear();
      await recountFor(app, state.deals.splice(0), linked);
    }
  } finally {
    state.isCounting = false;
  }
}

async function recountFor(app: App, deals: readonly Opportunity[], faced: Map<string, TableName>): Promise<void> {
  const among = deals.length ? competitorsIn(app, _compTypes(app)) : [];
  await eachInSteps(deals, (deal) => {
    for (const { type, record } of facedIn(app, deal, among)) faced.set(record.id, type as TableName);
  });
  const rows = faced.size ? await dealRows(app) : [];
  for (const [id, type] of faced) await _compRecount(app, type, id, rows);
}

const cardFields = ['objections', 'objectionHandling', 'trapQuestions', 'whyWeWin', 'whyWeLose', 'weaknesses', 'strengths'] as const;

function cardOf({ type, record }: Found, dealName: string): BattleCard {
  const { id, name = '', dealsWon = 0, dealsLost = 0, winRate } = record;
  const texts = Object.fromEntries(cardFields.map((field) => [field, firstText(record, field)])) as Record<
    (typeof cardFields)[number],
    string
  >;
  return { type, id, name, dealName, dealsWon, dealsLost, ...(winRate !== undefined && { winRate }), ...texts };
}

/** The cards for the researched competitors that these deals face, each once, on the first deal that faces it. */
export function _wzBattlecards(app: App): (deals: readonly Pick<Opportunity, 'id'>[]) => BattleCard[] {
  const marked = _compTypes(app).filter((type) => isResearchable(app.use(customTypes).all().get(type)));
  const known = competitorsIn(app, marked).filter(({ record }) => record.name?.trim());
  return (deals) => {
    const used = new Set<string>();
    return deals.flatMap((given) => {
      const deal: Opportunity = app.store.get('opportunity', given.id) ?? given;
      const unused = known.filter(({ record }) => !used.has(record.id));
      return facedIn(app, deal, unused).map((faced) => {
        used.add(faced.record.id);
        return cardOf(faced, displayName('opportunity', deal));
      });
    });
  };
}

/** Whom a deal is up against, for what an AI writes of it; none of that is for the customer. */
export const competitorsForAI: CardContract = {
  aiContext(type, id, app) {
    const deal = type === 'opportunity' ? app.store.get('opportunity', id) : null;
    const lines = (deal ? facedIn(app, deal) : []).map((faced) => {
      const { name, dealsWon, dealsLost, ...card } = cardOf(faced, '');
      const known = cardFields.flatMap(
        (field) => phrase(`${labelOf(field)}: `, card[field].replaceAll(/\s+/g, ' ').slice(0, longestFact)) || [],
      );
      return [`${name} (deals against it: ${dealsWon} won, ${dealsLost} lost)`, ...known].join('; ');
    });
    return lines.length ? `=== COMPETITORS ON THIS DEAL ===\n${lines.map((line) => `${line} (internal)`).join('\n')}` : '';
  },
};

export const answerBattleCards: Answered[] = [
  answer(battleCards, { oppId: z.string() }, ({ oppId }, app) => {
    const deal = app.store.get('opportunity', oppId);
    if (!deal) return { ok: false, error: 'That deal is not on file.' };
    return { ok: true, noType: !_compTypes(app).length, competitors: facedIn(app, deal) };
  }),
  answer(competitorChoices, {}, (_, app) => {
    const all = competitorsIn(app, _compTypes(app));
    const choices = all.map(({ type, record: { id, name = id, status = '' } }) => ({ type, id, name, status }));
    return { ok: true, choices: choices.toSorted((a, b) => a.name.localeCompare(b.name)) };
  }),
];
