// How far the leads came: to a contact, to a deal and to its end.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { closedAt } from '#book/deals/shared/closed-at.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isClosed, isWon } from '#book/deals/shared/stages.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { sourceWords } from '#book/records/shared/cell-value.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { LeadFunnel } from '../../shared/analysis.ts';
import { groupInSteps } from '../reports/filed-items.ts';
import { dayMs } from './sends.ts';
import { mean, text, time } from './figures.ts';
import { dealsOf, paWonAt } from './deals.ts';
import { cameFrom } from './sources.ts';

const contactFields = ['leadId', 'convertedAt', 'companyId', 'firstName', 'lastName', 'name', 'email'] as const;
type Converted = Readonly<Lite<(typeof contactFields)[number]>>;
type AnyLead = Lead & { [field: string]: unknown };

/** What became of leads. */
interface Outcomes {
  contactOf(lead: AnyLead): Converted | undefined;
  dealsOf(lead: AnyLead): readonly Opportunity[];
}
async function outcomesOf(app: App, leads: readonly AnyLead[]): Promise<Outcomes> {
  const named = new Set(leads.map((lead) => text(lead['contactId'])).filter(Boolean));
  const [byId, byLead] = [new Map<string, Converted>(), new Map<string, Converted>()];
  await eachInSteps(await app.store.findLiteSoon('contact', contactFields), (contact) => {
    if (named.has(contact.id)) byId.set(contact.id, contact);
    if (contact.leadId) byLead.set(String(contact.leadId), contact);
  });
  const people = [...byId.values(), ...byLead.values()];
  const wanted = new Set([
    ...people.flatMap(({ id, companyId }) => [id, text(companyId)]),
    ...leads.map((lead) => text(lead['companyId'])),
  ]);
  const deals = await dealsOf(app);
  const ofContact = await groupInSteps(deals, ({ contactId }) => (contactId && wanted.has(contactId) ? contactId : ''));
  const ofCompany = await groupInSteps(deals, ({ companyId }) => (companyId && wanted.has(companyId) ? companyId : ''));
  const contactOf = (lead: AnyLead): Converted | undefined => byId.get(text(lead['contactId'])) ?? byLead.get(lead.id);
  return {
    contactOf,
    dealsOf(lead) {
      const contact = contactOf(lead);
      const companies = [text(contact?.companyId), text(lead['companyId'])].filter(Boolean);
      return [...new Set([...((contact && ofContact.get(contact.id)) ?? []), ...companies.flatMap((id) => ofCompany.get(id) ?? [])])];
    },
  };
}

const rate = (part: number, whole: number): number | null => (whole ? Math.round((part / whole) * 100) : null);

/** The mean of spans in days; one that ends before it begins doesn't count. */
class Spans {
  readonly #days: number[] = [];
  add(from: number, to: number): void {
    if (to >= from) this.#days.push((to - from) / dayMs);
  }
  average(): number | null {
    return this.#days.length ? Math.round(mean(this.#days)!) : null;
  }
}

export async function followLeads(app: App): Promise<LeadFunnel> {
  const all = (await app.use(wall)._wallFilter('lead', await app.store.find('lead'))) as AnyLead[];
  const leads = all.filter((lead) => !isUnderReview(lead));
  const outcomes = await outcomesOf(app, leads);
  const sources = new Map<string, LeadFunnel['bySource'][number]>();
  const [toContact, toDeal, toClose] = [new Spans(), new Spans(), new Spans()];
  const converted: LeadFunnel['converted'] = [];
  for (const lead of leads) {
    const source = cameFrom(lead) || 'Unknown';
    const key = comparable(sourceWords(source));
    const row = sources.get(key) ?? { source, lead: 0, converted: 0, opp: 0, closed: 0, won: 0 };
    sources.set(key, row);
    row.lead += 1;
    if (!lead['converted'] && !lead['convertedAt'] && !lead['contactId']) continue;
    row.converted += 1;
    const contact = outcomes.contactOf(lead);
    const [createdAt, convertedAt] = [time(lead.createdAt), time(lead['convertedAt'] || contact?.convertedAt)];
    toContact.add(createdAt, convertedAt);
    converted.push({
      id: lead.id,
      name: displayName('lead', lead),
      email: text(lead['email']),
      company: text(lead['company']),
      source,
      createdAt: _cfDayOf(text(lead.createdAt)),
      convertedAt: localDay(new Date(convertedAt)),
      days: Number.isNaN(convertedAt - createdAt) ? null : Math.max(0, Math.floor((convertedAt - createdAt) / dayMs)),
      contactId: contact?.id ?? '',
      contactName: contact ? displayName('contact', contact) : '',
    });
    const deals = outcomes.dealsOf(lead);
    if (!deals.length) continue;
    row.opp += 1;
    const firstAt = time(deals.toSorted((a, b) => text(a.createdAt).localeCompare(text(b.createdAt)))[0]?.createdAt);
    toDeal.add(convertedAt, firstAt);
    const closed = deals.find(isClosed);
    if (!closed) continue;
    row.closed += 1;
    if (isWon(closed)) row.won += 1;
    toClose.add(firstAt, isWon(closed) ? (paWonAt(closed) ?? Number.NaN) : time(closedAt(closed)));
  }

  const bySource = [...sources.values()].toSorted((a, b) => b.lead - a.lead);
  const sum = (stage: 'converted' | 'opp' | 'closed' | 'won'): number => bySource.reduce((total, row) => total + row[stage], 0);
  const totals = { leads: leads.length, converted: sum('converted'), opp: sum('opp'), closed: sum('closed'), won: sum('won') };
  return {
    ok: true,
    totals: { ...totals, lost: totals.closed - totals.won },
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
    avgDays: { leadToConvert: toContact.average(), convertToOpp: toDeal.average(), oppToClose: toClose.average() },
    bySource,
    converted: converted.toSorted((a, b) => b.convertedAt.localeCompare(a.convertedAt)).slice(0, 200),
  };
}
