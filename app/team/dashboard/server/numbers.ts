// The answers that the dashboard's screens are drawn from.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { recordSync, teammates } from '#team/sync/server/door.ts';
import { panel as callsPanel } from '../shared/calls.ts';
import type { Panel, PanelDeal, PipelinePanel } from '../shared/panels.ts';
import { isMetric, valueOf, type Metric } from '../shared/reps.ts';
import type { ActivityAnswer, ManagerAnswer, MonthPoint, View, WinLossRow } from '../shared/routes.ts';
import { windowOf, type RangeAsked, type Window } from '../shared/windows.ts';
import { isAdvance, type TeamDeal } from './gather/deals.ts';
import { gather, type Gathered } from './gather/gather.ts';
import type { Happened } from './gather/lists.ts';
import { _tsFiscalStart } from './roster.ts';

const mostCalls = 300;
const mostCallsOfRep = 30;
const mostRows = 40;
const mostKept = 6;
const tables = [
  'opportunity',
  'company',
  'partner',
  'contact',
  'lead',
  'note',
  'activity',
  'transcript',
  'email_send',
  'email',
  'corp_journal',
  'journal',
  'team_member',
] as const;

export interface Numbers {
  window: Window;
  all: Gathered;
}

/** The same view is asked for by several screens; it is worked out once for what the tables hold. */
export function makeNumbers(app: App): (asked: RangeAsked, forOthers?: boolean) => Promise<Numbers> {
  const kept = new Map<string, Promise<Numbers>>();
  return ({ range, days, from, to }, forOthers) => {
    const now = app.now();
    const versions = tables.map((table) => app.store.tableVersion(table)).join();
    const key = JSON.stringify([range, days, from, to, forOthers, localDay(new Date(now)), versions, app.config.version()]);
    const known = kept.get(key);
    if (known) return known;
    const window = windowOf({ range, days, from, to }, now, _tsFiscalStart(app));
    const made = gather(app, window, { forOthers }).then((all) => ({ window, all }));
    made.catch(() => kept.delete(key));
    for (const old of [...kept.keys()].slice(0, Math.max(0, kept.size - mostKept + 1))) kept.delete(old);
    kept.set(key, made);
    return made;
  };
}

/** What was won in each of the last twelve months. */
async function wonByMonth(deals: readonly TeamDeal[], now: number): Promise<Pick<ManagerAnswer, 'months' | 'monthsOf'>> {
  const today = new Date(now);
  const months = Array.from({ length: 12 }, (_, back) =>
    localDay(new Date(today.getFullYear(), today.getMonth() - 11 + back, 1)).slice(0, 7),
  );
  const none = (): MonthPoint[] => months.map((month) => ({ month, amount: 0, count: 0 }));
  const [team, byRep] = [none(), new Map<string, MonthPoint[]>()];
  await eachInSteps(deals, ({ rep, outcome, closedAt, amount }) => {
    const own = byRep.get(rep.name) ?? none();
    byRep.set(rep.name, own);
    const at = outcome === 'won' ? months.indexOf(localDay(new Date(closedAt)).slice(0, 7)) : -1;
    for (const point of at < 0 ? [] : [team[at]!, own[at]!]) {
      point.amount += amount;
      point.count += 1;
    }
  });
  return { months: team, monthsOf: Object.fromEntries(byRep) };
}

/** The newest of the team, and of each rep, who may be looked at alone. */
function latestCalls(calls: Gathered['calls']): Gathered['calls'] {
  const ofRep = new Map<string, number>();
  return calls.filter(({ rep }, at) => {
    const count = (ofRep.get(rep) ?? 0) + 1;
    ofRep.set(rep, count);
    return at < mostCalls || count <= mostCallsOfRep;
  });
}

export async function managerAnswer(app: App, { window, all }: Numbers): Promise<ManagerAnswer> {
  const { paired, hub } = app.use(recordSync).cfg();
  return {
    ok: true,
    rangeLabel: window.label,
    paired,
    mayClaimHub: paired && !hub && app.use(teammates).isAdmin(),
    hasRoster: app.store.count('team_member') > 0,
    reps: all.reps,
    calls: latestCalls(all.calls),
    ...(await wonByMonth(all.deals, window.until)),
  };
}

const mean = (values: readonly number[]): number | null =>
  values.length ? Math.round(values.reduce((sum, value) => sum + value, 0) / values.length) : null;

/** What won deals have in common, beside lost ones. */
function winLoss(deals: readonly TeamDeal[], { since, until }: Window): WinLossRow[] {
  const of = (wanted: string): TeamDeal[] =>
    deals.filter(({ outcome, closedAt }) => outcome === wanted && closedAt >= since && closedAt <= until);
  const [won, lost] = [of('won'), of('lost')];
  const row = (label: string, unit: string, figure: (these: TeamDeal[]) => number | null): WinLossRow => {
    return { label, unit, won: figure(won), lost: figure(lost) };
  };
  const daysOpen = ({ createdAt, closedAt }: TeamDeal): number => (closedAt - createdAt) / 86_400_000;
  return [
    row('Deals', '', ({ length }) => length || null),
    row('Average size', '$', (these) => mean(these.flatMap(({ amount }) => amount || []))),
    row('From first to last day', ' days', (these) =>
      mean(these.flatMap((deal) => (deal.createdAt && daysOpen(deal) >= 0 ? daysOpen(deal) : []))),
    ),
    row('Stages passed', '', (these) => mean(these.map(({ moves }) => moves.length))),
  ];
}

