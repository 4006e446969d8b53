import { nameKey } from '#book/contacts/shared/name-key.ts';
import type { OrgPerson } from './organization.ts';
import type { OfferedPerson, RosterPerson } from './routes.ts';

export interface Offer {
  source: string;
  hasInstance?: boolean;
  isSelf?: boolean;
  reportsTo?: string;
}

const isInstall = (key: string): boolean => key.startsWith('inst_');
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** People from several sources without anyone twice. Whoever is offered first stays, so offer the sources in the order in which they win. */
export class Roster {
  readonly people: RosterPerson[] = [];
  /** Everyone who was offered, for whoever asks why somebody is missing. */
  readonly offered: OfferedPerson[] = [];
  readonly #byKey = new Map<string, RosterPerson>();
  readonly #byEmail = new Map<string, RosterPerson>();
  /** People of this install's own lists: a shared copy often has another form of the address. */
  readonly #byName = new Map<string, RosterPerson>();

  offer(key: string, person: Partial<OrgPerson>, { source, hasInstance = false, isSelf = false, reportsTo = '' }: Offer): void {
    const row: RosterPerson = {
      key,
      installId: hasInstance || isInstall(key) ? key : '',
      name: textOf(person.name),
      email: textOf(person.email),
      role: textOf(person.role),
      phone: textOf(person.phone),
      city: textOf(person.city),
      state: textOf(person.state),
      dept: textOf(person.dept),
      hasInstance,
      isSelf,
      source,
      reportsTo,
    };
    const [email, name] = [row.email.toLowerCase(), nameKey(row.name)];
    const known = { key: this.#byKey.get(key), email: this.#byEmail.get(email), name: this.#byName.get(name) };
    // Somebody noted here by name has joined since. Of two members of one name, only the first is them.
    const hasJoined = source === 'member' && name.includes(' ') && known.name?.hasInstance === false;
    const suppressedBy = known.key ? 'key' : known.email ? 'email' : known.name && (source === 'org' || hasJoined) ? 'name' : '';
    this.offered.push({ ...row, suppressedBy });
    if (suppressedBy) {
      const taken = known.key ?? known.email ?? known.name;
      // What was noted of somebody stays known once they use the app themselves.
      if (taken) for (const field of ['role', 'phone', 'city', 'state', 'dept'] as const) taken[field] ||= row[field];
      if (taken && hasInstance) {
        Object.assign(taken, { hasInstance, isSelf: taken.isSelf || isSelf, reportsTo: taken.reportsTo || reportsTo });
        taken.installId ||= row.installId;
        // The address that their app reads, and the department that everybody sees.
        taken.email = row.email || taken.email;
        taken.dept = row.dept || taken.dept;
        if (email) this.#byEmail.set(email, taken);
      }
      return;
    }
    if (key) this.#byKey.set(key, row);
    if (email) this.#byEmail.set(email, row);
    if (name && source !== 'org' && !this.#byName.has(name)) this.#byName.set(name, row);
    this.people.push(row);
  }
}

/** The key of a member by id, else by address or name; empty for nobody. */
export function memberKey(
  members: { readonly [key: string]: { name?: string; email?: string } },
  wanted: { id?: string; email?: string; name?: string },
): string {
  const { id = '', email = '', name = '' } = wanted;
  if (id && Object.hasOwn(members, id)) return id;
  const found = Object.entries(members).find(([, member]) => {
    const isAddress = email && member.email?.trim().toLowerCase() === email;
    return isAddress || (name && nameKey(member.name ?? '') === name);
  });
  return found?.[0] ?? '';
}
