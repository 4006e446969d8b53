// Names of accounts as people write them, and the accounts on file that they mean.
import { _listShape, listRow } from '#book/imports/shared/list-shape.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { mostListedNames } from '#zones/hub/shared/work-forms.ts';
import type { Match, Matched } from '../../shared/targets/routes.ts';
import { eachOnce, isSite } from '../../shared/targets/targets.ts';

export const MAX_AT_ONCE: number = mostListedNames;
const mostOptions = 6;
const longestName = 200;
/** Word puts a tab between the mark and the name, so a mark may stand alone. */
const listMark = /^(?:[-–—*•·▪◦‣●➢✓]|\d{1,3}[.)])(?:\s+|$)/;

/** The accounts on file; an account has one name, and may share it. */
export interface Accounts {
  allNamed(name: string): readonly string[];
  /** By their website. */
  allAt(site: string): readonly string[];
  /** Nothing for an account that is not on file. */
  nameOf(cid: string): string | undefined;
}
type Person = Fields & { id: string };

/** Of somebody's address, such as lists of people hold, the firm's domain. */
function firmOf(name: string): string {
  const [, domain = ''] = /^(?:[^<>]*<)?[^\s<>@]+@([^\s<>@]+\.[^\s<>@]+?)>?$/.exec(name) ?? [];
  return domain && !isFreeMail(domain) ? domain.toLowerCase() : name;
}

/** Without what a list puts around it. */
function bareName(piece: string): string {
  const name = piece.trim().slice(0, longestName).replace(listMark, '').trim();
  return name.replace(/,+$/, '').replace(/^["“„«](.+)["“”»]$/, '$1');
}

/** Those in a text or a list, each once. A comma may stand within a name. */
export function namesOf(text: string | readonly string[]): string[] {
  const pieces = typeof text === 'string' ? text.split(/[\n\r\t;]+/) : text;
  const names = pieces.map((piece) => firmOf(bareName(piece)));
  return eachOnce(names.filter((name) => name.length >= 2)).slice(0, MAX_AT_ONCE);
}

interface Table {
  names: string | readonly string[];
  /** By name. */
  sites: ReadonlyMap<string, string>;
}
/** A list with headings, of accounts or of people: each row is the account in its column of companies. */
function headedTable([headers = [], ...below]: string[][]): Table | undefined {
  const shape = _listShape({ headers, rows: below });
  if (!shape?.map.includes('company')) return undefined;
  const sites = new Map<string, string>();
  const names = shape.rows.map((row) => {
    const { company = '', companyUrl = '', email = '' } = listRow(shape.map, row);
    if (company && isSite(companyUrl)) sites.set(company, companyUrl);
    const firm = firmOf(email);
    return company || companyUrl || (isSite(firm) ? firm : '');
  });
  return { names, sites };
}

/**
 * As spreadsheets copy it. Without headings, a table with a column of websites has an account in each row, which its first cell of
 * words names. In any other text, tabs part names.
 */
function tableIn(text: string | readonly string[]): Table {
  const rows = (typeof text === 'string' ? text.split(/[\n\r]+/) : text).map((line) => line.split('\t').map((cell) => cell.trim()));
  const headed = headedTable(rows);
  if (headed) return headed;
  const isName = (cell: string): boolean => /\p{L}/u.test(cell) && !cell.includes('@') && !isSite(cell);
  const column = rows.find((cells) => cells.some(isSite) && cells.some(isName))?.findIndex(isSite);
  if (column === undefined) return { names: text, sites: new Map() };
  const hasHeadings = isName(rows[0]?.[column] ?? '');
  const sites = new Map<string, string>();
  const names = rows.slice(Number(hasHeadings)).map((cells) => {
    const [name, site = ''] = [cells.find(isName), cells[column]];
    if (name && isSite(site)) sites.set(name, site);
    // Among rows of a table, a single entry stands in the first column.
    return name || site || cells.find(Boolean) || '';
  });
  return { names, sites };
}

function withName(cid: string, { nameOf }: Accounts): Matched | [] {
  const name = cut(nameOf(cid), 120);
  return name ? { cid, name } : [];
}
const byName = (a: Matched, b: Matched): number => a.name.localeCompare(b.name);

export function matchNames(names: string | readonly string[], accounts: Accounts): Match {
  const table = tableIn(names);
  const match: Match = { matched: [], unsure: [], unmatched: [], ...(table.sites.size > 0 && { sites: [...table.sites] }) };
  const found = new Set<string>();
  for (const asked of namesOf(table.names)) {
    const atSite = accounts.allAt(table.sites.get(asked) ?? asked);
    const fitting = (atSite.length ? atSite : accounts.allNamed(asked)).flatMap((cid) => withName(cid, accounts));
    const [only] = fitting;
    if (!only) match.unmatched.push(asked);
    else if (fitting.length > 1) match.unsure.push({ asked, options: fitting.slice(0, mostOptions) });
    else if (!found.has(only.cid)) {
      found.add(only.cid);
      match.matched.push({ ...only, asked });
    }
  }
  return match;
}

/** Where some contacts work: by their account, else by the company that they name. */
export function companiesOfContacts(contacts: readonly Person[], accounts: Accounts): Match {
  const found = new Map<string, Matched>();
  const named: string[] = [];
  for (const contact of contacts) {
    const own = [withName(firstText(contact, 'companyId'), accounts)].flat()[0];
    if (own) found.set(own.cid, own);
    else named.push(firstText(contact, 'company').trim());
  }
  const match = matchNames(named.filter(Boolean), accounts);
  for (const { cid, name } of match.matched) if (!found.has(cid)) found.set(cid, { cid, name });
  return { ...match, matched: [...found.values()].sort(byName).slice(0, MAX_AT_ONCE) };
}

/** The accounts of a saved list, which may hold companies and people. */
export function companiesOfList(
  ids: readonly string[],
  contacts: readonly Person[],
  accounts: Accounts,
): Match & { people: number; accounts: number } {
  const match = companiesOfContacts(contacts, accounts);
  const own = ids.filter((id) => accounts.nameOf(id) !== undefined);
  const all = new Map([...match.matched, ...own.flatMap((cid) => withName(cid, accounts))].map((one) => [one.cid, one]));
  return { ...match, matched: [...all.values()].sort(byName).slice(0, MAX_AT_ONCE), people: contacts.length, accounts: own.length };
}
