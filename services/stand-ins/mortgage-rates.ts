import { startStandIn, type StandIn } from './stand-in.ts';

/** The weekly survey of mortgage rates and the tables of APRs; a table that is empty can't be read. */
export interface RateService extends StandIn {
  /** The 30-year and the 15-year rate of each week, by its day; a point is a week without a value. */
  weeks: [day: string, thirty: number | '.', fifteen: number | '.'][];
  fixed: string;
  adjustable: string;
}

const dayMs = 86_400_000;
const slashed = (day: string): string => day.replace(/(\d+)-(\d+)-(\d+)/, '$2/$3/$1');

/** Thursdays up to the given one, with a rate that rises by a hundredth a week to 6.85. Its url stands for `fredUrl` and `ffiecUrl`. */
export async function startMortgageRates(lastThursday: string, count = 520): Promise<RateService> {
  const day = (back: number): string => new Date(Date.parse(lastThursday) - back * 7 * dayMs).toISOString().slice(0, 10);
  const weeks = Array.from({ length: count }, (_, at): RateService['weeks'][number] => {
    const back = count - 1 - at;
    const rate = Math.round(685 - back) / 100;
    return [day(back), rate, Math.round(rate * 100 - 70) / 100];
  });
  const monday = (back: number): string => slashed(new Date(Date.parse(day(back)) + 4 * dayMs).toISOString().slice(0, 10));
  const standIn = await startStandIn([
    [
      /^GET \/graph\/fredgraph\.csv$/,
      ({ query }) => {
        const column = query.get('id') === 'MORTGAGE15US' ? 2 : 1;
        const rows = service.weeks.map((week) => `${week[0]},${week[column]}`);
        return service.weeks.length ? { bytes: Buffer.from(['observation_date,RATE', ...rows].join('\n')) } : { status: 503 };
      },
    ],
    [
      /^GET \/apor\/YieldTable(Fixed|Adjustable)\.txt$/,
      (_, table) => {
        const text = table === 'Fixed' ? service.fixed : service.adjustable;
        return text ? { bytes: Buffer.from(text) } : { status: 404 };
      },
    ],
  ]);
  const service: RateService = Object.assign(standIn, {
    weeks,
    fixed: `Date|1|15|30\n${monday(0)}|6.1|6.25|6.95\n${monday(1)}|6|6.2|6.9`,
    adjustable: `Date|5|7\n${monday(1)}|6.3|6.4\n${monday(0)}|6.4|0`,
  });
  return service;
}
