import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptByKey } from '#core/server/perf/table-watch.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { beganAt, closedAt } from '#book/deals/shared/closed-at.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { historyOf, isOpen, isWon, OPP_STAGES, stageName } from '#book/deals/shared/stages.ts';
import { _compKnownIndex } from '#insight/competitors/server/door.ts';
import { isCompetitorType } from '#insight/competitors/shared/competitor.ts';
import { customTypes } from '#book/records/server/door.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { _cfDayOf, instantOf, localDay, startOfLast } from '#book/records/shared/calendar-day.ts';
import { isTableName, tableName, type Table } from '#core/shared/records.ts';
import type { PipelineAnalytics, Reason } from '../../shared/analysis.ts';
import { dayMs } from './sends.ts';
import { mean, median, percent, text, time } from './figures.ts';
import { dealsOf, outcomeOf, paWonAt } from './deals.ts';
import { leadSources, srcAgg } from './sources.ts';
import { openCompetition } from './competition.ts';

function competitorTables({ use }: App): Table[] {
  const types = [...use(customTypes).all()].filter(([type, definition]) => isTableName(type) && isCompetitorType(type, definition));
  return types.map(([type]) => tableName(type));
}

/** What the deals of the last days came to, by the number of days. */
export interface DealAnalyses {
  pipeline(days: string): Promise<PipelineAnalytics>;
  reasons(days: string): Promise<{ ok: true; won: Reason[]; lost: Reason[] }>;
}
export const dealAnalyses: Service<DealAnalyses> = service('analyses of deals');

/** Both look at every deal, and stay until one of their tables is written or the day ends. */
export function makeDealAnalyses(app: App): DealAnalyses {
  const version = (): string => {
    const tables: Table[] = ['opportunity', 'contact', 'lead', 'company', 'entity_def', ...competitorTables(app)];
    return [localDay(new Date(app.now())), ...tables.map((table) => app.store.tableVersion(table))].join('.');
  };
  return {
    pipeline: keptByKey(app, 'analysis of the pipeline', version, (days) => analysePipeline(app, Number(days))),
    reasons: keptByKey(app, 'why deals closed', version, (days) => readReasons(app, Number(days))),
  };
}

/** Which stages deals reached, and how long they stood in each. */
class StagePaths {
  readonly #reached = OPP_STAGES.map(() => 0);
  readonly #days = new Map<string, number[]>();

  follow(deal: Opportunity): void {
    const history = historyOf(deal);
    // One that came from elsewhere has a history only since then, which begins with the stage that it left.
    const stages = [history[0]?.from, ...history.map(({ stage }) => stage), deal.stage].map((stage) =>
      OPP_STAGES.indexOf(stageName({ stage })),
    );
    // Whoever got far also stood in the stages before; a lost deal reached what it reached.
    const furthest = Math.max(...stages.filter((at) => at < OPP_STAGES.indexOf('Closed Lost')), 0);
    for (let at = 0; at <= furthest; at += 1) this.#reached[at]! += 1;
    for (const [at, { stage, at: entered }] of history.entries()) {
      const length = (time(history[at + 1]?.at) - time(entered)) / dayMs;
      if (!(length >= 0)) continue;
      const ofStage = this.#days.get(stageName({ stage })) ?? [];
      this.#days.set(stageName({ stage }), ofStage);
      ofStage.push(length);
    }
  }
  funnel(): PipelineAnalytics['funnel'] {
    return OPP_STAGES.flatMap((stage, at) => (stage === 'Closed Lost' ? [] : { stage, reached: this.#reached[at]! }));
  }
  velocity(): PipelineAnalytics['velocity'] {
    return OPP_STAGES.map((stage) => {
      const days = this.#days.get(stage) ?? [];
      return { stage, n: days.length, avgDays: mean(days) ?? 0, medianDays: median(days) ?? 0 };
    });
  }
}

async function analysePipeline(app: App, days: number): Promise<PipelineAnalytics> {
  const { store, now } = app;
  const since = startOfLast(days, now());
  const listed = _compKnownIndex(app).map(({ id, name, alt }) => ({ name, alt, dealIds: store.getLinked(id) }));
  const [paths, competition] = [new StagePaths(), openCompetition(listed)];
  const deals: Opportunity[] = [];
  const count = { open: 0, won: 0, lost: 0 };
  const value = { open: 0, won: 0, lost: 0 };
  const cycles: number[] = [];
  const partners = new Map<string, { partner: string; deals: number; wonValue: number }>();

  await eachInSteps(await dealsOf(app), (deal) => {
    if (!isOpen(deal) && !(instantOf(closedAt(deal)) >= since)) return;
    deals.push(deal);
    paths.follow(deal);
    competition.count(deal);
    const [outcome, amount] = [outcomeOf(deal), amountOf(deal)];
    count[outcome] += 1;
    value[outcome] += amount;
    const wonAt = isWon(deal) ? paWonAt(deal) : undefined;
    const cycle = ((wonAt ?? Number.NaN) - time(beganAt(deal))) / dayMs;
    if (cycle >= 0) cycles.push(cycle);
    const partner = text(deal.partnerName);
    if (!partner) return;
    const key = comparableName(partner);
    const own = partners.get(key) ?? { partner, deals: 0, wonValue: 0 };
    partners.set(key, own);
    own.deals += 1;
    if (outcome === 'won') own.wonValue += amount;
  });

  return {
    ok: true,
    totals: {
      open: count.open,
      openValue: Math.round(value.open),
      won: count.won,
      wonValue: Math.round(value.won),
      lost: count.lost,
      winRate: percent(count.won, count.won + count.lost),
      avgCycleDays: mean(cycles),
      medianCycleDays: median(cycles),
    },
    funnel: paths.funnel(),
    velocity: paths.velocity(),
    competition: competition.result(),
    byPartner: [...partners.values()]
      .map((row) => ({ ...row, wonValue: Math.round(row.wonValue) }))
      .toSorted((a, b) => b.wonValue - a.wonValue || b.deals - a.deals),
    sources: await srcAgg(deals, await leadSources(app, deals)),
  };
}

async function readReasons(app: App, days: number): Promise<{ ok: true; won: Reason[]; lost: Reason[] }> {
  const since = startOfLast(days, app.now());
  const reasons: Record<'won' | 'lost', Reason[]> = { won: [], lost: [] };
  await eachInSteps(await dealsOf(app), (deal) => {
    const outcome = outcomeOf(deal);
    if (outcome === 'open') return;
    const reason = text((outcome === 'won' ? deal.wonReason : deal.lostReason) || deal.closeReason);
    const date = _cfDayOf(closedAt(deal));
    if (reason && !(instantOf(date) < since))
      reasons[outcome].push({
        reason,
        deal: text(deal.name),
        company: text(deal.company || deal.partnerName),
        amount: amountOf(deal),
        date,
      });
  });
  const newestFirst = (list: Reason[]): Promise<Reason[]> => sortInSteps(list, (a, b) => (a.date < b.date ? 1 : a.date > b.date ? -1 : 0));
  return { ok: true, won: await newestFirst(reasons.won), lost: await newestFirst(reasons.lost) };
}