function counted(names: readonly string[], none: string): { label: string; n: number }[] {
  const groups = [...Map.groupBy(names, (name) => name || none)].map(([label, { length: n }]) => ({ label, n }));
  return groups.toSorted((a, b) => b.n - a.n).slice(0, 12);
}
const newest = <Row extends { at: number }>(rows: readonly Row[]): Row[] => rows.toSorted((a, b) => b.at - a.at).slice(0, mostRows);
const named = <Row extends Happened>({ rep, ...row }: Row): Omit<Row, 'rep'> & { rep: string } => ({ ...row, rep: rep.name });

function pipeline(deals: readonly TeamDeal[], { since, until }: Window, metric: Metric): PipelinePanel {
  const isIn = (at: number): boolean => at >= since && at <= until;
  const rowOf = (
    { rep, company, companyId, oppId, name, amount, stage }: TeamDeal,
    at: number,
    more: Partial<PanelDeal> = {},
  ): PanelDeal => {
    return { at, company, companyId, oppId, name, amount, stage, rep: rep.name, ...more };
  };
  // Of closed deals the rows are those that were won.
  const isOfWins = metric === 'won' || metric === 'revenue';
  const created = deals.flatMap((deal) => (isIn(deal.createdAt) ? [rowOf(deal, deal.createdAt)] : []));
  const won = deals.flatMap((deal) => (deal.outcome === 'won' && isIn(deal.closedAt) ? [rowOf(deal, deal.closedAt)] : []));
  const advanced = deals.flatMap((deal) =>
    deal.moves.flatMap((move) => (isIn(move.at) && isAdvance(move) ? [rowOf(deal, move.at, { from: move.from, stage: move.to })] : [])),
  );
  const moved = isOfWins ? won : advanced;
  // A deal that was made in this time and moved on since is one deal in its stage.
  const once = new Map([...created, ...moved].map((row) => [[row.oppId, row.company, row.name, row.stage].join('\n'), row]));
  const stages = [...Map.groupBy(once.values(), ({ stage }) => stage || 'No stage')].map(([stage, rows]) => {
    return { stage, n: rows.length, amount: rows.reduce((sum, { amount }) => sum + amount, 0) };
  });
  return { kind: 'pipeline', createdN: created.length, advancedN: moved.length, stages, created: newest(created), advanced: newest(moved) };
}

export function panelOf({ all, window }: Numbers, metric: Metric, rep = ''): Panel {
  const isTheirs = (row: Happened): boolean => !rep || row.rep.name === rep;
  switch (metric) {
    case 'revenue':
    case 'won':
    case 'opsNew':
    case 'opsAdvanced':
      return pipeline(
        all.deals.filter((deal) => !rep || deal.rep.name === rep),
        window,
        metric,
      );
    case 'contacts': {
      const rows = all.contacts.filter(isTheirs);
      return {
        kind: 'contacts',
        total: rows.length,
        withTitle: rows.filter(({ jobTitle }) => jobTitle).length,
        withEmail: rows.filter(({ email }) => email).length,
        accounts: counted(
          rows.map(({ company }) => company),
          '(no account)',
        ),
        rows: newest(rows).map(named),
      };
    }
    case 'leadsConverted': {
      const rows = all.leads.filter(isTheirs);
      return {
        kind: 'leads',
        total: rows.length,
        sources: counted(
          rows.map(({ source }) => source),
          '(no source)',
        ),
        rows: newest(rows).map(named),
      };
    }
    case 'notes': {
      const rows = all.notes.filter(isTheirs);
      return {
        kind: 'notes',
        total: rows.length,
        evaluated: rows.filter(({ evaluated }) => evaluated).length,
        rows: newest(rows).map(named),
      };
    }
    case 'emails': {
      const rows = all.mails.filter(isTheirs);
      const sequences = [...Map.groupBy(rows, ({ sequence }) => sequence)].map(([name, sent]) => {
        return {
          name,
          sent: sent.length,
          steps: new Set(sent.map(({ step }) => step)).size,
          reps: [...new Set(sent.map((mail) => mail.rep.name))],
        };
      });
      return { kind: 'sequencing', total: rows.length, sequences: sequences.toSorted((a, b) => b.sent - a.sent).slice(0, 30) };
    }
    default:
      return callsPanel(all.calls, { metric, keep: rep ? (who) => who === rep : undefined });
  }
}

export function activityAnswer(numbers: Numbers, { metric: asked, rep = '' }: View): ActivityAnswer {
  const metric = isMetric(asked) ? asked : 'calls';
  const { all, window } = numbers;
  const bars = all.reps.filter(({ name }) => !rep || name === rep).map((row) => ({ name: row.name, value: valueOf(row, metric) }));
  return {
    ok: true,
    metric,
    windowLabel: window.label,
    bars: bars.toSorted((a, b) => b.value - a.value),
    winLoss: winLoss(
      all.deals.filter((deal) => !rep || deal.rep.name === rep),
      window,
    ),
    panel: panelOf(numbers, metric, rep),
  };
}
