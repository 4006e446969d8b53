import { scoresOf, type Audit } from '#book/companies/shared/analysis.ts';
import { capital } from '#core/shared/capital.ts';

/** The record's own name for a field: as asked, or written with other capitals. A field called ID is not the record's `id`. */
export function _recKey(record: object | null | undefined, field: string): string | undefined {
  if (!record || !field) return undefined;
  if (Object.hasOwn(record, field)) return field;
  const wanted = field.toLowerCase();
  return Object.keys(record).find((key) => key.length === field.length && key !== 'id' && key.toLowerCase() === wanted);
}

export function _rowVal(record: object | null | undefined, field: string): unknown {
  const key = _recKey(record, field);
  return key === undefined ? undefined : (record as Record<string, unknown>)[key];
}

/** A cell's value, by which a grid shows, sorts and filters its column. */
export function _etRowVal(row: object, field: string): unknown {
  if (/^lighthouse(score|summary)$/i.test(field)) {
    const audits = _rowVal(row, 'lighthouse');
    const scores = audits && typeof audits === 'object' ? lighthouseText(audits) : '';
    if (scores) return scores;
  }
  return asCell(field, _rowVal(row, field));
}

/** Fields of objects that a cell puts in words of its own. */
export const WORDED: readonly string[] = ['accountTeam', 'lighthouse'];

export function asCell(field: string, value: unknown): unknown {
  if (!value || typeof value !== 'object') return value;
  const column = field.toLowerCase();
  if (column === 'accountteam') return _acctTeamCellStr(value);
  return /^lighthouse(score|summary)?$/.test(column) ? lighthouseText(value) : value;
}

interface Member {
  name?: string;
  email?: string;
  isOwner?: boolean;
}

/** The one text of an account team; its owner comes first, with a star. */
export function _acctTeamCellStr(team: unknown): string {
  if (typeof team === 'string') return team;
  if (!Array.isArray(team)) return '';
  const members = (team as (Member | null)[]).flatMap((member) => {
    const name = String(member?.name || member?.email || '').trim();
    return name ? [{ name, isOwner: Boolean(member?.isOwner) }] : [];
  });
  const owners = members.filter(({ isOwner }) => isOwner).map(({ name }) => `★ ${name}`);
  return [...owners, ...members.filter(({ isOwner }) => !isOwner).map(({ name }) => name)].join(', ');
}

function lighthouseText({ mobile, desktop }: Audit): string {
  const part = (letter: string, score: number | null): string[] => (score === null ? [] : [`${letter} ${score}`]);
  return [...part('M', scoresOf(mobile).performance), ...part('D', scoresOf(desktop).performance)].join(' / ');
}

/** What the members of a list are called; a member without a name or an address is left out. */
export function namesOf(list: readonly unknown[]): string[] {
  return list.map(nameOf).filter(Boolean);
}

function nameOf(value: unknown): string {
  if (!value || typeof value !== 'object') return String(value ?? '');
  const { name, email } = value as Member;
  return String(name || email || '');
}

/** Where a record came from, which the app notes as a key such as "list-import" or "email" where nobody said it. */
export function sourceWords(source: string): string {
  return /^[a-z]+(?:[-_][a-z]+)*$/.test(source) ? capital(source.replace(/_auto$/, '').replace(/[-_]/g, ' ')) : source;
}

/** Where the post of a home's owner goes; the field holds whether they live elsewhere. */
export const ownerPostWords = (isAbsentee: unknown): string => (/^y/i.test(String(isAbsentee)) ? 'elsewhere' : 'at the house');

/** What a box says that is ticked or not. */
export const yesOrNo = (isTicked: boolean): string => (isTicked ? 'Yes' : 'No');

export const isTick = (text: string): boolean => text === 'true' || text === 'false';

/** A value as text, the way a person reads it. */
export function cellText(value: unknown): string {
  if (!value || typeof value !== 'object') return String(value ?? '');
  return Array.isArray(value) ? namesOf(value).join(', ') : nameOf(value) || JSON.stringify(value);
}

/** A value as a file takes it, from which it may be read back: the lines of a price list have commas of their own. */
export function forFile(field: string, value: unknown): unknown {
  return field === 'pricingMetrics' && Array.isArray(value) ? value.join('\n') : value;
}
