/** The search, status and order of an account's people. They last while that account's page is open. */
import { holds } from '#core/shared/searched.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field, select } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { outreachGroups } from '../../shared/outreach.ts';
import type { Member } from '../../shared/people-routes.ts';

let narrowing: { recordId: string; words: string; group: string; order: string } | undefined;

const titleOf = ({ record }: Member): string => firstText(record, 'jobTitle', 'title');
const orders = new Map<string, (a: Member, b: Member) => number>([
  ['By name', (a, b) => a.name.localeCompare(b.name)],
  ['By title', (a, b) => titleOf(a).localeCompare(titleOf(b))],
  ['Last in touch', (a, b) => (b.record.lastContactedAt ?? '').localeCompare(a.record.lastContactedAt ?? '')],
]);

export const isNarrowed = (recordId: string): boolean => narrowing?.recordId === recordId;

/** The rows that the bar leaves, in its order. Those that `isTicked` stay: people are picked by one search after another. */
export function narrowed<Row>(recordId: string, rows: Row[], memberOf: (row: Row) => Member, isTicked: (row: Row) => boolean): Row[] {
  if (narrowing?.recordId !== recordId) return rows;
  const [words, isIn, compare] = [narrowing.words.trim(), outreachGroups.get(narrowing.group), orders.get(narrowing.order)];
  const fits = (member: Member): boolean =>
    holds(`${member.name} ${titleOf(member)} ${member.record.email ?? ''}`, words) && (!isIn || isIn(member.record));
  const left = rows.filter((row) => isTicked(row) || fits(memberOf(row)));
  return compare ? left.toSorted((a, b) => compare(memberOf(a), memberOf(b))) : left;
}

export function narrowBar(recordId: string): Html | '' {
  if (narrowing?.recordId !== recordId) return '';
  const change = call('filterContactList');
  const picker = (id: string, label: string, value: string, first: string, choices: Iterable<string>): Html =>
    select({ label, bare: true, value, change, choices: [{ value: '', label: first }, ...choices], more: { id } });
  return html`<div class="log-line">${field({ label: 'Search these contacts', bare: true, value: narrowing.words, input: change, more: { id: 'contactListSearch', placeholder: 'Search' } })}
    ${picker('contactListStatus', 'Status', narrowing.group, 'Any status', outreachGroups.keys())}${picker('contactSortOrder', 'Order', narrowing.order, 'Usual order', orders.keys())}</div>`;
}

export function readBar(): void {
  if (narrowing)
    Object.assign(narrowing, { words: typed('contactListSearch'), group: typed('contactListStatus'), order: typed('contactSortOrder') });
}

/** Shows the bar, or puts it away with nothing filtered. */
export async function _contactsNarrowToggle(recordId: string): Promise<void> {
  narrowing = isNarrowed(recordId) ? undefined : { recordId, words: '', group: '', order: '' };
  await on._zvCardRefresh(['contacts']);
  document.getElementById('contactListSearch')?.focus();
}
