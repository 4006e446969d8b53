import type { App } from '#core/server/app.ts';
import { spelledOut, unaccented } from '#core/shared/searched.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { isTouched, keptInStep, type Follower } from '#core/server/perf/table-watch.ts';
import type { Lite, Store, Write } from '#core/server/store.ts';
import { _coNameCanon, withoutLegalForm } from '#book/companies/shared/company-name.ts';
import { addressFields, otherAddresses } from '#book/contacts/shared/other-addresses.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _digits, eachNumber } from '#book/records/shared/phone-number.ts';
import type { Addresses, Known, Mention, Names } from './door.ts';

type Row = Readonly<Lite>;

type Type = Known['type'];

/** What records are found by. */
interface Keys {
  fields: { readonly [Of in Type]?: readonly string[] };
  of(type: Type, row: Row): Iterable<string>;
}

const phones = ['phone', 'mobile', 'workPhone', 'directPhone', 'companyPhone'];
const namesOfPeople = ['name', 'firstName', 'lastName', ...phones];
/** No longer name is looked for. */
const mostWords = 8;

const word = /[\p{L}\p{N}\p{M}]+|&/gu;
const plain = (one: string): string => (one === '&' ? 'and' : unaccented(one));
const nameKey = (name: string): string => (name.match(word) ?? []).map(plain).join(' ');
const addressKey = (address: unknown): string => String(address).trim().toLowerCase();
const firstWordKey = (name: string): string => `^${name.split(' ')[0]}`;
/** The same number with and without North America's 1, and whatever its extension. */
const phoneKey = (phone: unknown): string =>
  `#${_digits(phone)
    .replace(/x\d+$/, '')
    .replace(/^1(?=\d{10}$)/, '')}`;

const named: Keys = {
  fields: { company: ['companyName', 'name', 'companyPhone'], contact: namesOfPeople, lead: namesOfPeople },
  of(type, row) {
    const held = (...names: string[]): unknown[] => names.map((name) => row[name]).filter(Boolean);
    const numbers = held(...phones)
      .flatMap(eachNumber)
      .map(phoneKey)
      .filter((key) => key.length > 6);
    if (type === 'company') {
      const name = firstText(row, 'companyName', 'name');
      const keys = [name, _coNameCanon(name), ...spelledOut(withoutLegalForm(name, 1)).split('\n')].map(nameKey).filter(Boolean);
      return new Set([...keys, ...keys.map(firstWordKey), ...numbers]);
    }
    const written = firstText(row, 'name') || held('firstName', 'lastName').join(' ');
    // Some write Jose OBrien, and Juergen for Jürgen, who is on file as "Dr. Jürgen", or as "Jürgen Krüger, MBA".
    const untitled = withoutTitle(written);
    const called = _personNameStrip(untitled);
    const [name = '', ...others] = [untitled, written, called, ...spelledOut(called).split('\n')].map(nameKey);
    return new Set([
      ...[name, ...others].filter((one) => one.includes(' ')),
      ...(name && type === 'contact' ? [firstWordKey(name)] : []),
      ...numbers,
    ]);
  },
};
const addressed: Keys = {
  fields: { contact: addressFields, lead: addressFields },
  of: (_type, { email, altEmail, emailCandidates }) =>
    new Set([email, altEmail, ...otherAddresses(emailCandidates)].filter(Boolean).map(addressKey)),
};

/** One table's ids by the keys of its records. Most keys have one, which is kept without a list around it. */
class TableIndex {
  private readonly byKey = new LargeMap<string | string[]>();
  private readonly type: Type;
  private readonly keysOf: Keys['of'];
  constructor(type: Type, keysOf: Keys['of']) {
    this.type = type;
    this.keysOf = keysOf;
  }

  find(key: string): Known[] {
    return this.at(key).map((id) => ({ type: this.type, id }));
  }
  add(row: Row): void {
    for (const key of this.keysOf(this.type, row)) {
      const found = this.byKey.get(key);
      if (Array.isArray(found)) found.push(row.id);
      else this.byKey.set(key, found === undefined ? row.id : [found, row.id]);
    }
  }
  remove(row: Row): void {
    for (const key of this.keysOf(this.type, row)) {
      const others = this.at(key).filter((id) => id !== row.id);
      if (others.length) this.byKey.set(key, others);
      else this.byKey.delete(key);
    }
  }

  private at(key: string): readonly string[] {
    const found = this.byKey.get(key) ?? [];
    return Array.isArray(found) ? found : [found];
  }
}

function mentionsIn(text: string, find: (key: string) => Known[]): Mention[] {
  const words = [...text.matchAll(word)];
  const keys = words.map(([one]) => plain(one));
  const mentions: Mention[] = [];
  for (let at = 0; at < words.length; at += 1) {
    for (let until = Math.min(at + mostWords, words.length); until > at; until -= 1) {
      const records = find(keys.slice(at, until).join(' '));
      if (!records.length) continue;
      const last = words[until - 1]!;
      const [start, end] = [words[at]!.index, last.index + last[0].length];
      mentions.push({ text: text.slice(start, end), start, end, records });
      at = until - 1;
      break;
    }
  }
  return mentions;
}

/** Gives what is found by a key in all tables that have such keys. */
function makeIndex(store: Store, { fields, of }: Keys): Follower<(key: string) => Known[]> {
  const types = Object.keys(fields) as Type[];
  const tables = new Map(types.map((type) => [type, new TableIndex(type, of)]));
  return {
    async read() {
      for (const type of types) await store.eachLite(type, fields[type]!, (row) => tables.get(type)!.add(row));
      return (key) => [...tables.values()].flatMap((table) => table.find(key));
    },
    follow(write) {
      const { record, previous } = write;
      const type = write.table as Type;
      const [table, read] = [tables.get(type)!, fields[type]!];
      if (!isTouched(write, read)) return;
      const [now] = store.findLiteIds(type, read, [record.id]);
      // Whatever was read since, or written by what this write set off, stands there already.
      for (const row of [previous, record, now]) if (row) table.remove(row as Row);
      if (now) table.add(now);
    },
  };
}

export interface NameKeeper {
  names(): Promise<Names>;
  addresses(): Promise<Addresses>;
  noteWrite(write: Write): void;
}

/** Whoever comes back to their mail finds the people on it at once: to read a large book for them anew takes seconds. */
const keptForMs = 60 * 60_000;

export function makeNameKeeper(app: App): NameKeeper {
  const keep = (name: string, keys: Keys): ReturnType<typeof keptInStep<(key: string) => Known[]>> =>
    keptInStep(app, name, Object.keys(keys.fields) as Type[], () => makeIndex(app.store, keys), keptForMs);
  const [byName, byAddress] = [keep('index of names', named), keep('index of addresses', addressed)];
  async function addresses(): Promise<Addresses> {
    const find = await byAddress.now();
    return { withAddress: (address) => find(addressKey(address)) };
  }
  return {
    addresses,
    async names() {
      const [find, people] = await Promise.all([byName.now(), addresses()]);
      return {
        ...people,
        mentionedIn: (text) => mentionsIn(text, find),
        beginningWith: (one) => find(firstWordKey(nameKey(one))),
        withPhone: (phone) => find(phoneKey(phone)),
      };
    },
    noteWrite(write) {
      byName.noteWrite(write);
      byAddress.noteWrite(write);
    },
  };
}
