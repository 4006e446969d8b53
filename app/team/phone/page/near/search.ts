import { findable, wordsTyped } from '#core/shared/searched.ts';
import { firstAccounts, type Snapshot, type Target } from '../../shared/near.ts';

export const mostRows = 60;

export interface Row extends Target {
  title: string;
  line: string;
}

const withoutScheme = (address: string): string => address.replace(/^\s*https?:\/\//i, '');

/** Each row is made searchable when a search first comes to it, and a search ends with its last row: phones are slow. */
export function searchIn({ companies, contacts }: Snapshot): (typed: string) => Row[] {
  const account = ({ i, n, d }: Snapshot['companies'][number]): Row => ({
    type: 'company',
    id: i,
    title: n,
    line: withoutScheme(d),
  });
  const person = ({ i, n, e }: Snapshot['contacts'][number]): Row => ({ type: 'contact', id: i, title: n || e, line: e });
  const all = [...contacts.map(person), ...companies.map(account)];
  const texts: string[] = [];
  return (typed) => {
    const words = wordsTyped(withoutScheme(typed));
    if (!words.length) return companies.slice(0, firstAccounts).map(account);
    const isIn = (text: string): boolean => words.every((word) => text.includes(word));
    const [named, others]: [Row[], Row[]] = [[], []];
    for (let at = 0; at < all.length && named.length < mostRows; at += 1) {
      const { title, line } = all[at]!;
      if (isIn((texts[at] ??= findable(`${title} ${line}`)))) (isIn(findable(title)) ? named : others).push(all[at]!);
    }
    // The address of everybody at an account bears its name, and they would stand before it.
    return [...named, ...others].slice(0, mostRows);
  };
}

export function ago(time: string, now: number = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(time)) / 60_000);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  if (minutes < 24 * 60) return `${Math.floor(minutes / 60)}h ago`;
  const days = Math.floor(minutes / (24 * 60));
  if (days < 30) return `${days}d ago`;
  const [day, today] = [new Date(time), new Date(now)];
  const year = day.getFullYear() === today.getFullYear() ? undefined : 'numeric';
  return day.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year });
}
