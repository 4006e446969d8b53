import { _recKey, _rowVal, cellText } from '#book/records/shared/cell-value.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { isListMark } from '../core/system-field.ts';
import { _grp, _num } from './figures.ts';

/** One thing that a record's line of facts says; with `opens` it leads to that record. */
export interface Fact {
  text: string;
  opens?: readonly [type: string, id: string];
}
interface Wish {
  /** The fields named by the type's design, in place of the usual ones. */
  sub?: readonly string[];
  /** What stands among the stats already. */
  hero?: readonly string[];
  name?: string;
}

const most = 3;
/** Who it is with, what kind it is; where it is comes last. */
const _SUB_KEYS: readonly string[] = [
  'partnerName',
  'company',
  'account',
  'client',
  'customer',
  'buyer',
  'seller',
  'venue',
  'jobTitle',
  'companyIndustry',
  'industry',
  'businessType',
  'category',
  'kind',
  'propertyType',
  'product',
  'personCity',
  'companyCity',
  'city',
];
const isCity = /city$/i;
const rooms: readonly (readonly [fields: RegExp, unit: string])[] = [
  [/^(bed(room)?s?|beds_?total)$/i, 'bd'],
  [/^(bath(room)?s?|baths_?total)$/i, 'ba'],
  [/^(sq_?ft|square_?feet|living_?area)$/i, 'sq ft'],
];

/** The record that a field's value names: by the reference beside it, or by the id of an account or person. */
function referenceOf(record: Fields, key: string): Fact['opens'] {
  const reference = String(record[`${key}Ref`] ?? '');
  const at = reference.indexOf(':');
  if (at > 0) return [reference.slice(0, at), reference.slice(at + 1)];
  const account = { company: 'company', partnerName: 'partner' }[key];
  const id = account && record[`${account}Id`];
  return id ? [account, String(id)] : undefined;
}

/** `4 bd · 3 ba · 2,450 sq ft`. */
function roomsOf(record: Fields, isStat: (key: string) => boolean): string {
  const counts = rooms.flatMap(([fields, unit]) => {
    const key = Object.keys(record).find((one) => fields.test(one));
    const count = key && !isStat(key) ? _num(record[key]) : undefined;
    return count === undefined ? [] : [`${_grp(count)} ${unit}`];
  });
  return counts.join(' · ');
}

/** At most three facts of a record: who it is with, what kind it is, where it is. None says what the page says beside it. */
export function factsOf(record: Fields, { sub = [], hero = [], name = '' }: Wish = {}): Fact[] {
  const facts: Fact[] = [];
  const said = new Set([name.toLowerCase()]);
  const stats = new Set(hero.map((key) => key.toLowerCase()));
  const isStat = (key: string): boolean => stats.has(key.toLowerCase());
  const say = (text: string, opens?: Fact['opens']): void => {
    if (!text || facts.length >= most || said.has(text.toLowerCase())) return;
    said.add(text.toLowerCase());
    facts.push(opens ? { text, opens } : { text });
  };
  const sayField = (wanted: string): void => {
    const key = _recKey(record, wanted);
    if (key && !isStat(key) && !isListMark(key, record)) say(cellText(_rowVal(record, key)).trim(), referenceOf(record, key));
  };
  if (sub.length) {
    sub.forEach(sayField);
    return facts;
  }
  _SUB_KEYS.filter((key) => !isCity.test(key)).forEach(sayField);
  say(roomsOf(record, isStat));
  _SUB_KEYS.filter((key) => isCity.test(key)).forEach(sayField);
  return facts;
}
