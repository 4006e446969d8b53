import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import type { CapturedContact } from '../shared/capture.ts';

/** A company that a captured person may belong to. */
export interface Candidate {
  id: string;
  name: string;
  domain: string;
}
type Pool = (domain: string, name: string) => { byDomain(): Candidate | undefined; byName(): Candidate | undefined };

function makePool(companies: readonly Candidate[]): Pool {
  const known = companies.map((company) => ({ company, domain: domOf(company.domain), name: _coNameCanon(company.name) }));
  const sites = Map.groupBy(known, ({ domain }) => _domainBrand(domain).dom);
  return (domain, name) => ({
    byDomain: () => (domain ? sites.get(_domainBrand(domain).dom)?.find((one) => isSameSite(domain, one.domain))?.company : undefined),
    byName() {
      const same = name ? known.find((one) => one.name === name) : undefined;
      if (same || !name) return same?.company;
      // "Harlow" may be Harlow Foods or Harlow Marine: nobody can tell.
      const alike = known.filter((one) => isAlike(one.name, name));
      return alike.every((one) => one.name === alike[0]!.name) ? alike[0]?.company : undefined;
    },
  });
}

export function mailDomainOf({ email = '' }: CapturedContact): string {
  return email.includes('@') ? domOf(email.slice(email.indexOf('@') + 1)) : '';
}

/** One of two domains is the other, or lies within it. */
export function isSameSite(domain: string, other: string): boolean {
  return isWithin(domain, other) || isWithin(other, domain);
}

/** One of two names, in their compared form, holds the other. */
export function isAlike(name: string, other: string): boolean {
  return holds(name, other) || holds(other, name);
}

function isWithin(domain: string, other: string): boolean {
  return domain === other || domain.endsWith(`.${other}`);
}

/** Whole words, for "Ada" is no part of "Canada Steel"; two letters say nothing. */
function holds(name: string, part: string): boolean {
  return part.length > 2 && ` ${name} `.includes(` ${part} `);
}

/**
 * Tells the company of each person in one capture. The mail domain outranks any name: a short company text matches the
 * wrong account's name far too easily.
 */
export function makeResolveCo(
  captured: readonly Candidate[],
  existing: readonly Candidate[],
  namesOthers = false,
): (contact: CapturedContact) => Candidate | null {
  const pools = [makePool(captured), makePool(existing)];
  return function resolveCo(contact) {
    if (captured.length === 1 && !namesOthers) return captured[0]!;
    const asked = pools.map((pool) => pool(mailDomainOf(contact), _coNameCanon(contact.company ?? '')));
    for (const pool of asked) {
      const found = pool.byDomain();
      if (found) return found;
    }
    for (const pool of asked) {
      const found = pool.byName();
      if (found) return found;
    }
    return null;
  };
}
