import type { EmailCandidate } from './contact.ts';

/** Further addresses that somebody really has, as a merge or the user left them; those that were guessed may be anybody's. Takes the list or its JSON text. */
export function otherAddresses(emailCandidates: unknown): string[] {
  const isText = typeof emailCandidates === 'string' && emailCandidates.startsWith('[');
  const listed: unknown = isText ? JSON.parse(emailCandidates) : emailCandidates;
  const candidates = Array.isArray(listed) ? (listed as Partial<EmailCandidate>[]) : [];
  return candidates.flatMap(({ address, convention }) => (address && !convention ? [address] : []));
}
