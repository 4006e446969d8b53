import type { BaseRecord } from '#core/shared/records.ts';

export interface EmailCandidate {
  address: string;
  /** The way of naming that gives this address. */
  convention?: string;
  label?: string;
  /** `bounced` once a mail to it came back. */
  deliverable?: string;
}

export interface Contact extends BaseRecord {
  /** First and last name in one, kept by the store. */
  name?: string;
  firstName?: string;
  lastName?: string;
  email?: string;
  /** A second address. */
  altEmail?: string;
  /** The addresses that the person may have, the likeliest first; `email` is the one in use. */
  emailCandidates?: EmailCandidate[];
  /** `email` was guessed, and no mail to it has shown yet that it is right. */
  emailIsGuess?: boolean;
  emailGuessed?: boolean;
  jobTitle?: string;
  title?: string;
  linkedIn?: string;
  phone?: string;
  mobile?: string;
  workPhone?: string;
  directPhone?: string;
  personCity?: string;
  personState?: string;
  nam?: string;
  accountTeam?: string;
  openOpp?: string;
  inSequence?: string;
  /** The account's name, as text. */
  company?: string;
  companyId?: string;
  /** Set in place of `companyId` for a partner's people. */
  partnerId?: string;
  partnerName?: string;
  companyLinkedBy?: string;
  /** The accounts that the person was taken off. */
  takenOff?: string[];
  url?: string;
  rating?: string | number;
  icpScore?: string | number;

  /** Where outreach stands: `replied`, `opt-out`, `paused`, … */
  status?: string;
  /** `yes` once a call is booked. */
  callBooked?: string;
  currentSequence?: string;
  lastContactedAt?: string;
  lastBounceAt?: string;
  /** The lead that the person was, when that came and when it became this contact. */
  leadId?: string;
  leadCreatedAt?: string;
  convertedAt?: string;
  source?: string;
  textConsent?: string | boolean;
  textConsentAt?: string;
  textConsentVia?: string;
  /** `Yes` for who looks for a home with an agent already. */
  hasAgent?: string;
  textOptOut?: string | boolean;
  textOptOutAt?: string;
  /** What an import brought along that has no field of its own. */
  extra?: Record<string, unknown>;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    contact: Contact;
  }
}

/** Every address on file, in lower case: the one in use and the second also where the list lacks them. */
export function allAddresses({
  email,
  altEmail,
  emailCandidates = [],
}: Pick<Contact, 'email' | 'altEmail' | 'emailCandidates'>): EmailCandidate[] {
  const own = [email, altEmail].map((address) => address?.trim().toLowerCase() ?? '');
  const more = [...new Set(own)].filter((address) => address && !emailCandidates.some((one) => one.address === address));
  return [...more.map((address) => ({ address, deliverable: 'unknown' })), ...emailCandidates];
}

/** The fields a column list shows by default and a bulk update may change, in this order. */
export const contactFields: readonly (keyof Contact)[] = [
  'firstName',
  'lastName',
  'email',
  'jobTitle',
  'linkedIn',
  'phone',
  'personState',
  'nam',
  'accountTeam',
  'openOpp',
  'inSequence',
  'company',
  'companyId',
  'url',
  'rating',
  'icpScore',
  'createdAt',
  'updatedAt',
];
