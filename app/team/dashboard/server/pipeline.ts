// The open pipeline: by stage against the targets, and deal by deal for the quarterly review.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Refused } from '#core/shared/route.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { DEAL_SUMMARY_FIELDS, type DealSummary } from '#book/deals/shared/summary-fields.ts';
import { extractSummary } from '#book/deals/shared/rating-routes.ts';
import { OPP_STAGES } from '#book/deals/shared/stages.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { _tsFiscalQuarters, _tsStageWeight, weightsFrom, type FiscalYear, type Weights } from '../shared/forecast.ts';
import { _tsRosterMatch, isMetric, valueOf, type Metric, type TeamMember } from '../shared/reps.ts';
import type { Drafted, ForecastAnswer, ForecastRep, QbrAnswer, QbrRow, QbrSummary, StageRow, Targets } from '../shared/routes.ts';
import { endOfDay } from '../shared/windows.ts';
import type { TeamDeal } from './gather/deals.ts';
import { gather } from './gather/gather.ts';
import type { Numbers } from './numbers.ts';
import { _tsFiscalStart, _tsRoster, _tsWeights, quotaId } from './roster.ts';

const rankOf = (stage: string): number => {
  const at = OPP_STAGES.findIndex((each) => each.toLowerCase() === stage.toLowerCase());
  return at < 0 ? OPP_STAGES.length - 2.5 : at;
};

function stageRows(open: readonly TeamDeal[], weights: Weights): StageRow[] {
  const rows = [...Map.groupBy(open, ({ stage }) => stage || 'Prospecting')].map(([stage, deals]) => {
    const weight = _tsStageWeight(stage, weights);
    const amount = deals.reduce((sum, deal) => sum + deal.amount, 0);
    return { stage, count: deals.length, weight, amount, weighted: (amount * weight) / 100 };
  });
  return rows.toSorted((a, b) => rankOf(a.stage) - rankOf(b.stage));
}

const fiscalYear = (app: App, moment: number): FiscalYear => {
  const { month, day } = _tsFiscalStart(app);
  return _tsFiscalQuarters(month, day, moment);
};

/** What each rep reached in each quarter that has begun, in the metric that the targets are set in. */
async function actuals(app: App, year: FiscalYear, metric: Metric, { all }: Numbers): Promise<Map<string, number[]>> {
  const reached = new Map<string, number[]>();
  const add = (name: string, quarter: number, value: number): void => {
    const known = reached.get(name) ?? [0, 0, 0, 0];
    known[quarter] = (known[quarter] ?? 0) + value;
    reached.set(name, known);
  };
  for (const [at, { since, until }] of year.quarters.entries()) {
    if (since > app.now()) break;
    if (metric === 'revenue' || metric === 'won') {
      await eachInSteps(all.deals, ({ rep, outcome, closedAt, amount }) => {
        if (outcome === 'won' && closedAt >= since && closedAt <= until) add(rep.name, at, metric === 'revenue' ? amount : 1);
      });
    } else {
      const { reps } = await gather(app, { since, until: Math.min(until, endOfDay(app.now())), label: '' });
      for (const row of reps) add(row.name, at, valueOf(row, metric));
    }
  }
  return reached;
}

/** By the names that the team goes by now. Who has none, and is on no list, is listed no more. */
function targetsOf(stored: Readonly<Record<string, number[]>> = {}, roster: readonly TeamMember[]): Record<string, number[]> {
  const targets: Record<string, number[]> = {};
  for (const [given, figures] of Object.entries(stored)) {
    const member = _tsRosterMatch(roster, given);
    const name = member ? member.name || member.email : given;
    const isOlderName = name !== given && Object.hasOwn(stored, name);
    if (!isOlderName && figures.some(Boolean)) targets[name] = figures;
  }
  return targets;
}

const four = (given: readonly number[] = []): number[] => [0, 1, 2, 3].map((at) => Number(given[at]) || 0);

/** On the first day of a year everybody asks how the last quarter of the old one ended. */
async function yearBefore(app: App, { fyStart }: FiscalYear, metric: Metric, numbers: Numbers): Promise<ForecastAnswer['before']> {
  const year = fiscalYear(app, fyStart - 1);
  const targets = targetsOf(app.store.get('quota', quotaId)?.targets?.[year.fy], _tsRoster(app));
  if (!Object.keys(targets).length) return undefined;
  const reached = await actuals(app, year, metric, numbers);
  const reps = [...new Set([...Object.keys(targets), ...reached.keys()])].map((name) => ({
    name,
    synced: true,
    targets: four(targets[name]),
    actual: four(reached.get(name)),
    weighted: four(),
  }));
  return { fy: year.fy, reps };
}

