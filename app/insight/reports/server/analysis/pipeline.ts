import type { App } from '#core/server/app.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { historyOf, isLost, isOpen, isWon, OPP_STAGES, stageName } from '#book/deals/shared/stages.ts';
import { isCompetitorType } from '#insight/competitors/shared/competitor.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import type { LeadFunnel, PipelineAnalytics, Reason, SourceRow } from '../../shared/analysis.ts';
import { dayMs } from './sends.ts';

const text = (value: unknown): string => String(value ?? '').trim();
const time = (value: unknown): number => Date.parse(text(value));
const percent = (part: number, whole: number): number => (whole ? Math.round((part / whole) * 1000) / 10 : 0);
const mean = (list: readonly number[]): number | null => (list.length ? list.reduce((sum, one) => sum + one, 0) / list.length : null);
function median(list: readonly number[]): number | null {
  const sorted = list.toSorted((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length ? (sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2) : null;
}

export function paWonAt(deal: Opportunity): number | undefined {
  const won = historyOf(deal).findLast(({ stage, at }) => stage === 'Closed Won' && !Number.isNaN(time(at)));
  return [won?.at, deal.closeDate, deal.updatedAt].map(time).find((at) => !Number.isNaN(at));
}

/** Deals by what the function gives of them; the sources of the most won deals come first. */
export function srcAgg(deals: readonly Opportunity[], keyOf: (deal: Opportunity) => string): SourceRow[] {
  return [...Map.groupBy(deals, (deal) => keyOf(deal).trim() || 'Unknown')]
    .map(([source, list]): SourceRow => {
      const won = list.filter(isWon);
      const lost = list.filter((deal) => !isWon(deal) && isLost(deal)).length;
      const cycles = won.map((deal) => (paWonAt(deal) ?? Number.NaN) - time(deal.createdAt)).filter((ms) => ms >= 0);
      return {
        source,
        deals: list.length,
        open: list.length - won.length - lost,
        won: won.length,
        lost,
        winRate: percent(won.length, won.length + lost),
        wonValue: Math.round(won.reduce((sum, deal) => sum + amountOf(deal), 0)),
        avgCycleDays: (mean(cycles) ?? 0) / dayMs,
      };
    })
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

const rivalsOf = ({ competitor, competition }: Opportunity): string[] => [
  ...new Set(
    `${text(competitor)},${text(competition)}`
      .split(/[,;\n/]|\s+and\s+/)
      .map((name) => name.trim())
      .filter((name) => name && !/^(?:none|no|n\/?a|unknown|nobody|-+)$/i.test(name)),
  ),
];

export async function analysePipeline(app: App, days: number): Promise<PipelineAnalytics> {
  const { store, now, use } = app;
  const since = now() - days * dayMs;
  const all = await store.find('opportunity');
  const deals = all.filter(
    (deal) =>
      isOpen(deal) ||
      (isWon(deal) ? (paWonAt(deal) ?? 0) : time(deal.closedAt || deal.lostAt || deal.closeDate || deal.updatedAt)) >= since,
  );
  const [won, lost, open] = [deals.filter(isWon), deals.filter((deal) => !isWon(deal) && isLost(deal)), deals.filter(isOpen)];
  const value = (list: readonly Opportunity[]): number => Math.round(list.reduce((sum, deal) => sum + amountOf(deal), 0));
  const cycles = won
    .map((deal) => ((paWonAt(deal) ?? Number.NaN) - time(deal.startedAt || deal.createdAt)) / dayMs)
    .filter((length) => length >= 0);

  const reached = new Map(OPP_STAGES.map((stage) => [stage, 0]));
  const spent = new Map<string, number[]>();
  for (const deal of deals) {
    const history = historyOf(deal);
    const stages = new Set([...history.map(({ stage }) => stageName({ stage })), stageName(deal)]);
    const furthest = Math.max(
      ...[...stages].map((stage) => OPP_STAGES.indexOf(stage)).filter((at) => at < OPP_STAGES.indexOf('Closed Lost')),
      0,
    );
    // Whoever got far also stood in the stages before; a lost deal reached what it reached.
    for (const [at, stage] of OPP_STAGES.entries())
      if (at <= furthest && stage !== 'Closed Lost') reached.set(stage, (reached.get(stage) ?? 0) + 1);
    for (const [at, { stage, at: entered }] of history.entries()) {
      const length = (time(history[at + 1]?.at) - time(entered)) / dayMs;
      if (length >= 0) spent.set(stageName({ stage }), [...(spent.get(stageName({ stage })) ?? []), length]);
    }
  }

  const types = [...use(customTypes).all()].filter(([type, definition]) => isTableName(type) && isCompetitorType(type, definition));
  const listed = types.flatMap(([type]) => store.findLite(tableName(type), ['name']).map(({ name }) => text(name)));
  const known = new Map(listed.filter(Boolean).map((name) => [keyOf(name), name]));
  const buckets = new Map<string, Bucket>();
  for (const deal of deals) {
    for (const bucket of new Set(rivalsOf(deal).map((name) => _paCompBucket(buckets, known, name)))) {
      bucket.deals += 1;
      if (isWon(deal)) bucket.won += 1;
      else if (isLost(deal)) bucket.lost += 1;
      if (isWon(deal)) bucket.wonValue += amountOf(deal);
    }
  }
  const results = (list: readonly Opportunity[]): { deals: number; won: number; lost: number; winRate: number } => {
    const [good, bad] = [list.filter(isWon).length, list.filter((deal) => !isWon(deal) && isLost(deal)).length];
    return { deals: list.length, won: good, lost: bad, winRate: percent(good, good + bad) };
  };

  const contactIds = [...new Set(deals.flatMap(({ contactId }) => contactId || []))];
  const contacts = new Map(store.findLiteIds('contact', ['source', 'leadId'], contactIds).map((row) => [row.id, row]));
  const leadIds = [...contacts.values()].flatMap(({ leadId }) => (leadId ? String(leadId) : []));
  const leads = new Map(store.findLiteIds('lead', ['source'], leadIds).map(({ id, source }) => [id, text(source)]));
  const accounts = store.findLiteIds('company', ['source'], [...new Set(deals.flatMap(({ companyId }) => companyId || []))]);
  const accountSource = new Map(accounts.map(({ id, source }) => [id, text(source)]));
  const leadSourceOf = (deal: Opportunity): string => {
    const contact = contacts.get(deal.contactId ?? '');
    return (
      text(contact?.source) ||
      leads.get(text(contact?.leadId)) ||
      accountSource.get(deal.companyId ?? '') ||
      text((deal as { source?: string }).source)
    );
  };
  const withPartner = Map.groupBy(deals, ({ partnerName }) => text(partnerName));
  return {
    ok: true,
    totals: {
      open: open.length,
      openValue: value(open),
      won: won.length,
      wonValue: value(won),
      lost: lost.length,
      winRate: percent(won.length, won.length + lost.length),
      avgCycleDays: mean(cycles),
      medianCycleDays: median(cycles),
    },
    funnel: [...reached].filter(([stage]) => stage !== 'Closed Lost').map(([stage, count]) => ({ stage, reached: count })),
    velocity: OPP_STAGES.map((stage) => ({
      stage,
      n: spent.get(stage)?.length ?? 0,
      avgDays: mean(spent.get(stage) ?? []) ?? 0,
      medianDays: median(spent.get(stage) ?? []) ?? 0,
    })),
    competition: {
      contested: results(deals.filter((deal) => rivalsOf(deal).length > 0)),
      uncontested: results(deals.filter((deal) => !rivalsOf(deal).length)),
      byCompetitor: [...buckets.values()]
        .map((bucket) => ({ ...bucket, winRate: percent(bucket.won, bucket.won + bucket.lost) }))
        .toSorted((a, b) => b.deals - a.deals),
    },
    byPartner: [...withPartner]
      .filter(([partner]) => partner)
      .map(([partner, list]) => ({ partner, deals: list.length, wonValue: value(list.filter(isWon)) }))
      .toSorted((a, b) => b.wonValue - a.wonValue || b.deals - a.deals),
    sources: srcAgg(deals, leadSourceOf),
  };
}

export async function readReasons({ store, now }: App, days: number): Promise<{ ok: true; won: Reason[]; lost: Reason[] }> {
  const since = now() - days * dayMs;
  const reasons = (list: readonly Opportunity[], of: (deal: Opportunity) => string | undefined): Reason[] =>
    list
      .map((deal) => ({
        reason: text(of(deal) || deal.closeReason),
        deal: text(deal.name),
        company: text(deal.company),
        amount: amountOf(deal),
        date: text(deal.closedAt || deal.closeDate).slice(0, 10),
      }))
      .filter(({ reason, date }) => reason && !(time(date) < since))
      .toSorted((a, b) => b.date.localeCompare(a.date));
  const deals = await store.find('opportunity');
  return {
    ok: true,
    won: reasons(deals.filter(isWon), ({ wonReason }) => wonReason),
    lost: reasons(
      deals.filter((deal) => !isWon(deal) && isLost(deal)),
      ({ lostReason }) => lostReason,
    ),
  };
}

/** Follows every lead to its contact, its deal and the end of that. */
export async function followLeads({ store }: App): Promise<LeadFunnel> {
  const [leads, contacts, deals] = await Promise.all([
    store.find('lead'),
    store.findLiteSoon('contact', ['leadId', 'convertedAt', 'companyId', 'firstName', 'lastName', 'name', 'email']),
    store.find('opportunity'),
  ]);
  const byId = new Map(contacts.map((contact) => [contact.id, contact]));
  const byLead = new Map(contacts.flatMap((contact) => (contact.leadId ? [[String(contact.leadId), contact] as const] : [])));
  const ofContact = Map.groupBy(deals, ({ contactId = '' }) => contactId);
  const ofCompany = Map.groupBy(deals, ({ companyId = '' }) => companyId);
  const totals = { leads: 0, converted: 0, opp: 0, closed: 0, won: 0, lost: 0 };
  const sources = new Map<string, LeadFunnel['bySource'][number]>();
  const [toContact, toDeal, toClose]: number[][] = [[], [], []];
  const converted: LeadFunnel['converted'] = [];
  const between = (list: number[], from: number, to: number): void => void (to >= from && list.push((to - from) / dayMs));
  for (const lead of leads) {
    const fields = lead as typeof lead & { [field: string]: unknown };
    totals.leads += 1;
    const source = text(fields['source']) || 'Unknown';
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
      createdAt: text(lead.createdAt).slice(0, 10),
      convertedAt: Number.isNaN(at) ? '' : new Date(at).toISOString().slice(0, 10),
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
    const closed = own.find(({ stage = '' }) => /closed/i.test(stage));
    if (!closed) continue;
    totals.closed += 1;
    row.closed += 1;
    totals[isWon(closed) ? 'won' : 'lost'] += 1;
    if (isWon(closed)) row.won += 1;
    between(
      toClose!,
      firstAt,
      isWon(closed) ? (paWonAt(closed) ?? Number.NaN) : time(closed.closedAt || closed.closeDate || closed.updatedAt),
    );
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
