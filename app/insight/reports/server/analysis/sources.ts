// Where deals came from.
import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isWon } from '#book/deals/shared/stages.ts';
import { sourceWords } from '#book/records/shared/cell-value.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Table } from '#core/shared/records.ts';
import type { SourceRow } from '../../shared/analysis.ts';
import { dayMs } from './sends.ts';
import { mean, percent, text, time } from './figures.ts';
import { outcomeOf, paWonAt } from './deals.ts';

/** Deals by what the function gives of them; the sources of the most won deals come first. */
export async function srcAgg(deals: readonly Opportunity[], keyOf: (deal: Opportunity) => string): Promise<SourceRow[]> {
  const rows = new Map<string, SourceRow & { cycles: number[] }>();
  await eachInSteps(deals, (deal) => {
    const source = keyOf(deal).trim() || 'Unknown';
    // Who types a source rarely writes it as the last one did.
    const key = comparable(sourceWords(source));
    const row = rows.get(key) ?? { source, deals: 0, open: 0, won: 0, lost: 0, winRate: 0, wonValue: 0, avgCycleDays: 0, cycles: [] };
    rows.set(key, row);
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
export const cameFrom = (record: object | undefined): string => firstText(record ?? {}, ...origin).trim();

/** Where a deal's account or person came from, in the words of whoever noted it first. */
export async function leadSources(app: App, deals: readonly Opportunity[]): Promise<(deal: Opportunity) => string> {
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
