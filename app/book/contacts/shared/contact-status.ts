import { rawLines } from '#core/shared/raw-lines.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { Contact } from './contact.ts';

/** What a contact's status may be; empty for none. Other values come from imports and are kept as they are. */
export const contactStatuses = [
  '',
  'active',
  'replied',
  'opt-out',
  'REMOVE',
  'paused',
  'stopped',
  'call booked',
  'inactive',
  'undeliverable',
  'bounced',
] as const;
export type ContactStatus = (typeof contactStatuses)[number];

/** The status that a text names, whatever its capitals. */
export function contactStatusOf(text: string): ContactStatus | undefined {
  const wanted = text.trim().toLowerCase();
  return contactStatuses.find((status) => status.toLowerCase() === wanted);
}

/** Whether a person has left the account where they are on file. */
export function isInactive(person: object): boolean {
  const { status } = person as { readonly status?: unknown };
  return contactStatusOf(String(status ?? '')) === 'inactive';
}
export const noLongerThere = 'No longer there';

/** Whether a status says that mail to the address in use came back. */
export function isUndeliverable(person: object): boolean {
  const { status } = person as { readonly status?: unknown };
  return /^(?:undeliverable|bounced)$/i.test(String(status ?? '').trim());
}

/** Whether a status says that nobody is reached at the address in use: mail to it came back, or they have left. */
export function isOutOfReach(person: object): boolean {
  return isInactive(person) || isUndeliverable(person);
}

/**
 * Whether what is said of somebody who is out of reach also holds at another address: it does at the same one, and who left an
 * account is not there under another address of its either.
 */
export function isOutOfReachAt(person: object, address: unknown): boolean {
  const { email } = person as { readonly email?: unknown };
  const [other, own] = [comparable(address), comparable(email)];
  return !other || other === own || (isInactive(person) && other.split('@')[1] === own.split('@')[1]);
}

/** Whether a status says that the person asked not to be written to, in any of the ways it was ever stored, or as lists say it. */
export function isOptedOut(status: string | undefined = ''): boolean {
  return status.trim().toLowerCase() === 'remove' || isOptOutName(status);
}

/** Fields of people and leads that say the same as the status does: colleagues, imports and a reply's "Unsubscribe" set them. */
export const optOutFlags: readonly ['unsubscribed', 'optOut', 'optedOut', 'doNotContact', 'dnc'] = [
  'unsubscribed',
  'optOut',
  'optedOut',
  'doNotContact',
  'dnc',
];

const no = /^(?:no?|nein|non|não|nee|nej|nei|false|falsch|faux|0|off)$/i;
const noneSaid = /^(?:-|none|allow(?:ed)?|subscribed)?$/i;
/** Whether a field that says "no mail" is set; a list may have a day there, or any other word than a no. */
export function isSet(flag: unknown): boolean {
  const said = String(flag ?? '').trim();
  return !no.test(said) && !noneSaid.test(said);
}

/** Whether somebody agreed to texts. Who texted first did too, unless their record says no: many are set to that at once. */
export function hasTextConsent({ textConsent = '', textConsentAt }: Pick<Contact, 'textConsent' | 'textConsentAt'>): boolean {
  return textConsent === '' ? Boolean(textConsentAt) : isSet(textConsent);
}

