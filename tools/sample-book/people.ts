import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { marsvik } from './accounts.ts';
import { emailOf, phoneIn } from './companies.ts';
import { faceOf } from './pictures.ts';
import { randomOf, type Random } from './random.ts';
import { cities, firstNames, jobs, lastNames } from './words.ts';

function nameAndJob(inCompany: number, company: Company, random: Random): readonly [name: string, job: string] {
  const told = company.companyName === 'Marsvik Seafood' ? marsvik.people[inCompany] : undefined;
  return told ?? [`${random.pick(firstNames)} ${random.pick(lastNames)}`, random.pick(jobs)];
}

/** `inCompany` counts the people of one company. */
export function makePerson(at: number, inCompany: number, company: Company, isEnrolled: boolean): Contact {
  const random = randomOf('contact', at);
  const [name, jobTitle] = nameAndJob(inCompany, company, random);
  const [firstName = '', lastName = ''] = name.split(' ');
  const photo = faceOf(name);
  const city = cities.find((place) => place.city === company.companyCity && place.state === company.companyState);
  return {
    id: `contact-${at + 1}`,
    firstName,
    lastName,
    name,
    email: emailOf(name, new URL(company.companyUrl ?? '').host),
    jobTitle,
    ...(city && { phone: phoneIn(city, random) }),
    personState: company.companyState,
    company: company.companyName,
    companyId: company.id,
    rating: random.whole(20, 98),
    ...(photo && { photo }),
    ...(isEnrolled && { currentSequence: 'sequence-1' }),
    ...(random.chance(0.1) && { status: 'replied' }),
    createdAt: company.createdAt,
    updatedAt: company.updatedAt,
  };
}
