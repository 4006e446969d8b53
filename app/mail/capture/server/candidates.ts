import { companies } from '#book/companies/server/door.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { CapturedContact } from '../shared/capture.ts';
import { isAlike, isSameSite, mailDomainOf, type Candidate } from './resolve-company.ts';

/** The few companies on file that any of these people may belong to, in the order of the book, and the partners. */
export async function candidatesFor({ store, use }: App, people: readonly CapturedContact[]): Promise<Candidate[]> {
  const index = await use(companies).index();
  const domains = [...new Set(people.flatMap((person) => mailDomainOf(person) || []))];
  const names = [...new Set(people.flatMap(({ company = '' }) => _coNameCanon(company) || []))];
  const ids: string[] = [];
  await eachInSteps(domains.length ? index.sites() : [], (site) => {
    if (domains.some((domain) => isSameSite(domain, site))) ids.push(index.at(site) ?? '');
  });
  await eachInSteps(names.length ? index.names() : [], (known) => {
    if (names.some((name) => name === known || isAlike(name, known))) ids.push(index.named(known) ?? '');
  });
  const fields = ['companyName', 'name', 'companyUrl', 'url'] as const;
  // Of partners there are few.
  const found = [...store.findLiteIds('company', fields, ids), ...(await store.findLiteSoon('partner', fields))];
  return found.map((one) => ({ id: one.id, name: firstText(one, 'companyName', 'name'), domain: firstText(one, 'companyUrl', 'url') }));
}
