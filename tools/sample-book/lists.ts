import { tableName } from '#core/shared/records.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';
import { cities, colleagues } from './words.ts';

const lists: readonly { name: string; takes(client: Client): boolean }[] = [
  { name: 'Met at the Seattle fair', takes: ({ company }) => company.source === 'Trade fair, Seattle' },
  {
    name: 'Customers on the coast',
    takes: ({ company }) => company.customerOverride === 'on' && /Seafood|Cold/.test(company.companyIndustry ?? ''),
  },
  { name: 'Cellars and creameries', takes: ({ company }) => /Dairy|Brew/.test(company.companyIndustry ?? '') },
];
const mostOnList = 40;

const partners: readonly { name: string; partnerType: string }[] = [
  { name: 'Harbor Refrigeration', partnerType: 'Installer' },
  { name: 'Nordhaul Freight', partnerType: 'Carrier' },
  { name: 'Brandt Calibration', partnerType: 'Laboratory' },
];

/** The lists that the user keeps, each linked with its companies. */
export function* makeLists(clients: Client[], calendar: Calendar): Generator<Entry> {
  for (const [at, { name, takes }] of lists.entries()) {
    const id = `list-${at + 1}`;
    yield {
      table: tableName('list'),
      record: { id, name, listItems: [], insertCount: at, createdBy: colleagues[0]?.name, createdAt: calendar.at(-90 - at, 9, 0) },
    };
    for (const { company } of clients.filter(takes).slice(0, mostOnList)) yield { link: [id, company.id] };
  }
}

/** The firms the user sells with, each linked with a few of the accounts they brought. */
export function* makePartners(clients: Client[], calendar: Calendar): Generator<Entry> {
  for (const [at, partner] of partners.entries()) {
    const id = `partner-${at + 1}`;
    const { city, state, zip } = cities[at] ?? {};
    const place = { companyCity: city, companyState: state, companyZip: zip, companyCountry: 'United States' };
    yield { table: 'partner', record: { id, companyName: partner.name, ...partner, ...place, createdAt: calendar.at(-300, 9, at) } };
    for (const { company } of clients.filter((client) => client.at % 7 === at).slice(0, 5)) yield { link: [id, company.id] };
  }
}
