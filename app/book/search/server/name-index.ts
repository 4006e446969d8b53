import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import type { Lite } from '#core/server/store.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _digits } from '#book/records/shared/phone-number.ts';
import type { Known, Mention, Names } from './door.ts';

type Row = Readonly<Lite>;

const phones = ['phone', 'mobile', 'workPhone', 'directPhone'];
const ofPeople = ['name', 'firstName', 'lastName', 'email', 'altEmail', ...phones];
const fields: Record<Known['type'], string[]> = { company: ['companyName', 'name'], contact: ofPeople, lead: ofPeople };
const types = Object.keys(fields) as Known['type'][];
/** No longer name is looked for. */
const mostWords = 8;

const word = /[\p{L}\p{N}\p{M}]+|&/gu;
const plain = (one: string): string => (one === '&' ? 'and' : one.toLowerCase().normalize());
const nameKey = (name: string): string => (name.match(word) ?? []).map(plain).join(' ');
const addressKey = (address: unknown): string => `<${String(address).trim().toLowerCase()}`;
const firstWordKey = (name: string): string => `^${name.split(' ')[0]}`;
/** The same number with and without North America's 1, and whatever its extension. */
const phoneKey = (phone: unknown): string =>
  `#${_digits(phone)
    .replace(/x\d+$/, '')
    .replace(/^1(?=\d{10}$)/, '')}`;

function keysOf(type: Known['type'], row: Row): Set<string> {
  const held = (...names: string[]): unknown[] => names.map((name) => row[name]).filter(Boolean);
  if (type === 'company') {
    const name = firstText(row, 'companyName', 'name');
    const keys = [nameKey(name), nameKey(_coNameCanon(name))].filter(Boolean);
    return new Set([...keys, ...keys.map(firstWordKey)]);
  }
  const name = nameKey(firstText(row, 'name') || held('firstName', 'lastName').join(' '));
  const numbers = held(...phones).map(phoneKey);
  return new Set([
    ...(name.includes(' ') ? [name] : []),
    ...(name && type === 'contact' ? [firstWordKey(name)] : []),
    ...held('email', 'altEmail').map(addressKey),
    ...numbers.filter((key) => key.length > 6),
  ]);
}

/** One table's rows by their keys. Most keys have one row, which is kept without a list around it. */
class TableIndex {
  private rows: readonly Row[] = [];
  private readonly byKey = new LargeMap<Row | Row[]>();
  private readonly type: Known['type'];
  constructor(type: Known['type']) {
    this.type = type;
  }

  find(key: string): Known[] {
    return this.at(key).map(({ id }) => ({ type: this.type, id }));
  }

  /** Rows keep their order, and an unchanged one is the same object: only the others are taken out or put in. */
  async follow(now: readonly Row[]): Promise<void> {
    if (now === this.rows) return;
    let next = 0;
    await eachInSteps(this.rows, (was) => {
      const row = now[next]?.id === was.id ? now[next++] : undefined;
      if (row === was) return;
      this.remove(was);
      if (row) this.add(row);
    });
    await eachInSteps(now.slice(next), (row) => this.add(row));
    this.rows = now;
  }

  private at(key: string): Row[] {
    const found = this.byKey.get(key) ?? [];
    return Array.isArray(found) ? found : [found];
  }
  private add(row: Row): void {
    for (const key of keysOf(this.type, row)) {
      const found = this.byKey.get(key);
      if (Array.isArray(found)) found.push(row);
      else this.byKey.set(key, found ? [found, row] : row);
    }
  }
  private remove(row: Row): void {
    for (const key of keysOf(this.type, row)) {
      const others = this.at(key).filter((one) => one !== row);
      if (others.length) this.byKey.set(key, others);
      else this.byKey.delete(key);
    }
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

export function makeNameIndex({ store, use }: App): () => Promise<Names> {
  let kept: Map<Known['type'], TableIndex> | undefined;
  let usedAt = 0;
  let last: Promise<unknown> = Promise.resolve();
  use(memGuard).register('index of names', undefined, (idleMs) => {
    if (performance.now() - usedAt >= idleMs) kept = undefined;
  });

  async function catchUp(): Promise<Names> {
    usedAt = performance.now();
    const tables = (kept ??= new Map(types.map((type) => [type, new TableIndex(type)])));
    for (const [type, table] of tables) await table.follow(await store.findLiteSoon(type, fields[type]));
    const all = [...tables.values()];
    const find = (key: string): Known[] => all.flatMap((table) => table.find(key));
    return {
      mentionedIn: (text) => mentionsIn(text, find),
      beginningWith: (one) => find(firstWordKey(nameKey(one))),
      withAddress: (address) => find(addressKey(address)),
      withPhone: (phone) => find(phoneKey(phone)),
    };
  }

  return () => {
    // One after another, or two would add the same rows.
    const next = last.then(catchUp);
    last = next.catch(() => {});
    return next;
  };
}
