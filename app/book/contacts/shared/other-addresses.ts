import { comparable } from '#book/records/shared/comparable.ts';
import type { EmailCandidate } from './contact.ts';

/** The fields that hold a person's addresses. */
export const addressFields = ['email', 'altEmail', 'emailCandidates'] as const;

/** Further addresses that somebody really has, as a merge or the user left them; those that were guessed may be anybody's. Takes the list or its JSON text. */
export function otherAddresses(emailCandidates: unknown): string[] {
  const isText = typeof emailCandidates === 'string' && emailCandidates.startsWith('[');
  const listed: unknown = isText ? JSON.parse(emailCandidates) : emailCandidates;
  const candidates = Array.isArray(listed) ? (listed as Partial<EmailCandidate>[]) : [];
  return candidates.flatMap(({ address, convention }) => (address && !convention ? [address] : []));
}

/** All addresses that somebody really has, in lower case, the one in use first. Lists also say "n/a" or "none" in their place, which many share. */
export function addressesHeld(person: object): string[] {
  const { email, altEmail, emailCandidates } = person as { [Field in (typeof addressFields)[number]]?: unknown };
  return [...new Set([email, altEmail, ...otherAddresses(emailCandidates)].map(comparable))].filter((held) => held.includes('@'));
}
