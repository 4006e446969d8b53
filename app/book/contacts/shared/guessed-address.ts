import { comparable } from '#book/records/shared/comparable.ts';
import type { Contact } from './contact.ts';

type Marked = Pick<Contact, 'emailIsGuess' | 'emailGuessed'>;

export const isGuessed = ({ emailIsGuess, emailGuessed }: Marked): boolean => Boolean(emailIsGuess || emailGuessed);

/** What a contact is given once a mail has shown that their address is right, or somebody typed another. */
export const noGuess: { [Mark in keyof Marked]: undefined } = { emailIsGuess: undefined, emailGuessed: undefined };

/** The mark belongs to the address that was guessed: it goes with it, unless the next guess takes its place. Changes the record in place. */
export function keepGuessMark(contact: Partial<Contact>, previous: Partial<Contact>): void {
  const email = comparable(contact.email);
  if (!isGuessed(previous) || email === comparable(previous.email)) return;
  if (!contact.emailCandidates?.some(({ address, convention }) => convention && comparable(address) === email))
    Object.assign(contact, noGuess);
}