export async function forecastAnswer(app: App, numbers: Numbers): Promise<ForecastAnswer> {
  const { all } = numbers;
  const weights = _tsWeights(app);
  const year = fiscalYear(app, app.now());
  const stored = app.store.get('quota', quotaId);
  const metric = isMetric(stored?.metric) ? stored.metric : 'revenue';
  const roster = _tsRoster(app);
  const targets = targetsOf(stored?.targets?.[year.fy], roster);
  const open = all.deals.filter(({ outcome }) => outcome === 'open');
  const reached = await actuals(app, year, metric, numbers);
  const quarterOf = (at: number): number => year.quarters.findIndex(({ since, until }) => at >= since && at <= until);
  const now = quarterOf(app.now());
  const weighted = new Map<string, number[]>();
  await eachInSteps(open, ({ rep, stage, amount, closeDate }) => {
    const closes = closeDate ? new Date(`${closeDate}T12:00`).getTime() : app.now();
    // What should have closed is still to come, in this quarter at the earliest.
    const at = closes < app.now() ? now : quarterOf(closes);
    const row = weighted.get(rep.name) ?? [0, 0, 0, 0];
    if (at >= 0) row[at] = (row[at] ?? 0) + (amount * _tsStageWeight(stage, weights)) / 100;
    weighted.set(rep.name, row);
  });
  const synced = new Set([...all.reps.filter(({ lastAt }) => lastAt).map(({ name }) => name), ...reached.keys(), ...weighted.keys()]);
  const names = new Set([...all.reps.map(({ name }) => name), ...Object.keys(targets), ...roster.map(({ name, email }) => name || email)]);
  const reps = [...names].map((name): ForecastRep => ({
    name,
    synced: synced.has(name),
    targets: four(targets[name]),
    actual: four(reached.get(name)),
    weighted: four(weighted.get(name)),
  }));
  const before = now === 0 ? await yearBefore(app, year, metric, numbers) : undefined;
  return {
    ok: true,
    fy: year.fy,
    startMonth: _tsFiscalStart(app).month,
    quarter: now,
    metric,
    stages: stageRows(open, weights),
    reps,
    ...(before && { before }),
    weights,
  };
}

/** Keeps the targets of one fiscal year; those of others stay. */
export async function keepTargets(app: App, { fy, startMonth, targets, weights, metric }: Targets): Promise<Refused | { ok: true }> {
  const unread = Object.values(targets)
    .flat()
    .find((typed) => typed.trim() && wholeAmount(typed) === undefined);
  if (unread) return { ok: false, error: `“${unread}” can’t be read as an amount.` };
  const figures = Object.entries(targets).map(([name, typed]) => [name, [0, 1, 2, 3].map((at) => wholeAmount(typed[at] ?? '') ?? 0)]);
  if (startMonth) await app.saveConfig({ fiscalStartMonth: startMonth });
  const before = app.store.get('quota', quotaId);
  const year = fy ?? fiscalYear(app, app.now()).fy;
  await app.store.put('quota', {
    ...before,
    id: quotaId,
    weights: Object.keys(weights).length ? weightsFrom({ ...before?.weights, ...weights }) : before?.weights,
    targets: { ...before?.targets, [year]: { ...before?.targets?.[year], ...Object.fromEntries(figures) } },
    metric: metric === undefined ? before?.metric : isMetric(metric) ? metric : 'revenue',
  });
  return { ok: true };
}

const reviewFields = ['nextSteps', 'risks', 'champion', 'decisionProcess'] as const;
type ReviewField = (typeof reviewFields)[number];
const mostReviewed = 200;

/** The largest deals as rows; the summary counts them all. */
export async function qbrAnswer(app: App, { all }: Numbers, rep: string): Promise<QbrAnswer> {
  const known = all.deals.filter((deal) => deal.outcome === 'open' && (!rep || deal.rep.name === rep));
  const theirs = known.filter(({ oppId }) => oppId).toSorted((a, b) => b.amount - a.amount);
  const reviews = new Map<string, DealSummary>();
  await eachInSteps(await app.store.findLiteSoon('opportunity', ['dealSummary', 'nextStep']), ({ id, dealSummary, nextStep }) => {
    const review = typeof dealSummary === 'string' ? (JSON.parse(dealSummary) as DealSummary) : {};
    reviews.set(id, { ...review, nextSteps: review.nextSteps || String(nextStep ?? '') });
  });
  const rows = theirs.slice(0, mostReviewed).map(({ oppId, companyId, company, name, stage, amount, closeDate, rep: by }): QbrRow => {
    const { nextSteps = '', risks = '', champion = '', decisionProcess = '' } = reviews.get(oppId) ?? {};
    const deal = { oppId, companyId, company, name, rep: by.name, stage, amount, closeDate };
    return { ...deal, nextSteps, risks, champion, decisionProcess };
  });
  const weights = _tsWeights(app);
  const summary = {
    deals: theirs.length,
    amount: theirs.reduce((sum, { amount }) => sum + amount, 0),
    weighted: theirs.reduce((sum, { amount, stage }) => sum + (amount * _tsStageWeight(stage, weights)) / 100, 0),
    blank: theirs.filter(({ oppId }) => !reviews.get(oppId)?.nextSteps).length,
    elsewhere: known.length - theirs.length,
  };
  const reps = new Set(all.deals.flatMap(({ outcome, oppId, rep: by }) => (outcome === 'open' && oppId ? by.name : [])));
  return { ok: true, rows, summary, reps: [...reps].toSorted() };
}

