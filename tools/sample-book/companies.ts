import type { Company } from '#book/companies/shared/company.ts';
import type { Findings } from '#insight/competitors/shared/org-map.ts';
import { accounts, marsvik, type Account } from './accounts.ts';
import type { Calendar } from './calendar.ts';
import { drawnLogo, makeLogo } from './pictures.ts';
import { randomOf, type Random } from './random.ts';
import { cities, colleagues, nameEnds, nameStarts, own, streets, trades, type City, type Trade } from './words.ts';

/** Who decides at the first company. */
const orgMap: Findings = {
  at: '',
  roles: { 'contact-1': 'Procurement' },
  people: [{ name: 'Sigrid Marsvik', title: 'Finance director', role: 'Economic buyer' }],
  needed: ['Economic buyer', 'Champion', 'Procurement'],
};

interface Named {
  name: string;
  trade: Trade;
  city: City;
  team: readonly number[];
  account?: Account;
}

/** Every number gives another name, up to some two hundred thousand. */
export function inventName(at: number): { name: string; trade: Trade } {
  const nounsEach = 6;
  const all = nameStarts.length * nameEnds.length * trades.length * nounsEach;
  const mixed = (at * 104_729) % all;
  const place = Math.floor(mixed / (trades.length * nounsEach));
  const trade = trades[mixed % trades.length] as Trade;
  const start = nameStarts[Math.floor(place / nameEnds.length)] ?? '';
  const noun = trade.nouns[Math.floor(mixed / trades.length) % nounsEach] ?? '';
  return { name: `${start}${nameEnds[place % nameEnds.length] ?? ''} ${noun}`, trade };
}

function nameCompany(at: number, random: Random): Named {
  const account = accounts[at];
  if (!account) {
    const owner = random.whole(0, colleagues.length - 1);
    const second = random.whole(0, colleagues.length * 3);
    const team = second < colleagues.length && second !== owner ? [owner, second] : [owner];
    return { ...inventName(at), city: random.pick(cities), team };
  }
  const trade = trades.find(({ industry }) => industry === account.industry) ?? trades[0];
  const city = cities.find(({ city }) => city === account.city) ?? cities[0];
  return { name: account.name, trade: trade as Trade, city: city as City, team: account.team, account };
}

export function emailOf(name: string, domain: string): string {
  return `${name.toLowerCase().replace(/[^a-z]+/g, '.')}@${domain}`;
}

export function phoneIn(city: City, random: Random): string {
  return `(${city.dial}) 555-01${String(random.whole(0, 99)).padStart(2, '0')}`;
}

function fit(random: Random): { icpGrade: string; icpScore: number } {
  const icpScore = random.whole(28, 97);
  return { icpScore, icpGrade: icpScore > 74 ? 'A' : icpScore > 49 ? 'B' : 'C' };
}

export function makeCompany(at: number, calendar: Calendar): Company {
  const random = randomOf('company', at);
  const { name, trade, city, team, account } = nameCompany(at, random);
  const employees = random.whole(8, 60) * random.pick([1, 1, 4, 12]);
  const isCustomer = account ? account.customer : random.chance(0.3);
  const logo = account ? drawnLogo(name) : random.chance(0.6) ? makeLogo(random) : undefined;
  const created = calendar.working(-random.whole(120, 900), random);
  return {
    id: `company-${at + 1}`,
    companyName: name,
    name,
    companyUrl: `https://${name.toLowerCase().replace(/[^a-z0-9]/g, '')}.example`,
    companyPhone: phoneIn(city, random),
    companyAddress: `${random.whole(10, 1900)} ${random.pick(streets)}`,
    companyCity: city.city,
    companyState: city.state,
    companyZip: city.zip,
    companyCountry: 'United States',
    companyIndustry: trade.industry,
    companyEmployees: employees,
    companyRevenue: employees * random.whole(110, 320) * 1000,
    companyDescription: `Keeps ${trade.goods} cold in ${city.city}, ${random.whole(2, 9)} rooms in all.`,
    ...(logo && { companyLogo: logo, companyLogoFrom: 'user' }),
    accountOwner: colleagues[team[0] ?? 0]?.name,
    accountTeam: team.map((number, place) => {
      const { name: member = '', role = '' } = colleagues[number] ?? {};
      return { name: member, email: emailOf(member, own.domain), role, ...(place === 0 && { isOwner: true }) };
    }),
    ...(isCustomer && { customerOverride: 'on' }),
    ...fit(random),
    rating: random.whole(28, 97),
    source: random.pick(['Trade fair, Seattle', 'Website', 'Recommended', 'Cold call', 'Partner']),
    ...(at === 0 && { ...marsvik.facts, orgMap }),
    createdAt: created,
    updatedAt: calendar.working(-random.whole(0, 90), random),
  };
}
