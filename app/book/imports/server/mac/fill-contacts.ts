import type { Written } from '../../shared/mac.ts';
import type { Card } from './cards.ts';

/** The Contacts app, as a script meets it: values are read by calling them, and set by assignment. */
export interface ContactsApp {
  people: {
    (): Entry[];
    push(entry: Entry): void;
    id(): string[];
    name(): string[];
    organization(): (string | null)[];
    emails: { value(): string[][] };
    byId(id: string): Entry;
  };
  Person(fields: object): Entry;
  Email(fields: object): unknown;
  Phone(fields: object): unknown;
  Url(fields: object): unknown;
  save(): void;
}
interface Details {
  value(): string[];
  push(detail: unknown): void;
}
export interface Entry {
  jobTitle: (() => string | null) | string;
  organization: (() => string | null) | string;
  emails: Details;
  phones: Details;
  urls: Details;
}

/**
 * Runs inside the Mac's script host and may use nothing from outside itself. A card is matched by its address, then by
 * its name and organization; what is known is filled in, and nothing that stands there is replaced or removed.
 */
export function fillContacts(app: ContactsApp, cards: Card[]): Written {
  const plain = (text: unknown): string =>
    String(text ?? '')
      .trim()
      .toLowerCase();
  const digits = (text: string): string => text.replace(/\D/g, '');
  const ids = app.people.id();
  const emails = app.people.emails.value().map((all) => all.map(plain));
  const names = app.people.name().map(plain);
  const organizations = app.people.organization().map(plain);
  const nameOf = (card: Card): string => plain(card.isCompany ? card.organization : `${card.firstName} ${card.lastName}`);
  const done: Written = { ok: true, created: 0, updated: 0, failed: 0 };

  const find = (card: Card): Entry | undefined => {
    const byEmail = card.email ? emails.findIndex((all) => all.includes(plain(card.email))) : -1;
    const isSame = (name: string, at: number): boolean => name === nameOf(card) && organizations[at] === plain(card.organization);
    const at = byEmail >= 0 ? byEmail : names.findIndex(isSame);
    const id = ids[at];
    return id === undefined ? undefined : app.people.byId(id);
  };
  const create = (card: Card): Entry => {
    const person = card.isCompany ? { company: true } : { firstName: card.firstName, lastName: card.lastName };
    const entry = app.Person({ ...person, organization: card.organization });
    app.people.push(entry);
    return entry;
  };
  const fill = (entry: Entry, card: Card): void => {
    for (const field of ['jobTitle', 'organization'] as const) {
      const held = entry[field];
      if (card[field] && !(typeof held === 'function' ? held() : held)) entry[field] = card[field];
    }
    if (card.email && !entry.emails.value().map(plain).includes(plain(card.email)))
      entry.emails.push(app.Email({ label: 'Work', value: card.email }));
    if (card.url && !entry.urls.value().map(plain).includes(plain(card.url))) entry.urls.push(app.Url({ label: 'Work', value: card.url }));
    const phones = entry.phones.value().map(digits);
    if (card.phone && !phones.includes(digits(card.phone))) entry.phones.push(app.Phone({ label: 'Work', value: card.phone }));
    if (card.mobile && !phones.includes(digits(card.mobile))) entry.phones.push(app.Phone({ label: 'Mobile', value: card.mobile }));
  };

  for (const card of cards) {
    try {
      const found = find(card);
      fill(found ?? create(card), card);
      done[found ? 'updated' : 'created']++;
    } catch (error) {
      done.failed++;
      done.error ??= (error as Error).message;
    }
  }
  app.save();
  return done;
}