const blankIn = (deal: { dealSummary?: DealSummary; nextStep?: string }, field: ReviewField): boolean =>
  !deal.dealSummary?.[field]?.trim() && !(field === 'nextSteps' && deal.nextStep?.trim());

/** Proposes what a deal's review lacks, from what is filed on it; writes nothing. */
export async function draft(app: App, oppId: string): Promise<{ ok: true; drafted: Drafted; note?: string } | Refused> {
  const deal = app.store.get('opportunity', oppId);
  if (!deal) return { ok: false, error: 'That deal is not on file any more.' };
  const blank = reviewFields.filter((field) => blankIn(deal, field));
  if (!blank.length) return { ok: true, drafted: {}, note: 'Every field is filled in already.' };
  const read = await app.api(extractSummary, { oppId });
  if (!read.ok) return read;
  const drafted = blank.flatMap((field) => {
    const said = read.extracted[field];
    return typeof said === 'string' && said.trim() ? [[field, said.trim()]] : [];
  });
  return { ok: true, drafted: Object.fromEntries(drafted) };
}

/** Writes what was drafted, but nothing over what a person wrote. */
export async function apply(app: App, oppId: string, fields: Drafted): Promise<{ ok: true; wrote: string[]; refused: string[] } | Refused> {
  const deal = app.store.get('opportunity', oppId);
  if (!deal) return { ok: false, error: 'That deal is not on file any more.' };
  const known = reviewFields.filter((field) => fields[field]?.trim());
  const said: { readonly [key: string]: string | undefined } = fields;
  const wrong = DEAL_SUMMARY_FIELDS.find(
    (field) => field.type === 'enum' && said[field.key]?.trim() && !field.options.includes(said[field.key]!),
  );
  if (wrong) return { ok: false, error: `“${said[wrong.key]}” is none of the answers for ${wrong.label}.` };
  const wrote = known.filter((field) => blankIn(deal, field));
  const filled = Object.fromEntries(wrote.map((field) => [field, fields[field]!.trim()]));
  if (wrote.length) await app.store.patch('opportunity', oppId, { dealSummary: { ...deal.dealSummary, ...filled } });
  return { ok: true, wrote, refused: known.filter((field) => !wrote.includes(field)) };
}

/** The columns on paper, each with its share of the width in per cent: a long word or address must not push others off it. */
const printed = {
  Account: 13,
  Deal: 14,
  Rep: 9,
  Stage: 9,
  Amount: 8,
  Closes: 7,
  'Next step': 14,
  Risks: 11,
  Champion: 7,
  Decision: 8,
};

/** The rows as they stand on the screen, on pages that lie on their side. */
export function qbrPage(rows: readonly QbrRow[], { deals, amount, weighted }: QbrSummary, rep: string, now: number): string {
  const line = (row: QbrRow): string => {
    const { company, name, rep: by, stage, closeDate, nextSteps, risks, champion, decisionProcess } = row;
    const cells = [company, name, by, stage, fullMoney(Math.round(row.amount)), closeDate, nextSteps, risks, champion, decisionProcess];
    return `<tr>${cells.map((cell) => `<td>${xmlText(String(cell))}</td>`).join('')}</tr>`;
  };
  const heads = Object.entries(printed).map(([head, share]) => `<th style="width:${share}%">${head}</th>`);
  const title = `QBR ${rep || 'open deals'}`;
  const figures = `${deals} open · ${fullMoney(Math.round(amount))} · ${fullMoney(Math.round(weighted))} weighted · ${new Date(now).toLocaleDateString('en-US', { dateStyle: 'medium' })}`;
  return `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${xmlText(title)}</title><style>
@page{size:A4 landscape;margin:12mm}body{font:11px system-ui,sans-serif;color:#111}h1{font-size:18px;margin:0}p{margin:4px 0 12px;color:#555}
table{width:100%;table-layout:fixed;border-collapse:collapse;overflow-wrap:anywhere}th,td{padding:4px 8px 4px 0;border-bottom:1px solid #ddd;text-align:left;vertical-align:top}tr{break-inside:avoid}thead{display:table-header-group}
</style></head><body><h1>${xmlText(title)}</h1><p>${xmlText(figures)}</p><table><thead><tr>${heads.join('')}</tr></thead><tbody>${rows.map(line).join('')}</tbody></table></body></html>`;
}
