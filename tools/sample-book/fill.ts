import type { Company } from '#book/companies/shared/company.ts';
import type { Random } from './random.ts';
import { cities, trades } from './words.ts';

/** Puts values in place of `{place}` and its like; one filler keeps its values, so that an answer speaks of what was asked. */
export function makeFiller(company: Company, random: Random): (text: string) => string {
  const trade = trades.find(({ industry }) => industry === company.companyIndustry);
  const count = random.whole(4, 38);
  const values: Record<string, string> = {
    place: random.pick(trade?.places ?? ['cold room']),
    count: String(count),
    price: `$${(count * random.whole(38, 62) * 10).toLocaleString('en-US')}`,
    weekday: random.pick(['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday']),
    month: random.pick(['January', 'March', 'September', 'November']),
    city: company.companyCity ?? random.pick(cities).city,
  };
  return (text) => text.replace(/\{(\w+)\}/g, (_, name: string) => values[name] ?? name);
}
