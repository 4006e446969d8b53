import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptByKey } from '#core/server/perf/table-watch.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Lite } from '#core/server/store.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import { _oppCompetitionText } from '#book/deals/shared/competition.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { historyOf, isClosed, isLost, isOpen, isWon, OPP_STAGES, stageName } from '#book/deals/shared/stages.ts';
import { isCompetitorType } from '#insight/competitors/shared/competitor.ts';
import { customTypes } from '#book/records/server/door.ts';
import { _cfDayOf, instantOf, localDay, startOfLast } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isTableName, tableName, type Table } from '#core/shared/records.ts';
import type { LeadFunnel, PipelineAnalytics, Reason, SourceRow } from '../../shared/analysis.ts';
import { groupInSteps } from '../reports/filed-items.ts';
import { dayMs } from './sends.ts';

const text = (value: unknown): string => String(value ?? '').trim();
const time = (value: unknown): number => Date.parse(text(value));
const percent = (part: number, whole: number): number => (whole ? Math.round((part / whole) * 1000) / 10 : 0);
const mean = (list: readonly number[]): number | null => (list.length ? list.reduce((sum, one) => sum + one, 0) / list.length : null);
function median(list: readonly number[]): number | null {
  const sorted = Float64Array.from(list).sort();
  const middle = sorted.length >> 1;
  return sorted.length ? (sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2) : null;
}

const outcomeOf = (deal: Opportunity): 'won' | 'lost' | 'open' => (isWon(deal) ? 'won' : isLost(deal) ? 'lost' : 'open');

export function paWonAt(deal: Opportunity): number | undefined {
  const won = historyOf(deal).findLast(({ stage, at }) => stage === 'Closed Won' && !Number.isNaN(time(at)));
  return [won?.at, deal.closeDate, deal.updatedAt].map(time).find((at) => !Number.isNaN(at));
}

/** Deals by what the function gives of them; the sources of the most won deals come first. */
export async function srcAgg(deals: readonly Opportunity[], keyOf: (deal: Opportunity) => string): Promise<SourceRow[]> {
  const rows = new Map<string, SourceRow & { cycles: number[] }>();
  await eachInSteps(deals, (deal) => {
    const source = keyOf(deal).trim() || 'Unknown';
    const row = rows.get(source) ?? { source, deals: 0, open: 0, won: 0, lost: 0, winRate: 0, wonValue: 0, avgCycleDays: 0, cycles: [] };
    rows.set(source, row);
    row.deals += 1;
    row[outcomeOf(deal)] += 1;
    if (!isWon(deal)) return;
    row.wonValue += amountOf(deal);
    const cycle = (paWonAt(deal) ?? Number.NaN) - time(deal.createdAt);
    if (cycle >= 0) row.cycles.push(cycle);
  });
  return [...rows.values()]
    .map(({ cycles, ...row }) => ({
      ...row,
      winRate: percent(row.won, row.won + row.lost),
      wonValue: Math.round(row.wonValue),
      avgCycleDays: (mean(cycles) ?? 0) / dayMs,
    }))
    .toSorted((a, b) => b.won - a.won || b.deals - a.deals);
}

/** Whether two keys are the same name, one of them with a slip of one letter. */
export function _paNear(a: string, b: string): boolean {
  if (a === b) return true;
  if (Math.min(a.length, b.length) < 4 || Math.abs(a.length - b.length) > 1) return false;
  const [short, long] = a.length <= b.length ? [a, b] : [b, a];
  let at = 0;
  while (at < short.length && short[at] === long[at]) at += 1;
  if (short.length < long.length) return short.slice(at) === long.slice(at + 1);
  const isSwapped = short[at] === long[at + 1] && short[at + 1] === long[at];
  return short.slice(at + 1) === long.slice(at + 1) || (isSwapped && short.slice(at + 2) === long.slice(at + 2));
}

interface Bucket {
  name: string;
  deals: number;
  won: number;
  lost: number;
  wonValue: number;
}
const keyOf = (name: string): string =>
  name
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\b(?:inc|llc|ltd|gmbh|corp|co)\b/g, '')
    .replace(/[^\p{L}\p{N}]/gu, '');

