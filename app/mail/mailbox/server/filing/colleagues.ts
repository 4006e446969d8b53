import { eachInSteps } from '#core/server/pause.ts';
import { comesFrom } from '../../shared/domain-from-email.ts';
import { isFirms } from '../../shared/free-mail.ts';
import type { ContactEntry, MailContext } from './context.ts';

type Person = [address: string, contact: ContactEntry];

/**
 * The account without a website whose people have their mail at a firm's domain; empty where several have. Lists often bring
 * companies and people, but no websites.
 */
export async function accountOfColleagues(
  domain: string,
  { ctByEmail, maps, ownDoms }: Pick<MailContext, 'maps' | 'ownDoms'> & { ctByEmail: Iterable<Person> },
): Promise<string> {
  if (!isFirms(domain) || ownDoms.has(domain)) return '';
  const accounts = new Set<string>();
  await eachInSteps(ctByEmail, ([address, { companyId, partnerId }]) => {
    const id = comesFrom(address, domain) && String(companyId || partnerId || '');
    if (id && maps.byId.has(id)) accounts.add(id);
  });
  const [id = ''] = accounts;
  return accounts.size === 1 && !maps.byId.get(id)?.url ? id : '';
}

const endingOf = (address: string): string => /[^@.]+\.[^@.]+$/.exec(address)?.[0] ?? '';

/** Gives the people among whom those of a firm's domain are: few, where many domains are looked up in a row. */
export async function peopleByEnding(people: Iterable<Person>): Promise<(domain: string) => Person[]> {
  const groups = new Map<string, Person[]>();
  await eachInSteps(people, (person) => {
    const ending = endingOf(person[0]);
    const group = groups.get(ending);
    if (group) group.push(person);
    else groups.set(ending, [person]);
  });
  return (domain) => groups.get(endingOf(domain)) ?? [];
}
