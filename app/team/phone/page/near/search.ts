import { findable, searched } from '#core/shared/searched.ts';
import type { Snapshot, Target } from '../../shared/near.ts';

export const mostRows = 60;
const firstAccounts = 40;

export interface Row extends Target {
  title: string;
  line: string;
}

/** The book is made searchable once, and a search ends with its last row. */
export function searchIn({ companies, contacts }: Snapshot): (typed: string) => Row[] {
  const account = ({ i, n, d }: Snapshot['companies'][number]): Row => ({
    type: 'company',
    id: i,
    title: n,
    line: d.replace(/^https?:\/\//, ''),
  });
  const person = ({ i, n, e }: Snapshot['contacts'][number]): Row => ({ type: 'contact', id: i, title: n || e, line: e });
  let texts: string[] | undefined;
  return (typed) => {
    const wanted = searched(typed.trim());
    if (!wanted) return companies.slice(0, firstAccounts).map(account);
    texts ??= [...contacts.map(({ n, e }) => findable(`${n} ${e}`)), ...companies.map(({ n, d }) => findable(`${n} ${d}`))];
    const rows: Row[] = [];
    for (let at = 0; at < texts.length && rows.length < mostRows; at += 1)
      if (texts[at]!.includes(wanted)) rows.push(at < contacts.length ? person(contacts[at]!) : account(companies[at - contacts.length]!));
    return rows;
  };
}

export function ago(time: string, now: number = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(time)) / 60_000);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  if (minutes < 24 * 60) return `${Math.floor(minutes / 60)}h ago`;
  const days = Math.floor(minutes / (24 * 60));
  return days < 30 ? `${days}d ago` : new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
}