/** Where deals against a competitor are counted; a slip of the pen joins the right spelling. */
export function _paCompBucket(buckets: Map<string, Bucket>, known: ReadonlyMap<string, string>, name: string): Bucket {
  const key = keyOf(name);
  const listed = [...known.keys()].find((one) => _paNear(one, key));
  const near = buckets.has(key) ? key : (listed ?? [...buckets.keys()].find((one) => _paNear(one, key)) ?? key);
  const bucket = buckets.get(near) ?? { name: known.get(near) ?? name, deals: 0, won: 0, lost: 0, wonValue: 0 };
  buckets.set(near, bucket);
  return bucket;
}

const rivalsOf = (deal: Opportunity): string[] => [
  ...new Set(
    _oppCompetitionText(deal)
      .split(/[,;\n/]|\s+and\s+/)
      .map((name) => name.trim())
      .filter((name) => name && !/^(?:none|no|n\/?a|unknown|nobody|-+)$/i.test(name)),
  ),
];

/** What the analyses look at in a deal. */
const dealFields =
  'name company companyId contactId partnerName stage stageHistory amount source leadSource createdAt startedAt updatedAt closeDate closedAt ' +
  'wonAt lostAt stageEnteredAt closedDay dealSummary competitor competition closeReason wonReason lostReason';
async function dealsOf({ store }: App): Promise<readonly Opportunity[]> {
  const rows = await store.findLiteSoon('opportunity', [...dealFields.split(' '), '_pendingConfirm']);
  return rows.filter(({ _pendingConfirm }) => !_pendingConfirm) as readonly Readonly<Lite>[] as readonly Opportunity[];
}

async function rowsOf<Field extends string>(
  { store }: App,
  type: Table,
  fields: readonly Field[],
  ids: Iterable<string>,
): Promise<LargeMap<Lite<Field> | undefined>> {
  const found = new LargeMap<Lite<Field> | undefined>();
  await eachInSteps(ids, (id) => found.set(id, undefined));
  await eachInSteps(await store.findLiteSoon(type, fields), (row) => void (found.has(row.id) && found.set(row.id, row)));
  return found;
}

/** What came from another system names that as its source, and keeps what the system knew of it in a field of its own. */
const origin = ['leadSource', 'source'] as const;
const cameFrom = (record: object | undefined): string => firstText(record ?? {}, ...origin).trim();

/** Where a deal's account or person came from, in the words of whoever noted it first. */
async function leadSources(app: App, deals: readonly Opportunity[]): Promise<(deal: Opportunity) => string> {
  function* idsIn(field: 'contactId' | 'companyId'): Iterable<string> {
    for (const deal of deals) yield deal[field] ?? '';
  }
  const contacts = await rowsOf(app, 'contact', [...origin, 'leadId'], idsIn('contactId'));
  function* leadIds(): Iterable<string> {
    for (const contact of contacts.values()) yield text(contact?.leadId);
  }
  const leads = await rowsOf(app, 'lead', origin, leadIds());
  const accounts = await rowsOf(app, 'company', origin, idsIn('companyId'));
  return (deal) => {
    const contact = contacts.get(deal.contactId ?? '');
    return (
      cameFrom(contact) || cameFrom(leads.get(text(contact?.leadId))) || cameFrom(accounts.get(deal.companyId ?? '')) || cameFrom(deal)
    );
  };
}

interface Results {
  deals: number;
  won: number;
  lost: number;
  winRate: number;
}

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

