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
    company(): boolean[];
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
  const digits = (text: string): string => text.replace(/\D/g, '').replace(/^0+/, '');
  /** With its country or without, it is one number. */
  const isHeld = (phones: string[], wanted: string): boolean =>
    phones.some(
      (phone) => phone === wanted || (Math.min(phone.length, wanted.length) > 6 && (phone.endsWith(wanted) || wanted.endsWith(phone))),
    );
  const ids = app.people.id();
  const emails = app.people.emails.value().map((all) => all.map(plain));
  const names = app.people.name().map(plain);
  const organizations = app.people.organization().map(plain);
  const areCompanies = app.people.company();
  const nameOf = (card: Card): string => plain(card.isCompany ? card.organization : `${card.firstName} ${card.lastName}`);
  const done: Written = { ok: true, created: 0, updated: 0, failed: 0 };

  const find = (card: Card): Entry | undefined => {
    const isSame = (name: string, at: number): boolean => name === nameOf(card) && organizations[at] === plain(card.organization);
    // A small firm's address is often its owner's too, and an office shares one: whose name it is comes first.
    const byEmail = emails.flatMap((all, at) =>
      card.email && all.includes(plain(card.email)) && areCompanies[at] === card.isCompany ? [at] : [],
    );
    const at = byEmail.find((one) => names[one] === nameOf(card)) ?? byEmail[0] ?? names.findIndex(isSame);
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
    for (const [label, value] of Object.entries({ Work: card.phone, Mobile: card.mobile })) {
      if (!value || isHeld(phones, digits(value))) continue;
      entry.phones.push(app.Phone({ label, value }));
      phones.push(digits(value));
    }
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
