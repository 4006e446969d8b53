import { eachInSteps } from '#core/server/pause.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { _firstNameCanon } from '#book/contacts/shared/first-names.ts';
import { _ctNameKey } from '#book/contacts/shared/same-person.ts';
import type { DetectedMeeting, SeenPerson } from '../../shared/detected.ts';
import { canonicalName } from './roster-names.ts';

export interface Invited {
  name: string;
  contactId: string;
  email: string;
}
type Known = Pick<Contact, 'id'> & { [Field in 'firstName' | 'lastName' | 'name' | 'companyId' | 'partnerId' | 'jobTitle']?: unknown };
export interface TeamMember {
  id: string;
  name: string;
}
export type PersonMatch = Omit<SeenPerson, 'name' | 'hits'>;

const text = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Whom a meeting's activity names, each as far as it is known. */
export function _meetInvitedList(activity: Pick<Activity, 'attendees' | 'contactId' | 'contactIds'> | null | undefined): Invited[] {
  if (!activity) return [];
  const invited: Invited[] = [];
  for (const entry of Array.isArray(activity.attendees) ? activity.attendees : []) {
    const { name, email, id, contactId } = (typeof entry === 'string' ? { name: entry } : Object(entry)) as Record<string, unknown>;
    const called = text(name) || text(email);
    if (called) invited.push({ name: called, contactId: text(id) || text(contactId), email: text(email) });
  }
  for (const contactId of new Set([activity.contactId, ...(activity.contactIds ?? [])]))
    if (contactId && !invited.some((one) => one.contactId === contactId)) invited.push({ name: '', contactId, email: '' });
  return invited;
}

interface Wanted {
  key: string;
  nameKey: string;
  first: string;
  /** Of a name such as "Dana C." */
  initial: string;
}
function wantedOf(key: string): Wanted {
  const [first = '', ...rest] = key.split(' ');
  const last = rest.join(' ');
  return {
    key,
    nameKey: _ctNameKey(first, last),
    first: _firstNameCanon(first),
    initial: rest.length === 1 && last.length <= 2 ? last : '',
  };
}

/** How well a contact answers to a name: 2 by the whole name, 1 by a last name that begins as the initial says, else 0. */
function fits({ key, nameKey, first, initial }: Wanted, contact: Known): number {
  const [firstName, lastName] = [text(contact.firstName), text(contact.lastName)];
  if (canonicalName(`${firstName} ${lastName}`.trim() || text(contact.name)) === key) return 2;
  if (nameKey && nameKey === _ctNameKey(firstName, lastName)) return 2;
  return initial && _firstNameCanon(firstName) === first && lastName.toLowerCase().startsWith(initial) ? 1 : 0;
}

const accountsOf = ({ companyId, partnerId }: Known): string[] => [text(companyId), text(partnerId)].filter(Boolean);

/** Who a name is. `key` is its canonical form; several contacts of one name make nobody of it. */
export function _rosterMatchPerson(
  _name: string,
  key: string,
  contacts: readonly Known[],
  team: readonly TeamMember[],
  invited: readonly Invited[],
  companyId: string,
  ownName: string,
): PersonMatch {
  if (ownName && canonicalName(ownName) === key) return { own: true };
  const wanted = wantedOf(key);
  const rated = contacts.map((contact) => ({ contact, fit: fits(wanted, contact) }));
  const best = Math.max(0, ...rated.map(({ fit }) => fit));
  let found = best ? rated.filter(({ fit }) => fit === best).map(({ contact }) => contact) : [];
  const here = companyId ? found.filter((contact) => accountsOf(contact).includes(companyId)) : [];
  if (found.length > 1 && here.length) found = here;
  const [contact] = found;
  const colleague = team.find((member) => canonicalName(member.name) === key);
  const match: PersonMatch =
    contact && found.length === 1
      ? { contactId: contact.id, companyId: accountsOf(contact)[0] ?? '', title: text(contact.jobTitle) }
      : found.length
        ? { ambiguous: found.length }
        : {};
  return {
    ...match,
    ...(colleague && { colleague: true, teamId: colleague.id }),
    invited: invited.some((one) => (one.contactId && one.contactId === match.contactId) || (one.name && canonicalName(one.name) === key)),
  };
}

/** The contacts that may answer to one of these canonical names, of a book of any size. */
export async function contactsNamed(contacts: Iterable<Known>, keys: readonly string[]): Promise<Known[]> {
  const wanted = keys.map(wantedOf);
  const initials = new Set(keys.flatMap((key) => key.split(' ').map((word) => word.charAt(0))));
  const found: Known[] = [];
  await eachInSteps(contacts, (contact) => {
    // Most are out by one letter, which is cheap to look at; only a plain one tells.
    const letter = (text(contact.lastName) || text(contact.name)).charAt(0).toLowerCase();
    if (letter >= 'a' && letter <= 'z' && !initials.has(letter)) return;
    if (wanted.some((one) => fits(one, contact))) found.push(contact);
  });
  return found;
}

export interface Attendance {
  attended: SeenPerson[];
  invited: Pick<Invited, 'name' | 'contactId'>[];
  absent: Pick<Invited, 'name' | 'contactId'>[];
  unexpected: SeenPerson[];
  samples: number;
  at: string;
}

/** Who came, from what was read off the window while the meeting was live. Nothing when nobody was seen. */
export function _meetAttendance(
  { roster }: Pick<DetectedMeeting, 'roster'>,
  activity: Pick<Activity, 'attendees' | 'contactId' | 'contactIds'> | null | undefined,
): Attendance | null {
  if (!roster?.seen.length) return null;
  const { seen, samples = 1, lastAt = '' } = roster;
  const least = samples >= 3 ? 2 : 1;
  const attended = seen.filter(({ own, hits }) => !own && hits >= least);
  const invited = _meetInvitedList(activity).map(({ name, contactId }) => ({ name, contactId }));
  const came = ({ name, contactId }: Pick<Invited, 'name' | 'contactId'>): boolean =>
    attended.some((one) => (contactId && one.contactId === contactId) || canonicalName(one.name) === canonicalName(name));
  return {
    attended,
    invited,
    absent: invited.filter((one) => one.name && !came(one)),
    unexpected: attended.filter((one) => !one.invited && !one.colleague),
    samples,
    at: lastAt,
  };
}

/** The activity's list with those who came; what stands there is never changed. */
export function _meetMergeAttendees(attendees: unknown, { attended }: Pick<Attendance, 'attended'>): unknown[] {
  const merged: unknown[] = Array.isArray(attendees) ? [...attendees] : [];
  for (const { name, contactId, colleague } of attended) {
    const isThere = merged.some((entry) => {
      const one = (typeof entry === 'string' ? { name: entry } : Object(entry)) as Record<string, unknown>;
      const id = text(one['id']) || text(one['contactId']);
      return (contactId && id === contactId) || canonicalName(text(one['name'])) === canonicalName(name);
    });
    if (!colleague && !isThere) merged.push({ ...(contactId && { id: contactId }), name, attended: true });
  }
  return merged;
}
