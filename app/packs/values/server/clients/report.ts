/** What a client's home is worth this month, kept on the home so that the board and the mail read nothing from outside. */
import type { App } from '#core/server/app.ts';
import { localDay, shownForm } from '#book/records/shared/calendar-day.ts';
import { homeReads } from '../door.ts';
import type { HomeValueReport } from '../../shared/home-value.ts';
import { _hvLoan, _hvRefi, type Loan } from '../../shared/loan.ts';
import type { RateHistory, Rates } from '../../shared/rates.ts';
import { rates } from '../rates/rates.ts';
import { offerOfDeal, type Candidate } from './candidates.ts';

/** Whose report it is, and of which month. */
export function reportFor(app: App, { propertyId, contactId }: Pick<Candidate, 'propertyId' | 'contactId'>): HomeValueReport | undefined {
  const report = app.store.get('property', propertyId)?.hvReport;
  return report?.contactId === contactId ? report : undefined;
}

/** What loans cost, now and when they bought. */
export interface LoanMarket {
  history: RateHistory;
  week: Rates | undefined;
}
export async function readLoanMarket(app: App): Promise<LoanMarket> {
  const reader = app.use(rates);
  const [history, week] = [await reader._pmmsSeries().catch(() => []), await reader._bzRates()];
  return { history, week };
}

/** One look at the loan market serves all that are made at once: without a network each takes its time. */
export async function makeReport(app: App, client: Candidate, { history, week }: LoanMarket): Promise<HomeValueReport> {
  const { price, date, propertyId, contactId } = client;
  const { check, none } = await app.use(homeReads)._priceCheck('property', propertyId, true);
  const loan: Loan | undefined = price ? _hvLoan(price, date, await offerOfDeal(app, client), history, app.now()) : undefined;
  const value = check?.expected;
  const owed = !loan || loan.unknownRate ? undefined : loan.balance;
  const report: HomeValueReport = {
    contactId,
    at: new Date(app.now()).toISOString(),
    ...(value && { value, basis: `${check.n} sales in ${check.where} since ${shownForm(check.since)}` }),
    noValue: value ? '' : none,
    ...(value && owed !== undefined && { equity: value - owed }),
    ...(value && price && { gain: value - price }),
    refi: _hvRefi(loan, week),
    assumed: loan?.assumed ?? [],
    cash: loan?.cash === true,
  };
  await app.store.patch('property', propertyId, { hvReport: report }, { actor: 'system', reason: 'home value' });
  return report;
}

/** The report of this month, made now when there is none. */
export async function monthsReport(app: App, client: Candidate, market: LoanMarket): Promise<HomeValueReport> {
  const known = reportFor(app, client);
  return known && monthOf(known.at) === monthOf(app.now()) ? known : makeReport(app, client, market);
}
/** As `YYYY-MM`, on the user's calendar; empty for no time. */
export const monthOf = (time: number | string | undefined): string => localDay(new Date(time ?? Number.NaN)).slice(0, 7);
