import type { Lead } from '#book/leads/shared/lead.ts';
import type { Calendar } from './calendar.ts';
import { emailOf, inventName, phoneIn } from './companies.ts';
import { randomOf } from './random.ts';
import { cities, firstNames, jobs, lastNames } from './words.ts';

/** Someone of a firm that is no account yet: `before` is the number of accounts. */
export function makeLead(at: number, before: number, calendar: Calendar): Lead {
  const random = randomOf('lead', at);
  const [firstName, lastName] = [random.pick(firstNames), random.pick(lastNames)];
  const name = `${firstName} ${lastName}`;
  const company = inventName(before + at).name;
  const created = calendar.working(-random.whole(0, 60), random);
  return {
    id: `lead-${at + 1}`,
    name,
    firstName,
    lastName,
    email: emailOf(name, `${company.toLowerCase().replace(/[^a-z]/g, '')}.example`),
    phone: phoneIn(random.pick(cities), random),
    jobTitle: random.pick(jobs),
    company,
    source: random.pick(['Trade fair, Seattle', 'Website', 'Newsletter', 'Recommended']),
    status: random.pick(['New', 'New', 'Contacted', 'Qualified']),
    leadScore: random.whole(10, 90),
    ...(at < 2 && { hot: true, hotAt: calendar.past(-at, 9, 40), hotReason: at ? 'Replied to your email' : 'Clicked a link' }),
    createdAt: created,
    updatedAt: created,
  };
}
