import { isPresent, takeOlderNames, type OlderNames } from '#core/server/older-names.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { personName } from '#book/records/shared/record-name.ts';
import {
  hasOptedOut,
  isMailChoice,
  isOptOutName,
  isOutOfReach,
  isOutOfReachAt,
  isSet,
  optOutFlags,
  refusesMail,
} from '../shared/contact-status.ts';
import { mendedParts, namesOf, splitName, type PersonParts } from '../shared/person-name.ts';

const olderNames: OlderNames = {
  firstName: ['first_name'],
  lastName: ['last_name'],
  jobTitle: ['title', 'job_title'],
  linkedIn: ['linkedinProfile', 'linkedinUrl', 'linkedin_url'],
  personCity: ['person_city', 'city'],
  personState: ['person_state', 'state'],
  company: ['companyName'],
};

/** Gives a person the fields the app shows, and one full name made of first and last. Changes the record in place. */
export function _canonicalizeContact(contact: AnyRecord, previous?: AnyRecord): AnyRecord {
  takeOlderNames(contact, previous, olderNames);
  if (previous) keepOneName(contact, previous);
  else keepOtherHalf(contact);
  const parts = partsOf(contact);
  if (parts) Object.assign(contact, { firstName: parts.first, lastName: parts.last });
  const full = personName(contact);
  // Who is called by an address goes by the new one.
  const isOldAddress = isPresent(previous?.email) && contact.name === previous?.email;
  if (full) contact.name = full;
  else if ((isOldAddress || !isPresent(contact.name)) && isPresent(contact.email)) contact.name = contact.email;
  return contact;
}

/**
 * Who asked another system or a list for no more mail gets none from here: a field that newly says so, whatever it is called
 * there, sets the app's own. The user may lift that afterwards. Changes the record in place.
 */
export function takeOptOut(person: AnyRecord, previous?: AnyRecord): void {
  const told = Object.keys(person).filter((field) => isMailChoice(field) && person[field] !== previous?.[field]);
  // The app's own mark on who was erased and came back is all that their "Allow" lifts.
  const news = person['erasedBefore'] ? told.filter((field) => field !== 'doNotContact') : told;
  if (news.some((field) => refusesMail(field, person[field]))) person['unsubscribed'] = true;
  for (const field of news) if ((optOutFlags as readonly string[]).includes(field) && !isSet(person[field])) delete person[field];
}

const opposites: { readonly [no: string]: string } = { No: 'Yes', false: 'true' };

/**
 * Who asks us for no more mail gets none from those either who write from another system: its own field, which came over with
 * a no, says yes from now on and goes back there. Changes the record in place.
 */
export function passOptOutOn(person: AnyRecord, previous: AnyRecord): void {
  if (hasOptedOut(previous) || !hasOptedOut(person)) return;
  for (const field of Object.keys(person).filter(isOptOutName)) person[field] = opposites[String(person[field])] ?? person[field];
}

/** That mail came back, or that somebody has left, was said of an address: it no longer holds once another is typed. Changes the record in place. */
export function dropDeadStatus(person: AnyRecord, previous: AnyRecord): void {
  if (person['status'] !== previous['status'] || !isOutOfReach(previous) || isOutOfReachAt(previous, person.email)) return;
  Object.assign(person, { status: '', leftCompanyAt: undefined });
}

/** Whoever went by a whole name alone keeps its other half when one is typed: "Maria" for Mia Wong is Maria Wong. Changes the record in place. */
function keepOtherHalf(person: AnyRecord, previous?: AnyRecord): void {
  const hasFirst = isPresent(person.firstName);
  if ((previous && personName(previous)) || hasFirst === isPresent(person.lastName)) return;
  const { first, last } = namesOf({ name: person.name });
  const [given, named, other] = hasFirst ? [person.firstName, first, last] : [person.lastName, last, first];
  // A whole name that comes along is theirs only where it holds what is given.
  if (other && (person.name === previous?.name || given === named)) person[hasFirst ? 'lastName' : 'firstName'] = other;
}

/** A person's whole name and its parts are one name: what was typed anew changes the other. Changes the record in place. */
export function keepOneName(person: AnyRecord, previous: AnyRecord): void {
  keepOtherHalf(person, previous);
  const isTyped = (field: string): boolean => (person[field] ?? '') !== (previous[field] ?? '');
  if (!personName(person)) {
    // Who had a name that was wrong goes by their address again.
    if (personName(previous) && !isTyped('name')) person.name = '';
    return;
  }
  if (isTyped('firstName') || isTyped('lastName')) {
    if (!isTyped('name')) person.name = personName(person);
  } else if (isTyped('name') && /^[^@]+$/.test(String(person.name ?? ''))) {
    const { first, last } = splitName(String(person.name));
    Object.assign(person, { firstName: first, lastName: last });
  }
}

/** Lists are filtered, sorted and exported by the whole name, so one who came with its parts alone gets it. Changes the record in place. */
export function keepWholeName(person: AnyRecord): void {
  if (!isPresent(person.name) && personName(person)) person.name = personName(person);
}

/** The parts set right; nothing when they stand as they came. */
function partsOf({ firstName, lastName, name }: AnyRecord): PersonParts | undefined {
  const [first, last, whole] = [firstName, lastName, name].map((part) => String(part ?? '')) as [string, string, string];
  if (/[,\\]/.test(first + last)) return mendedParts(first, last);
  if (first || last || whole.includes('@') || whole.indexOf(',') < 1) return undefined;
  const parts = splitName(whole);
  return parts.first && parts.last ? parts : undefined;
}
