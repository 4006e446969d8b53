import type { LinkEntry } from '../../shared/link-routes.ts';
import { _edtDef } from '../types.ts';

const words: { readonly [type: string]: string } = {
  company: 'Companies', contact: 'Contacts', opportunity: 'Opportunities', lead: 'Leads', product: 'Products', document: 'Documents', contract: 'Contracts', event: 'Events',
};
/** The definitions that the import screen read, where the others are not known yet. */
const elsewhere = window as unknown as { _uploadCustomDefs?: { [type: string]: { label?: string } } };

/** What the linked records of a type are headed with. */
export function groupLabel(type: string): string {
  if (Object.hasOwn(words, type)) return words[type] ?? type;
  const label = _edtDef(type)?.label || elsewhere._uploadCustomDefs?.[type]?.label;
  if (label && label !== type) return label;
  const own = type.replaceAll('_', ' ');
  return `${own.charAt(0).toUpperCase()}${own.slice(1)}${/s$/i.test(own) ? '' : 's'}`;
}

let shown = new Map<string, LinkEntry[]>();

/** Puts a record's links in their groups: the built-in types first, then the others by their name. */
export function groupLinks(links: readonly LinkEntry[]): Map<string, LinkEntry[]> {
  const order = Object.keys(words);
  const place = (type: string): string => (order.includes(type) ? `0${order.indexOf(type)}` : `1${groupLabel(type)}`);
  shown = new Map([...Map.groupBy(links, ({ entityType }) => entityType)].toSorted(([a], [b]) => place(a).localeCompare(place(b))));
  return shown;
}

/** The records of a type on the card that was drawn last. */
export function groupsOf(type: string): LinkEntry[] | undefined {
  return shown.get(type);
}
