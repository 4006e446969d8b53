import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { orphans } from '#book/contacts/server/door.ts';
import { _oppOutcome } from '#book/deals/shared/stages.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { isProposal, type Approval } from '#ai/agents/shared/proposal.ts';
import { customers, wall } from '#mail/filing/server/door.ts';
import { bookSummary, type BookSummary } from '../../shared/book-summary.ts';
import { active } from './prompts.ts';

type Counts = Pick<BookSummary, 'people' | 'accounts' | 'deals' | 'waiting'>;

/** The counts of the book; each is kept until a table that it comes from is written. */
export const bookCounts: Service<() => Promise<Counts>> = service('the counts of the book');

async function countPeople(app: App): Promise<Pick<Counts, 'people' | 'accounts'>> {
  const { store } = app;
  const run = await app.use(orphans).matchOrphans();
  const counts = await app.use(orphans).contactCounts();
  const contacts = await app.use(wall)._wallFilter('contact', await store.findLiteSoon('contact', ['hot', 'companyId']));
  const leads = await app.use(wall)._wallFilter('lead', await store.findLiteSoon('lead', ['companyId']));
  const people = {
    contacts: contacts.length,
    hot: 0,
    noAccount: run.orphans,
    placeable: run.matches.length,
    leads: leads.length,
  };
  await eachInSteps(contacts, ({ hot }) => void (people.hot += Number(Boolean(hot) && hot !== 'false')));
  const companies = await app.use(wall)._wallFilter('company', await store.findLiteSoon('company', ['customerOverride']));
  const buyers = await app.use(customers).ids();
  const accounts = { total: companies.length, customers: 0, withPeople: 0, withoutPeople: 0 };
  await eachInSteps(companies, ({ id }) => {
    accounts.customers += Number(buyers.has(id));
    accounts[counts.has(id) ? 'withPeople' : 'withoutPeople'] += 1;
  });
  return { people, accounts };
}

async function countDeals({ store, use }: App): Promise<Counts['deals']> {
  const deals = { open: 0, openValue: 0, won: 0, wonValue: 0, lost: 0 };
  const fields = ['stage', 'amount', 'value', 'companyId'] as const;
  await eachInSteps(await use(wall)._wallFilter('opportunity', await store.findLiteSoon('opportunity', fields)), (deal) => {
    const stage = String(deal.stage ?? '');
    const standing = _oppOutcome({ stage }) || 'open';
    deals[standing] += 1;
    if (standing !== 'lost') deals[`${standing}Value`] += readAmount(deal.amount || deal.value) ?? 0;
  });
  return deals;
}

async function countWaiting({ store }: App): Promise<Counts['waiting']> {
  const waiting: Counts['waiting'] = { total: 0, byKind: {} };
  await eachInSteps(await store.findLiteSoon('automation_pending', ['kind', 'status', 'ruleId']), (row) => {
    const { kind, status } = row;
    if (status !== 'pending' || typeof kind !== 'string' || !isProposal(row as Approval)) return;
    waiting.total += 1;
    waiting.byKind[kind] = (waiting.byKind[kind] ?? 0) + 1;
  });
  return waiting;
}

export function makeSummary(app: App): () => Promise<Counts> {
  function kept<Part>(tables: Table[], count: (app: App) => Promise<Part>): () => Promise<Part> {
    let last: { stamp: string; part: Part } | undefined;
    return async () => {
      // A contract ends with the day, and nothing is written then.
      const stamp = [
        new Date(app.now()).toDateString(),
        app.use(wall).version(),
        ...tables.map((table) => app.store.tableVersion(table)),
      ].join();
      if (last?.stamp !== stamp) last = { stamp, part: await count(app) };
      return last.part;
    };
  }
  const people = kept(['contact', 'company', 'lead', tableName('contract')], countPeople);
  const deals = kept(['opportunity', 'company'], countDeals);
  const waiting = kept(['automation_pending'], countWaiting);
  return async () => ({ ...(await people()), deals: await deals(), waiting: await waiting() });
}

function money(amount: number): string {
  if (amount >= 1e6) return `$${(Math.round(amount / 1e5) / 10).toFixed(1)}M`;
  return amount >= 1000 ? `$${Math.round(amount / 1000)}k` : `$${Math.round(amount)}`;
}

export const answerSummary: Answered = answer(bookSummary, {}, async (_, app) => {
  const counts = await app.use(bookCounts)();
  const text = { openValue: money(counts.deals.openValue), wonValue: money(counts.deals.wonValue) };
  return { ok: true, at: new Date(app.now()).toISOString(), ...counts, packs: active(app).map(({ id }) => id), text };
});
