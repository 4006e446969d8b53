import { z } from 'zod';
import type { Contact, EmailCandidate } from '#contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { firstText } from '#records/shared/first-text.ts';
import { suggestEmails } from '../shared/email-guess-route.ts';
import { _buildEmailCandidates, _emDomainFromUrl, _inferAccountEmailProfile, sharedDomain } from '../shared/email-guesses.ts';
import { emailGuesses, type EmailGuesses } from './door.ts';

/** An address that somebody is known to have: neither guessed nor come back. */
function isReal({ email, emailGuessed, emailIsGuess, emailCandidates = [] }: Contact): boolean {
  if (!email || emailGuessed || emailIsGuess) return false;
  return emailCandidates.every(({ address, deliverable }) => address !== email || deliverable !== 'bounced');
}

export function makeEmailGuesses({ store }: App): EmailGuesses {
  function _resolveAcctDomain({ hint, urlHint, companyId, contacts = [] }: Parameters<EmailGuesses['_resolveAcctDomain']>[0]): ReturnType<EmailGuesses['_resolveAcctDomain']> {
    const hinted = _emDomainFromUrl(hint);
    if (hinted) return { domain: hinted, source: 'hint' };
    const company = _emDomainFromUrl(urlHint) || !companyId ? null : store.get('company', companyId);
    const site = _emDomainFromUrl(urlHint) || _emDomainFromUrl(company && firstText({ ...company }, 'companyUrl', 'url', 'website', 'companyDomain'));
    if (site) return { domain: site, source: 'url' };
    const domain = sharedDomain(contacts);
    return { domain, source: domain ? 'siblings' : '' };
  }

  return {
    _resolveAcctDomain,
    async guess({ id, firstName, lastName, companyId }) {
      const colleagues = companyId ? (await store.find('contact', { companyId })).filter((one) => one.id !== id && isReal(one)) : [];
      const { domain } = _resolveAcctDomain({ companyId, contacts: colleagues });
      return _buildEmailCandidates(firstName, lastName, domain, _inferAccountEmailProfile(colleagues).convention);
    },
  };
}

/** New guesses among the addresses on file: what was found out about one stays known, and what people added comes first. */
function joinCandidates(onFile: readonly EmailCandidate[], guesses: readonly EmailCandidate[]): EmailCandidate[] {
  const known = new Map(onFile.map((one) => [one.address, one]));
  const others = onFile.filter(({ address }) => !guesses.some((guess) => guess.address === address));
  return [...others.filter(({ convention }) => !convention), ...guesses.map((guess) => ({ ...guess, ...known.get(guess.address) })), ...others.filter(({ convention }) => convention)];
}

export const answerSuggestEmails: Answered = answer(suggestEmails, { contactId: z.string(), store: z.boolean().optional() }, async ({ contactId, store: keep }, app) => {
  const contact = app.store.get('contact', contactId);
  if (!contact) return refuse(404, 'This contact is not on file any more.');
  const candidates = await app.use(emailGuesses).guess(contact);
  if (!candidates.length) return { ok: false, error: 'An address can be guessed once the contact has a name and an account with a website.' };
  const now = keep ? app.store.get('contact', contactId) : null;
  if (now) await app.store.patch('contact', contactId, { emailCandidates: joinCandidates(now.emailCandidates ?? [], candidates) });
  return { ok: true, candidates };
});
