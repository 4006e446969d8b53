// The people who get one partner page: its own reader, and those who joined them. Changes the record that it is given.
import type { Contact } from '#book/contacts/shared/contact.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import '#zones/work-zones/shared/requests/requests.ts';
import { isAddress, personKey, readersOf, type PageReader } from '#zones/work-zones/shared/rules.ts';

/** The page's own address counts. */
const mostPeople = 13;

export interface PagePerson extends PageReader {
  /** The page's own reader, whose link it is. */
  first?: true;
}
export function peopleOf(zone: WorkZone): PagePerson[] {
  const { email, name = '', title = '' } = zone;
  return [...(isAddress(email) ? [{ name, email, title, first: true as const }] : []), ...readersOf(zone)];
}

export interface Ask extends Record<'id' | 'name' | 'email' | 'title' | 'by' | 'at' | 'note', string> {}
/** The colleagues whom readers asked for, the newest first. */
export function asksOf({ requests = [] }: WorkZone): Ask[] {
  return requests
    .filter(({ kind, status }) => kind === 'teammate' && status === 'open')
    .toReversed()
    .map(({ id, key, name = '', email = '', title = '', by = '', at = '', note }) => ({
      id: cut(id || key, 64),
      name,
      email,
      title,
      by,
      at,
      note: cut(note, 300),
    }));
}

/** `mia.holm@…` is Mia Holm. */
function nameFrom(email: string): string {
  const words = email.split('@')[0]?.split(/[._-]+/) ?? [];
  return words.map((word) => word.replace(/^./, (first) => first.toUpperCase())).join(' ');
}

export interface Joined {
  added: string[];
  already: string[];
  bad: string[];
  full: boolean;
}
export function addTo(
  zone: WorkZone,
  people: readonly { email?: string; name?: string; title?: string }[],
  contacts: readonly Contact[],
  nowIso: string,
): Joined {
  const joined: Joined = { added: [], already: [], bad: [], full: false };
  const onPage = new Set(peopleOf(zone).map(({ email }) => email));
  const asked = new Map(asksOf(zone).map((ask) => [personKey(ask.email), ask]));
  const known = new Map(contacts.toReversed().flatMap((contact) => addressesHeld(contact).map((address) => [address, contact])));
  for (const { email: typed, name, title } of people) {
    const email = personKey(typed);
    if (!isAddress(email)) {
      if (email || name) joined.bad.push(cut(typed?.trim() || name, 120));
    } else if (onPage.has(email)) joined.already.push(email);
    else if (onPage.size >= mostPeople) joined.full = true;
    else {
      const contact = known.get(email);
      const ofContact = [contact?.firstName, contact?.lastName].filter(Boolean).join(' ') || contact?.name;
      const reader = {
        name: cut(name?.trim() || ofContact || nameFrom(email), 90),
        email,
        title: cut(title?.trim() || (contact && firstText(contact, 'jobTitle', 'title')) || asked.get(email)?.title, 90),
        addedAt: nowIso,
      };
      zone.readers = [...(zone.readers ?? []), reader];
      onPage.add(email);
      joined.added.push(email);
    }
  }
  zone.requests = zone.requests?.map((request) =>
    request.kind === 'teammate' && request.status === 'open' && onPage.has(personKey(request.email))
      ? { ...request, status: 'done', settledAt: nowIso }
      : request,
  );
  return joined;
}

/** The page's own reader can't be taken off: the page's link is theirs. */
export function removeFrom(zone: WorkZone, address: string): boolean {
  const email = personKey(address);
  if (!isAddress(email) || email === personKey(zone.email)) return false;
  const left = (zone.readers ?? []).filter((reader) => personKey(reader.email) !== email);
  if (left.length === (zone.readers ?? []).length) return false;
  zone.readers = left;
  return true;
}