async function analysePipeline(app: App, days: number): Promise<PipelineAnalytics> {
  const { store, now } = app;
  const since = startOfLast(days, now());
  const listed = competitorTables(app).flatMap((table) => store.findLite(table, ['name']).map(({ name }) => text(name)));
  const known = new Map(listed.filter(Boolean).map((name) => [keyOf(name), name]));
  const buckets = new Map<string, Bucket>();
  /** By the name as it was typed: most deals name the same few. */
  const bucketOf = new Map<string, Bucket>();

  const deals: Opportunity[] = [];
  const count = { open: 0, won: 0, lost: 0 };
  const value = { open: 0, won: 0, lost: 0 };
  const cycles: number[] = [];
  const reached = OPP_STAGES.map(() => 0);
  const spent = new Map<string, number[]>();
  const [contested, uncontested] = [0, 1].map((): Results => ({ deals: 0, won: 0, lost: 0, winRate: 0 })) as [Results, Results];
  const partners = new Map<string, { partner: string; deals: number; wonValue: number }>();

  function follow(deal: Opportunity): void {
    const history = historyOf(deal);
    const stages = [...history.map(({ stage }) => stageName({ stage })), stageName(deal)].map((stage) => OPP_STAGES.indexOf(stage));
    // Whoever got far also stood in the stages before; a lost deal reached what it reached.
    const furthest = Math.max(...stages.filter((at) => at < OPP_STAGES.indexOf('Closed Lost')), 0);
    for (let at = 0; at <= furthest; at += 1) reached[at]! += 1;
    for (const [at, { stage, at: entered }] of history.entries()) {
      const length = (time(history[at + 1]?.at) - time(entered)) / dayMs;
      if (!(length >= 0)) continue;
      const ofStage = spent.get(stageName({ stage })) ?? [];
      spent.set(stageName({ stage }), ofStage);
      ofStage.push(length);
    }
  }

  await eachInSteps(await dealsOf(app), (deal) => {
    if (!isOpen(deal) && !(instantOf(closedAt(deal)) >= since)) return;
    const wonAt = isWon(deal) ? paWonAt(deal) : undefined;
    deals.push(deal);
    follow(deal);
    const [outcome, amount] = [outcomeOf(deal), amountOf(deal)];
    count[outcome] += 1;
    value[outcome] += amount;
    const cycle = ((wonAt ?? Number.NaN) - time(deal.startedAt || deal.createdAt)) / dayMs;
    if (cycle >= 0) cycles.push(cycle);

    const rivals = rivalsOf(deal);
    const met = rivals.map((name) => {
      const bucket = bucketOf.get(name) ?? _paCompBucket(buckets, known, name);
      bucketOf.set(name, bucket);
      return bucket;
    });
    for (const row of [rivals.length ? contested : uncontested, ...new Set(met)]) {
      row.deals += 1;
      if (outcome !== 'open') row[outcome] += 1;
      if (outcome === 'won' && 'wonValue' in row) row.wonValue += amount;
    }
    const partner = text(deal.partnerName);
    if (!partner) return;
    const own = partners.get(partner) ?? { partner, deals: 0, wonValue: 0 };
    partners.set(partner, own);
    own.deals += 1;
    if (outcome === 'won') own.wonValue += amount;
  });

  const leadSourceOf = await leadSources(app, deals);
  const withRate = <Row extends { won: number; lost: number }>(row: Row): Row & { winRate: number } => ({
    ...row,
    winRate: percent(row.won, row.won + row.lost),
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
    funnel: OPP_STAGES.flatMap((stage, at) => (stage === 'Closed Lost' ? [] : { stage, reached: reached[at]! })),
    velocity: OPP_STAGES.map((stage) => ({
      stage,
      n: spent.get(stage)?.length ?? 0,
      avgDays: mean(spent.get(stage) ?? []) ?? 0,
      medianDays: median(spent.get(stage) ?? []) ?? 0,
    })),
    competition: {
      contested: withRate(contested),
      uncontested: withRate(uncontested),
      byCompetitor: [...buckets.values()].map(withRate).toSorted((a, b) => b.deals - a.deals),
    },
    byPartner: [...partners.values()]
      .map((row) => ({ ...row, wonValue: Math.round(row.wonValue) }))
      .toSorted((a, b) => b.wonValue - a.wonValue || b.deals - a.deals),
    sources: await srcAgg(deals, leadSourceOf),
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
      reasons[outcome].push({ reason, deal: text(deal.name), company: text(deal.company), amount: amountOf(deal), date });
  });
  const newestFirst = (list: Reason[]): Promise<Reason[]> => sortInSteps(list, (a, b) => (a.date < b.date ? 1 : a.date > b.date ? -1 : 0));
  return { ok: true, won: await newestFirst(reasons.won), lost: await newestFirst(reasons.lost) };
}

const contactFields = ['leadId', 'convertedAt', 'companyId', 'firstName', 'lastName', 'name', 'email'] as const;
type Converted = Readonly<Lite<(typeof contactFields)[number]>>;

