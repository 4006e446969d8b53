import type { AnyRecord } from '#core/shared/records.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import { isCompanion, readRef } from '../../shared/ref-routes.ts';
import { isFilled } from '../duplicates/find-groups.ts';

/** What belongs to one record and means nothing on another. */
const ownFields =
  /^(?:id|cardId|name|type|created\w*|updated\w*|synced\w*|_\w*|parentCompanyId|email|altEmail|emailCandidates|costTotal|receiptCount)$/;

/** Ids of other records: nobody reads them, and the name beside each is noted. */
const pointers = /^(?:company|partner|contact|opportunity)Id$|^currentSequence$/;

export interface Folded {
  /** What the keeper lacked. */
  fields: { [field: string]: unknown };
  /** Texts that the keeper has otherwise: they go with the merged record unless somebody notes them. */
  aside: { [field: string]: string };
}

/** Folds a record into the one that stays: its own values win, and blanks are filled. Of the `listed` fields, the items of both stay. */
export function foldRecord(keeper: AnyRecord, merged: AnyRecord, listed: readonly string[] = []): Folded {
  const folded: Folded = { fields: foldAddresses(keeper, merged), aside: {} };
  const foreign = new Set(Object.keys(merged).filter((field) => namesAnother(keeper, merged, field)));
  const accounts = new Set([...foreign].map((field) => readRef(merged[field])?.[1]));
  for (const [field, value] of Object.entries(merged)) {
    if ((ownFields.test(field) && !listed.includes(field)) || !isFilled(value) || foreign.has(field)) continue;
    if (field === 'companyId' && accounts.has(String(value))) continue;
    // Whom a colleague's account reaches is theirs to say; the user may still keep their own part to themselves.
    if (field === 'shareWith' && keeper.syncedFromInstall && value !== 'none') continue;
    if (!isFilled(keeper[field])) folded.fields[field] = value;
    else if (listed.includes(field) && isByKey(value)) folded.fields[field] = unitedTexts(keeper[field], value, folded.aside);
    else if (listed.includes(field)) folded.fields[field] = united(keeper[field], value, ownKey);
    else if (lists.has(field)) folded.fields[field] = united(keeper[field], value);
    else if (isHandMade(value)) folded.fields[field] = united(keeper[field], value, handMadeKey);
    else if (typeof value !== 'object' && !sameText(value, keeper[field]) && !pointers.test(field)) folded.aside[field] = String(value);
  }
  // Whoever asked for no more mail under one of the names gets none under the other.
  if (hasOptedOut(merged) && !hasOptedOut(keeper)) folded.fields['status'] = 'opt-out';
  return folded;
}

/** What a field points at belongs to the name in it: under the keeper's own it would open another record. */
function namesAnother(keeper: AnyRecord, merged: AnyRecord, field: string): boolean {
  const shown = field.slice(0, -'Ref'.length);
  return (
    isCompanion(field, merged[field]) && (isFilled(keeper[field]) || (isFilled(keeper[shown]) && !sameText(keeper[shown], merged[shown])))
  );
}

/** What a record has several of: those of both stay. */
const lists: ReadonlySet<string> = new Set(['tags', 'ownedProducts', 'accountTeam', 'people', 'products', 'productIds']);
/** A text has none, though every text has an `at`. */
const partsOf = (item: unknown): { [field: string]: unknown } => (typeof item === 'object' ? { ...item } : {});
const itemKey = (item: unknown): string => {
  const { productId, email, name, id, key, at } = partsOf(item);
  return String(productId || email || name || id || key || at || item)
    .trim()
    .toLowerCase();
};
/** Two events of one name are two. */
const ownKey = (item: unknown): string => {
  const { id, key, at } = partsOf(item);
  return String(id || key || at || itemKey(item));
};
/** The items that users list on a card: ticks, links, and rows of texts. Rows of numbers are something else, such as an outline. */
function handMadeKey(item: unknown): string {
  if (Array.isArray(item)) return item.every((cell) => cell === null || typeof cell === 'string') ? JSON.stringify(item) : '';
  const { t, done, url, label } = partsOf(item);
  if (typeof t === 'string' && done !== undefined) return `t ${t.trim().toLowerCase()}`;
  return typeof url === 'string' && typeof label === 'string' ? `url ${url.trim()}` : '';
}
const isHandMade = (value: unknown): boolean => Array.isArray(value) && value.every((item) => handMadeKey(item) !== '');

const isByKey = (value: unknown): boolean => typeof value === 'object' && !Array.isArray(value);
/** Texts by a key, such as the notes on a record's cards. One that the keeper has otherwise goes aside. */
function unitedTexts(own: unknown, more: unknown, aside: Folded['aside']): object {
  const texts: { [key: string]: unknown } = { ...Object(own) };
  for (const [key, text] of Object.entries(Object(more) as object)) {
    if (!isFilled(texts[key])) texts[key] = text;
    else if (isFilled(text) && !sameText(text, texts[key])) {
      const label = 'Text on a card';
      aside[label] = [aside[label], String(text)].filter(Boolean).join('\n');
    }
  }
  return texts;
}
function united(own: unknown, more: unknown, keyOf = itemKey): unknown {
  if (!Array.isArray(own) || !Array.isArray(more)) return own;
  const known = new Set(own.map((item) => keyOf(item)));
  return [...own, ...more.filter((item) => !known.has(keyOf(item)))];
}

/** As `foldRecord`, for what is kept of a record beside it: lists of texts, such as facts or ids, hold those of both. */
export function foldRow(own: AnyRecord, merged: AnyRecord): Folded['fields'] {
  const isTexts = (value: unknown): boolean => Array.isArray(value) && value.every((item) => typeof item === 'string');
  const joined = Object.entries(merged).filter(([field, value]) => isTexts(value) && isTexts(own[field]));
  return { ...foldRecord(own, merged).fields, ...Object.fromEntries(joined.map(([field, value]) => [field, united(own[field], value)])) };
}

const sameText = (a: unknown, b: unknown): boolean => String(a).toLowerCase().trim() === String(b).toLowerCase().trim();

interface Candidate {
  address: string;
  deliverable?: string;
}

/**
 * Every address of both stays one of the keeper's, so that mail to any of them is still this person's. One from which mail came
 * back stays known as such.
 */
function foldAddresses(keeper: AnyRecord, merged: AnyRecord): Folded['fields'] {
  const candidatesOf = (record: AnyRecord): Candidate[] => (record['emailCandidates'] as Candidate[] | undefined) ?? [];
  const addressesOf = (record: AnyRecord): string[] =>
    [record['email'], record['altEmail'], ...candidatesOf(record).map(({ address }) => address)]
      .map((address) => String(address ?? '').trim())
      .filter(Boolean);
  const known = new Set(addressesOf(keeper).map((address) => address.toLowerCase()));
  const more = addressesOf(merged).filter((address) => !known.has(address.toLowerCase()) && known.add(address.toLowerCase()));
  const bounced = new Set(candidatesOf(merged).flatMap((one) => (one.deliverable === 'bounced' ? one.address.trim().toLowerCase() : [])));
  const isDead = (address: string): boolean => bounced.has(address.toLowerCase());
  const dead = more.filter(isDead);
  const fields: Folded['fields'] = {};
  for (const field of ['email', 'altEmail']) if (more.length && !isFilled(keeper[field])) fields[field] = more.shift();
  const listed = [...new Set([...dead, ...more])].map((address) => ({ address, deliverable: isDead(address) ? 'bounced' : 'unknown' }));
  if (listed.length) fields['emailCandidates'] = [...candidatesOf(keeper), ...listed];
  return fields;
}
