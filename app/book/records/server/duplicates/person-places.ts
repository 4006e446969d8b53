import type { Database } from 'better-sqlite3';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { keysToKeep, type Person } from '#book/contacts/shared/same-person.ts';

export type PersonType = 'contact' | 'lead';
export const isPersonType = (type: string): type is PersonType => type === 'contact' || type === 'lead';

/** Fields that an import filled with numbers are texts too. Many leads have their whole name in one field. */
export function personOf({ firstName, lastName, name, email }: { readonly [field: string]: unknown }): Required<Person> {
  const whole = firstName || lastName || String(name ?? '').includes('@') ? undefined : splitName(String(name ?? ''));
  return {
    firstName: whole?.first ?? String(firstName ?? ''),
    lastName: whole?.last ?? String(lastName ?? ''),
    email: String(email ?? ''),
  };
}

/** Above the row numbers of any book that one computer holds. */
export const rowLimit: number = 2 ** 25;

/** A key as a number below 2^28, so that it and a row number fit into one exact number. */
export function hashOf(key: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < key.length; at += 1) hash = Math.imul(hash ^ key.charCodeAt(at), 0x01000193);
  return (hash ^ (hash >>> 15)) & 0xfffffff;
}

/** Where the keys of all people stand: each number is a key's hash times `rowLimit`, plus the row number; sorted. */
export function personPlaces(db: Database, type: PersonType): Float64Array<ArrayBuffer> {
  const places: number[] = [];
  const people = db.prepare<[], Person & { at: number }>(
    `SELECT rowid AS at, data ->> '$.firstName' AS firstName, data ->> '$.lastName' AS lastName,
      data ->> '$.name' AS name, data ->> '$.email' AS email
    FROM ${type} WHERE rowid < ${rowLimit}`,
  );
  for (const row of people.iterate()) {
    for (const key of keysToKeep(personOf({ ...row }))) places.push(hashOf(key) * rowLimit + row.at);
  }
  return new Float64Array(places).sort();
}
