import { placeOf } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { plainAddress } from '../../shared/account-query.ts';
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

/** A firm's domain has two parts, or three: `harlow.example`, `harlow.co.uk`. */
const firmsDomain = /[^@.]+\.([^@.]+\.[^@.]+)$|[^@.]+\.[^@.]+$/;
const places = 2 ** 16;

/**
 * Gives those among many people whose mail may be at a domain: few, where thousands are looked up in a row. A list for each
 * domain of a large book would hold the server while memory is cleaned up, so these are chains in two rows of numbers.
 */
export async function peopleByDomain(people: Iterable<Person>): Promise<(domain: string) => Iterable<Person>> {
  const lasts = new Int32Array(places);
  const befores: number[] = [];
  const held: ContactEntry[] = [];
  await eachInSteps(people, ([address, contact]) => {
    for (const domain of firmsDomain.exec(address) ?? []) {
      if (!domain) continue;
      const place = placeOf(domain, places);
      befores.push(lasts[place]!);
      lasts[place] = held.push(contact);
    }
  });
  return function* (domain) {
    for (let at = lasts[placeOf(domain, places)]!; at; at = befores[at - 1]!) {
      const contact = held[at - 1]!;
      yield [plainAddress(contact.email), contact];
    }
  };
}
