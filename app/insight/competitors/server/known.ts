/** Which competitors are on file, under which names, and where a text names one. */
import type { App } from '#core/server/app.ts';
import { domainName } from '#core/shared/domain.ts';
import { tableName, type TableName } from '#core/shared/records.ts';
import { _coNameCanon, withoutLegalForm } from '#book/companies/shared/company-name.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _COMP_ALIAS_KEYS, isCompetitorType } from '../shared/competitor.ts';

const shortest = 2;

/** The record types that hold competitors, in the order in which they were made. */
export function _compTypes({ use }: App): TableName[] {
  return [...use(customTypes).all()].flatMap(([type, definition]) => (isCompetitorType(type, definition) ? [tableName(type)] : []));
}

export interface Known {
  type: TableName;
  id: string;
  name: string;
  lc: string;
  /** The other names that it goes by. */
  alt: string[];
}

/** The other names of a record: each field holds a list, its JSON, or one text with marks between them. */
function otherNames(record: Fields): string[] {
  const texts = _COMP_ALIAS_KEYS.map((key) => record[key]).map((value) => (Array.isArray(value) ? value.join('|') : String(value ?? '')));
  return texts
    .flatMap((text) => text.split(/[,;|\n"[\]]+/))
    .map((name) => name.trim())
    .filter((name) => name.length >= shortest);
}

/** Every competitor on file, the longest name first: "Nordlight Plus" claims its mention before "Nordlight" can. */
export function _compKnownIndex(app: App): Known[] {
  const known = _compTypes(app).flatMap((type) =>
    app.store.findLite(type, ['name', ..._COMP_ALIAS_KEYS]).flatMap((row): Known | [] => {
      const name = firstText(row, 'name');
      return name.length < shortest ? [] : { type, id: row.id, name, lc: name.toLowerCase(), alt: otherNames(row) };
    }),
  );
  return known.toSorted((a, b) => _coNameCanon(b.lc).length - _coNameCanon(a.lc).length);
}

/** A pattern for a name, whose apostrophe a phone writes as ’. */
const patternOf = (name: string): string => name.split(/['’]/).map(RegExp.escape).join("['’]");
const wholeWord = (name: string, flags: string): RegExp => new RegExp(`(?<![\\p{L}\\p{N}])${patternOf(name)}(?![\\p{L}\\p{N}])`, flags);

/**
 * How a text writes a name: its legal form may be left out. One word alone is then meant only as it is written, for "Target
 * Corp" is no "target".
 */
function spellingsOf(name: string): { text: string; flags: 'iu' | 'u' }[] {
  const wanted = withoutLegalForm(name);
  if (wanted.length <= 1) return [];
  const [first = '', ...others] = wanted.split(' ');
  const isShort = others.length > 0 && !_coNameCanon(wanted).includes(' ');
  return [{ text: wanted, flags: 'iu' }, ...(isShort ? [{ text: first, flags: 'u' as const }] : [])];
}

/** The text names it as a whole word: `Crate` is not in "crates". */
export function names(name: string): (text: string) => boolean {
  const words = spellingsOf(name).map(({ text, flags }) => wholeWord(text, flags));
  return (text) => words.some((word) => word.test(text));
}

/** The competitors that a text names, each once. What one was found by counts for no other. */
export function _compScanText<Entry extends Pick<Known, 'name'> & Partial<Known>>(text: string, index: readonly Entry[]): Entry[] {
  let left = text;
  if (!left.trim()) return [];
  return index.filter(({ name, alt = [] }) => {
    const all = [name, ...alt].filter(Boolean).toSorted((a, b) => b.length - a.length);
    if (!all.some((one) => names(one)(left))) return false;
    for (const spelling of all.flatMap(spellingsOf))
      left = left.replace(new RegExp(patternOf(spelling.text), `g${spelling.flags}`), (found) => ' '.repeat(found.length));
    return true;
  });
}

/** The user's own products and company, in lower case: never a competitor. Its domain tells how people call it for short. */
export function _compOurs({ store, loadConfig }: App): Set<string> {
  const products = store.findLite('product', ['name', 'deleted', ..._COMP_ALIAS_KEYS]).filter(({ deleted }) => !deleted);
  const config = loadConfig();
  const company = firstText(config, 'orgName', 'companyName', 'company', 'userCompany');
  const all = [
    company,
    ..._ownMailIdentity(config).domains.map(domainName),
    ...products.flatMap((product) => [firstText(product, 'name'), ...otherNames(product)]),
  ];
  return new Set(all.map((name) => name.trim().toLowerCase()).filter((name) => name.length >= shortest));
}
