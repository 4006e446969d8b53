/** What a mortgage costs this week and cost in any week before, from the national survey. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { causeOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { RateHistory, RateRow, Rates } from '../../shared/rates.ts';
import { _aporPairs, _aporParse, _aprOnto, type AporTable } from './apor.ts';

const freshMs = 24 * 3_600_000;
const source = 'Freddie Mac Primary Mortgage Market Survey, via FRED';
type Series = 'MORTGAGE30US' | 'MORTGAGE15US';

export interface RateReader {
  /** Waits on the network once a day; never fails: the last value it had, or nothing, when the survey can't be read. */
  _bzRates(): Promise<Rates | undefined>;
  /** The 30-year rate of every survey; fails with a sentence when it can't be read. */
  _pmmsSeries(): Promise<RateHistory>;
}
export const rates: Service<RateReader> = service('mortgage rates');

export function makeRates(app: App): RateReader {
  let _bzRatesMemo: { at: number; value: Rates } | undefined;
  let _pmmsHist: { at: number; rows: RateHistory } | undefined;
  const isFresh = (kept: { at: number } | undefined): boolean => kept !== undefined && app.now() - kept.at < freshMs;

  async function read(url: string, seconds: number, refusal: (status: number) => string): Promise<string> {
    const signal = AbortSignal.timeout(seconds * 1000);
    const answer = await app.fetch('Reading this week’s mortgage rates', url, { headers: { accept: 'text/csv,*/*' }, signal });
    if (!answer.ok) throw new Error(refusal(answer.status));
    return answer.text();
  }
  async function weeks(series: Series, seconds: number, what: string): Promise<[day: string, rate: number][]> {
    const url = `${address(app.loadConfig(), 'fredUrl')}/graph/fredgraph.csv?id=${series}`;
    const said = await read(url, seconds, (status) => `FRED ${what} HTTP ${status}`);
    return said.split('\n').flatMap((line): [string, number][] => {
      const [day = '', cell = ''] = line.trim().split(',');
      const rate = Number(cell);
      return /^\d{4}-\d{2}-\d{2}$/.test(day) && cell && Number.isFinite(rate) ? [[day, rate]] : [];
    });
  }
  async function latest(series: Series): Promise<{ asOf: string; row: RateRow }> {
    const [before, newest] = (await weeks(series, 8, series)).slice(-2);
    if (!before || !newest) throw new Error(`FRED ${series}: not enough rows`);
    return { asOf: newest[0], row: { rate: newest[1], prev: before[1] } };
  }

  async function _aporPull(table: 'Fixed' | 'Adjustable'): Promise<AporTable> {
    const url = `${address(app.loadConfig(), 'ffiecUrl')}/apor/YieldTable${table}.txt`;
    const found = _aporParse(await read(url, 8, (status) => `the APR table answered ${status}`));
    if (!found) throw new Error('the APR table has no rows');
    return found;
  }
  /** The APRs stand beside the rates and never in their place: without them, the rates are complete. */
  async function addAprs(value: Rates): Promise<void> {
    const [fixed, adjustable] = await Promise.all([_aporPull('Fixed'), _aporPull('Adjustable').catch(() => undefined)]);
    if (!_aporPairs(value.asOf, fixed.asOf)) {
      value.aprPending = fixed.asOf;
      return;
    }
    const found = [_aprOnto(value.thirty!, fixed.get(30)), _aprOnto(value.fifteen!, fixed.get(15))];
    if (adjustable && _aporPairs(value.asOf, adjustable.asOf))
      for (const [key, years] of [
        ['arm5', 5],
        ['arm7', 7],
      ] as const) {
        const entry: RateRow = {};
        if (_aprOnto(entry, adjustable.get(years))) value[key] = entry;
      }
    if (found.includes(true)) Object.assign(value, { aprAsOf: fixed.asOf, aprSource: 'FFIEC average prime offer rate' });
  }

  return {
    async _bzRates() {
      if (isFresh(_bzRatesMemo)) return _bzRatesMemo!.value;
      try {
        const [thirty, fifteen] = await Promise.all([latest('MORTGAGE30US'), latest('MORTGAGE15US')]);
        const value: Rates = { asOf: thirty.asOf, thirty: thirty.row, fifteen: fifteen.row, source };
        await addAprs(value).catch((error: unknown) => app.log(`[rates] APR unavailable: ${causeOf(error)}`));
        _bzRatesMemo = { at: app.now(), value };
      } catch (error) {
        app.log(`[buyer-zone] rates unavailable: ${causeOf(error)}`);
      }
      return _bzRatesMemo?.value;
    },
    async _pmmsSeries() {
      if (isFresh(_pmmsHist)) return _pmmsHist!.rows;
      const rows = (await weeks('MORTGAGE30US', 12, 'history')).toSorted(([a], [b]) => a.localeCompare(b));
      if (rows.length < 100) throw new Error('FRED history: too few rows');
      _pmmsHist = { at: app.now(), rows };
      return rows;
    },
  };
}
