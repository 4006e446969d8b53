/** Which partner or record of the user's own types a mail domain belongs to, as far as the page has asked. */
import { ask } from '#core/page/ask.ts';
import { typeList } from '#book/records/shared/type-routes.ts';
import { builtInTypes, domainRecords, type DomainRecord } from '#mail/filing/shared/domain-records.ts';
import { tellLearners } from './people.ts';

const freshMs = 60_000;

/** Null for a domain that no record claims, or that was only just asked for. */
export const _etDomainRecIndex: { at: number; byDom: Record<string, DomainRecord | null> } = { at: 0, byDom: {} };
const wanted = new Set<string>();
let asking: Promise<void> | undefined;

async function askForWanted(): Promise<void> {
  // All that one drawing needs is asked for together.
  await Promise.resolve();
  const domains = [...wanted];
  wanted.clear();
  asking = undefined;
  const answer = await ask(domainRecords, { domains });
  if (!answer.ok) return;
  const isNews = domains.some((domain) => answer.records[domain]?.id !== _etDomainRecIndex.byDom[domain]?.id);
  Object.assign(_etDomainRecIndex.byDom, answer.records);
  if (isNews) tellLearners();
}

/** The record that claims a domain. One that the page doesn't know yet is asked for, and those who wait for people hear of it. */
export function _etDomainRec(given: string): DomainRecord | null {
  const domain = given.trim().toLowerCase();
  if (!domain.includes('.')) return null;
  if (!Object.hasOwn(_etDomainRecIndex.byDom, domain)) {
    _etDomainRecIndex.byDom[domain] = null;
    wanted.add(domain);
    asking ??= askForWanted();
  }
  return _etDomainRecIndex.byDom[domain] ?? null;
}

/** Asks again for the domains in hand: at most once a minute, unless a record was made `now`. */
export function _etDomainRecPrime(now = false): void {
  if (!now && Date.now() - _etDomainRecIndex.at < freshMs) return;
  _etDomainRecIndex.at = Date.now();
  for (const domain of Object.keys(_etDomainRecIndex.byDom)) wanted.add(domain);
  if (wanted.size) asking ??= askForWanted();
}

export interface NamedType {
  type: string;
  singular: string;
  plural: string;
}
export const _etTypesCache: { at: number; list: NamedType[] } = { at: 0, list: [] };

/** Reads the user's own record types again, at most once a minute; the answer waits for that. */
export async function _etTypesPrime(): Promise<void> {
  if (Date.now() - _etTypesCache.at < freshMs) return;
  _etTypesCache.at = Date.now();
  const answer = await ask(typeList, {});
  if (!answer.ok) return;
  const own = Object.entries(answer.types).filter(([type]) => type && !builtInTypes.has(type));
  _etTypesCache.list = own.map(([type, { label, labelSingular, labelPlural }]) => {
    return { type, singular: labelSingular || label || type, plural: labelPlural || label || type };
  });
}

export const _etTypesSync = (): readonly NamedType[] => _etTypesCache.list;
