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
    const known = this.#known(row);
    this.offered.push({ ...row, suppressedBy: known?.by ?? '' });
    if (known) this.#complete(known.person, row);
    else this.#add(row);
  }

  #known({ key, email, name, source }: RosterPerson): { by: 'key' | 'email' | 'name'; person: RosterPerson } | undefined {
    const [byKey, byEmail, byName] = [this.#byKey.get(key), this.#byEmail.get(email.toLowerCase()), this.#byName.get(nameKey(name))];
    if (byKey) return { by: 'key', person: byKey };
    if (byEmail) return { by: 'email', person: byEmail };
    // Somebody noted here by name has joined since. Of two members of one name, only the first is them.
    const hasJoined = source === 'member' && nameKey(name).includes(' ') && byName?.hasInstance === false;
    return byName && (source === 'org' || hasJoined) ? { by: 'name', person: byName } : undefined;
  }

  /** What was noted of somebody stays known once they use the app themselves. */
  #complete(person: RosterPerson, { hasInstance, isSelf, reportsTo, installId, email, ...noted }: RosterPerson): void {
    for (const field of ['role', 'phone', 'city', 'state', 'dept'] as const) person[field] ||= noted[field];
    if (!hasInstance) return;
    Object.assign(person, { hasInstance, isSelf: person.isSelf || isSelf, reportsTo: person.reportsTo || reportsTo });
    person.installId ||= installId;
    // The address that their app reads, and the department that everybody sees.
    person.email = email || person.email;
    person.dept = noted.dept || person.dept;
    if (email) this.#byEmail.set(email.toLowerCase(), person);
  }

  #add(row: RosterPerson): void {
    const [email, name] = [row.email.toLowerCase(), nameKey(row.name)];
    if (row.key) this.#byKey.set(row.key, row);
    if (email) this.#byEmail.set(email, row);
    if (name && row.source !== 'org' && !this.#byName.has(name)) this.#byName.set(name, row);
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