/** Follows every lead to its contact, its deal and the end of that. */
export async function followLeads(app: App): Promise<LeadFunnel> {
  const { store } = app;
  const leads = await store.find('lead');
  const named = new Set(leads.map((lead) => text(Reflect.get(lead, 'contactId'))).filter(Boolean));
  const [byId, byLead] = [new Map<string, Converted>(), new Map<string, Converted>()];
  await eachInSteps(await store.findLiteSoon('contact', contactFields), (contact) => {
    if (named.has(contact.id)) byId.set(contact.id, contact);
    if (contact.leadId) byLead.set(String(contact.leadId), contact);
  });
  const people = [...byId.values(), ...byLead.values()];
  const wanted = new Set([
    ...people.flatMap(({ id, companyId }) => [id, text(companyId)]),
    ...leads.map((lead) => text(Reflect.get(lead, 'companyId'))),
  ]);
  const deals = await dealsOf(app);
  const ofContact = await groupInSteps(deals, ({ contactId }) => (contactId && wanted.has(contactId) ? contactId : ''));
  const ofCompany = await groupInSteps(deals, ({ companyId }) => (companyId && wanted.has(companyId) ? companyId : ''));
  const totals = { leads: 0, converted: 0, opp: 0, closed: 0, won: 0, lost: 0 };
  const sources = new Map<string, LeadFunnel['bySource'][number]>();
  const [toContact, toDeal, toClose]: number[][] = [[], [], []];
  const converted: LeadFunnel['converted'] = [];
  const between = (list: number[], from: number, to: number): void => void (to >= from && list.push((to - from) / dayMs));
  for (const lead of leads) {
    const fields = lead as typeof lead & { [field: string]: unknown };
    totals.leads += 1;
    const source = cameFrom(lead) || 'Unknown';
    const row = sources.get(source) ?? { source, lead: 0, converted: 0, opp: 0, closed: 0, won: 0 };
    sources.set(source, row);
    row.lead += 1;
    if (!fields['converted'] && !fields['convertedAt'] && !fields['contactId']) continue;
    totals.converted += 1;
    row.converted += 1;
    const contact = byId.get(text(fields['contactId'])) ?? byLead.get(lead.id);
    const [born, at] = [time(lead.createdAt), time(fields['convertedAt'] || contact?.convertedAt)];
    between(toContact!, born, at);
    converted.push({
      id: lead.id,
      name: displayName('lead', lead),
      email: text(fields['email']),
      company: text(fields['company']),
      source,
      createdAt: _cfDayOf(text(lead.createdAt)),
      convertedAt: localDay(new Date(at)),
      days: Number.isNaN(at - born) ? null : Math.max(0, Math.floor((at - born) / dayMs)),
      contactId: contact?.id ?? '',
      contactName: contact ? displayName('contact', contact) : '',
    });
    const companies = [text(contact?.companyId), text(fields['companyId'])].filter(Boolean);
    const own = [...new Set([...((contact && ofContact.get(contact.id)) ?? []), ...companies.flatMap((id) => ofCompany.get(id) ?? [])])];
    if (!own.length) continue;
    totals.opp += 1;
    row.opp += 1;
    const firstAt = time(own.toSorted((a, b) => text(a.createdAt).localeCompare(text(b.createdAt)))[0]?.createdAt);
    between(toDeal!, at, firstAt);
    const closed = own.find(isClosed);
    if (!closed) continue;
    totals.closed += 1;
    row.closed += 1;
    totals[isWon(closed) ? 'won' : 'lost'] += 1;
    if (isWon(closed)) row.won += 1;
    between(toClose!, firstAt, isWon(closed) ? (paWonAt(closed) ?? Number.NaN) : time(closedAt(closed)));
  }
  const rate = (part: number, whole: number): number | null => (whole ? Math.round((part / whole) * 100) : null);
  const average = (list: number[]): number | null => (list.length ? Math.round(mean(list)!) : null);
  return {
    ok: true,
    totals,
    stages: [
      { label: 'Leads', count: totals.leads },
      { label: 'Contacts', count: totals.converted },
      { label: 'Deals', count: totals.opp },
      { label: 'Won', count: totals.won },
    ],
    rates: {
      convert: rate(totals.converted, totals.leads),
      toOpp: rate(totals.opp, totals.converted),
      toClose: rate(totals.won, totals.opp),
    },
    avgDays: { leadToConvert: average(toContact!), convertToOpp: average(toDeal!), oppToClose: average(toClose!) },
    bySource: [...sources.values()].toSorted((a, b) => b.lead - a.lead),
    converted: converted.toSorted((a, b) => b.convertedAt.localeCompare(a.convertedAt)).slice(0, 200),
  };
}
