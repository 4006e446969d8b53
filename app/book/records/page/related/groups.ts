import type { LinkEntry } from '../../shared/link-routes.ts';
import { listLabel } from '../types.ts';

/** The built-in types, whose groups come first. */
const order = ['company', 'contact', 'opportunity', 'lead', 'product', 'document', 'contract', 'event'];

let shown = new Map<string, LinkEntry[]>();

/** Puts a record's links in their groups: the built-in types first, then the others by their name. */
export function groupLinks(links: readonly LinkEntry[]): Map<string, LinkEntry[]> {
  const place = (type: string): string => (order.includes(type) ? `0${order.indexOf(type)}` : `1${listLabel(type)}`);
  shown = new Map([...Map.groupBy(links, ({ entityType }) => entityType)].toSorted(([a], [b]) => place(a).localeCompare(place(b))));
  return shown;
}

/** The records of a type on the card that was drawn last. */
export function groupsOf(type: string): LinkEntry[] | undefined {
  return shown.get(type);
}