const optOutNames = new RegExp(rawLines`
  ^(?:has)?(?:e?mail)?opt(?:ed)?out(?:of(?:all)?e?mails?|time|date|on|at)?$|
  ^(?:e?mail)?unsub(?:scribed?)?(?:from(?:all)?e?mails?|time|date|on|at)?$|^donot(?:allow)?(?:bulk)?(?:contact|e?mails?)$|^dnc$
`);
/** The same in lists from other countries, where the column may hold the day: "Abgemeldet am", "Désabonné le". */
const optOutNamesAbroad = new RegExp(rawLines`
  ^(?:(?:von(?:allen)?)?(?:newslettern?|e?mails?))?ab(?:gemeldet|bestellt)(?:am|seit)?$|^(?:newsletter)?abmelde(?:datum|tag)$|
  ^keine?(?:newsletter|werbung|(?:werbe)?e?mails?|kontakt(?:aufnahme)?)$|^(?:werbe|kontakt|mail)sperre$|^werbewiderspruch(?:am)?$|
  ^nicht(?:kontaktieren|anschreiben|mailen)$|^(?:désabonnée?|désinscrite?)(?:le|depuis)?$|^nep(?:as|lus)contacter$|
  ^datede(?:désabonnement|désinscription)$|^(?:dadodebaja|disiscritto)(?:el|il)?$|^(?:nocontactar|noncontattare)$|
  ^(?:afgemeld|uitgeschreven)(?:op)?$|^niet(?:mailen|contacteren)$|^(?:avregistrerad|avmeldt|afmeldt)(?:den)?$
`);
/** How lists ask who agreed to mail: "Newsletter consent", "Accepts marketing", "Einwilligung E-Mail". */
const consentNames = new RegExp(rawLines`
  ^(?:gdpr|dsgvo|rgpd|newsletter|e?mail|marketing|werbe)*(?:consent|permission|opt(?:ed)?in|einwilligung|consentement|consentimiento|
  consenso|toestemming|samtycke|samtykke)(?:to|zu[mr]?|für|pour|para|per)?(?:newsletter|e?mails?|marketing|werbung)*$|
  ^accepts(?:e?mail)?marketing$
`);

const plainName = (name: string): string =>
  name
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '');

/** Whether a column of a list, or a field of another system, says who wants no mail: "Email Opt Out", "Unsubscribed", "Do not contact". */
export function isOptOutName(name: string): boolean {
  const plain = plainName(name);
  return optOutNames.test(plain) || optOutNamesAbroad.test(plain);
}

/** Whether a column says who may be mailed, by those who want no mail or by those who agreed to it. */
export function isMailChoice(name: string): boolean {
  return isOptOutName(name) || consentNames.test(plainName(name));
}

/** Whether what stands in such a column keeps mail from somebody. Where a consent is left blank, nobody was asked. */
export function refusesMail(name: string, value: unknown): boolean {
  if (isOptOutName(name)) return isSet(value);
  const said = String(value ?? '').trim();
  return isMailChoice(name) && (no.test(said) || isOptedOut(said));
}

/** Whether a person asked not to be written to, whichever field says so. */
export function hasOptedOut(person: object): boolean {
  const record = person as { readonly [field: string]: unknown };
  return optOutFlags.some((flag) => isSet(record[flag])) || isOptedOut(String(record['status'] ?? ''));
}

/** Whether somebody asked not to be written to although their status says something else, or nothing. */
export function optedOutElsewhere(person: object): boolean {
  const { status } = person as { readonly status?: unknown };
  return hasOptedOut(person) && !isOptedOut(String(status ?? ''));
}

/** When somebody was allowed to be written to again; of a colleague's change, the fields tell. */
export function allowedAt(times: Readonly<Record<string, number>> | undefined, now: number): number {
  return Math.max(...['status', ...optOutFlags].map((field) => times?.[field] ?? 0)) || now;
}

/**
 * The fields of a change by which somebody who asked not to be written to would be written to again. Only the user lifts that, at
 * the person themselves: never a list, a rule or an AI, which change many and know nothing of it.
 */
export function liftsOptOut(before: object | null | undefined, changes: object): string[] {
  const [held, given] = [Object(before), changes] as { readonly [field: string]: unknown }[];
  return Object.entries(given!).flatMap(([field, value]) => {
    const said = String(value ?? '').trim();
    const isLifted =
      field === 'status'
        ? isOptedOut(String(held![field] ?? '')) && !isOptedOut(said)
        : (optOutFlags as readonly string[]).includes(field) && Boolean(held![field]) && /^(?:false|no|0)?$/i.test(said);
    return isLifted ? field : [];
  });
}
