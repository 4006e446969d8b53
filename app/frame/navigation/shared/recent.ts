import type { Mode } from './nav-item.ts';
import { capitalised } from './page-label.ts';

/** A record or page that was visited. */
export interface RecentEntry {
  /** The record type, or `panel` for a page. */
  type: string;
  id: string;
  label: string;
  sub?: string | undefined;
  icon?: string | undefined;
  /** What the record type is called. */
  entityLabel?: string | undefined;
  companyId?: string | undefined;
  contactId?: string | undefined;
  ts?: number;
  /** The mode in which it was opened, of a record that stands on one side; none for one that was opened in both. */
  side?: Mode | undefined;
  [extra: string]: unknown;
}
/** What the list must know of a record type that users define. */
export interface TypeName {
  label?: string | undefined;
  icon?: string | undefined;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    recentViewedMax: number;
  }
}

export const mostKept = 20;

/** Pages that hold the list itself. */
export const _RV_NOT_PAGES: ReadonlySet<string> = new Set(['summary', 'home']);

function isUntracked(entry: RecentEntry): boolean {
  return entry.type === 'panel' && _RV_NOT_PAGES.has(entry.id);
}

/** The list after a visit, newest first. A page is known by its id; a record that was renamed stands there under both names. */
export function visited(list: RecentEntry[], entry: RecentEntry, now: number): RecentEntry[] {
  if (!entry.label || isUntracked(entry)) return list;
  const same = (other: RecentEntry): boolean =>
    other.type === entry.type && String(other.id) === String(entry.id) && (entry.type === 'panel' || other.label === entry.label);
  const before = list.find(same);
  const side = before && before.side !== entry.side ? undefined : entry.side;
  return [{ ...entry, ts: now, side }, ...list.filter((other) => !same(other))].slice(0, mostKept);
}

/** The list without the records that are gone, and without what belonged to them. With the page of a type go its records. */
export function pruned(list: RecentEntry[], type: string, ids: unknown): RecentEntry[] {
  const gone = new Set([ids].flat().filter(Boolean).map(String));
  const isGone = (entry: RecentEntry): boolean =>
    entry.type === type
      ? [entry.id, entry.companyId, entry.contactId].some((id) => gone.has(String(id ?? '')))
      : type === 'panel' && gone.has(`custom:${entry.type}`);
  return list.filter((entry) => !isGone(entry));
}

function isTypePage(entry: RecentEntry): boolean {
  return entry.type === 'panel' && String(entry.id).startsWith('custom:');
}

/** Whether a page stands there under its type's key, as it does when it was visited before the type was known. */
function isRaw({ id, label }: RecentEntry): boolean {
  return !label || label.toLowerCase() === id.slice(7).toLowerCase();
}

/** The list with one entry for each page of a user's record type, under the type's name where it is known. */
export function withoutGhosts(list: (RecentEntry | null)[], typeOf: (key: string) => TypeName | undefined): RecentEntry[] {
  const entries = list
    .filter((entry) => entry !== null)
    .map((entry) => {
      const type = isTypePage(entry) && isRaw(entry) ? typeOf(entry.id.slice(7)) : undefined;
      return type?.label ? { ...entry, label: type.label, icon: entry.icon || type.icon } : entry;
    });
  const kept = new Map<string, RecentEntry>();
  for (const entry of entries.filter(isTypePage)) {
    const other = kept.get(entry.id);
    if (!other || (isRaw(other) && !isRaw(entry))) kept.set(entry.id, entry);
  }
  return entries.filter((entry) => !isUntracked(entry) && (!isTypePage(entry) || kept.get(entry.id) === entry));
}

/** A page's name for the list when nothing else names it. */
export function pageName(id: string): string {
  return id.startsWith('custom:') ? capitalised(id.slice(7)) : capitalised(id.replace(/[-_]+/g, ' '));
}
