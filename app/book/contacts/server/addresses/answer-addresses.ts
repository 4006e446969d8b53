import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { contactAddress, suggestAddresses, type AddressChange } from '../../shared/address-routes.ts';
import { isInactive, isOutOfReach } from '../../shared/contact-status.ts';
import { allAddresses, type Contact, type EmailCandidate } from '../../shared/contact.ts';
import { isGuessed } from '../../shared/guessed-address.ts';
import { namesOf } from '../../shared/person-name.ts';
import { addressGuesses, people } from '../door.ts';
import { withoutTaken } from './guesses.ts';

/** Mail from a second address is known to be theirs: one that was typed takes that place where it is free. */
function asSecond(contact: Contact, second = '', instead = ''): Pick<Contact, 'altEmail'> {
  const isFree = ['', instead].includes(contact.altEmail?.trim().toLowerCase() ?? '');
  const isDead = contact.emailCandidates?.some((one) => one.address === second && (one.convention || one.deliverable === 'bounced'));
  return isFree && second && second !== instead && !isDead ? { altEmail: second } : {};
}

/** What somebody typed is surer than a guess, and the next one to be tried. */
function knownFirst(list: readonly EmailCandidate[]): EmailCandidate[] {
  return list.toSorted((a, b) => Number(Boolean(a.convention)) - Number(Boolean(b.convention)));
}

/** The address to write to from now on, marked as a guess when it is one. */
function inUse(list: readonly EmailCandidate[], email: string): Partial<Contact> {
  const isGuess = list.some(({ address, convention }) => address === email && convention);
  return { email, ...(isGuess && { emailIsGuess: true, emailGuessed: true }) };
}

/** What a contact's address fields become. Every address that was on file stays there, the one in use included. */
export function changeAddresses(contact: Contact, { address, add, makePrimary, deliverable }: AddressChange): Partial<Contact> {
  const list = allAddresses(contact);
  const isKnown = list.some((one) => one.address === address);
  const all = isKnown || !(add || makePrimary) ? list : knownFirst([...list, { address, deliverable: 'unknown' }]);
  const own = contact.email?.trim().toLowerCase();
  if (add) return { emailCandidates: all, ...(own && own !== address && asSecond(contact, address)) };
  if (makePrimary) return { ...inUse(all, address), emailCandidates: all, ...asSecond(contact, own, address) };
  const emailCandidates = all.map((one) => (one.address === address ? { ...one, deliverable: deliverable ?? 'unknown' } : one));
  if (own !== address) return { emailCandidates };
  // The status says the same of the person as the mark does of the only address they have.
  if (deliverable !== 'bounced') return { emailCandidates, ...(isOutOfReach(contact) && !isInactive(contact) && { status: '' }) };
  const next = emailCandidates.find((one) => one.deliverable !== 'bounced');
  return { emailCandidates, ...(next ? inUse(emailCandidates, next.address) : !_doNotContact(contact) && { status: 'undeliverable' }) };
}

/** What is known of an address outlives new guesses, and one that is known to be theirs is none. */
export function mergeGuesses(contact: Contact, guesses: readonly EmailCandidate[]): EmailCandidate[] {
  const list = isGuessed(contact) ? (contact.emailCandidates ?? []) : allAddresses(contact);
  const before = new Map(list.map((one) => [one.address, one]));
  const merged = guesses.map((guess) => {
    const { convention, deliverable = 'unknown' } = before.get(guess.address) ?? guess;
    return convention ? { ...guess, deliverable } : before.get(guess.address)!;
  });
  const now = new Set(guesses.map(({ address }) => address));
  return knownFirst([...merged, ...list.filter(({ address }) => !now.has(address))]);
}

/** Only addresses that people are known to have tell how an account writes them. */
function isReal({ email, emailGuessed, emailIsGuess, emailCandidates = [] }: Contact): boolean {
  const own = email?.trim().toLowerCase();
  return !emailGuessed && !emailIsGuess && emailCandidates.every((one) => one.address !== own || one.deliverable !== 'bounced');
}

const address = z.string().trim().toLowerCase().refine(isFullAddress, 'that is no full email address');

export const answerAddresses: Answered[] = [
  answer(
    contactAddress,
    {
      contactId: z.string(),
      address,
      add: z.boolean().optional(),
      makePrimary: z.boolean().optional(),
      deliverable: z.enum(['unknown', 'bounced']).optional(),
    },
    async (change, { store }) => {
      const contact = store.get('contact', change.contactId);
      if (!contact) return { ok: false, error: 'That contact is not on file.' };
      await store.patch('contact', contact.id, changeAddresses(contact, change));
      return { ok: true };
    },
  ),
  answer(suggestAddresses, { contactId: z.string(), store: z.boolean().optional() }, async ({ contactId, store: keep }, { store, use }) => {
    const contact = store.get('contact', contactId);
    if (!contact) return { ok: false, error: 'That contact is not on file.' };
    const companyId = contact.companyId || contact.partnerId;
    const members = await use(people).of({ ...(companyId && { companyId }), ...(contact.company && { name: contact.company }) });
    const colleagues = members.flatMap(({ record }) => (record.id === contactId || !isReal(record) ? [] : [record]));
    const guesses = use(addressGuesses);
    const { domain } = await guesses._resolveAcctDomain({ companyId, contacts: colleagues });
    if (!domain) return { ok: false, error: 'Neither the company’s website nor a colleague’s address tells the domain.' };
    const { convention } = guesses._inferAccountEmailProfile(colleagues);
    const { first: firstName, last: lastName } = namesOf(contact);
    const likely = guesses._buildEmailCandidates(firstName, lastName, domain, convention);
    const candidates = withoutTaken(likely, { firstName, lastName }, colleagues);
    if (!candidates.length) return { ok: false, error: 'This contact has no name to make an address of.' };
    if (keep) {
      const now = store.get('contact', contactId);
      if (now) await store.patch('contact', contactId, { emailCandidates: mergeGuesses(now, candidates) });
    }
    return { ok: true, candidates, domain };
  }),
];
