/** The numbers that a zone's reader types to have a deal priced. A save sends what the form holds, and the names it cleared. */
import { counted } from '#core/shared/counted.ts';
import { xmlText as escaped } from '#core/shared/xml-text.ts';
import { text } from '#book/records/shared/first-text.ts';
import { mostQuoteFields } from '#zones/hub/shared/quote-fields.ts';

export const MAX_FIELDS: number = mostQuoteFields;
/** A question that stands twice goes by its heading as well. */
export const longestName = 130;
const longestValue = 500;

export type PricingNumbers = { readonly [name: string]: string };

const nameOf = (name: unknown): string => text(name).slice(0, longestName).trim();

function entriesOf(map: unknown): [string, unknown][] {
  return map && typeof map === 'object' && !Array.isArray(map) ? Object.entries(map) : [];
}

/** A save's fields as they may be kept: each with a name and a value, both short texts. */
export function sent(raw: unknown): PricingNumbers {
  const fields = entriesOf(raw).map(([name, value]) => [nameOf(name), text(value).slice(0, longestValue)] as const);
  return Object.fromEntries(fields.filter(([name, value]) => name && value).slice(0, MAX_FIELDS));
}

export interface Merged {
  /** The zone's new set. */
  fields: PricingNumbers;
  sent: PricingNumbers;
  /** The names that this save added or changed. */
  diff: string[];
  cleared: string[];
  added: number;
  changed: number;
  removed: number;
  /** Older names that found no room. */
  dropped: number;
  count: number;
}

/** Folds one save into the numbers that the zone holds. A value that is sent wins over its clearing. */
export function merge(prev: unknown, raw: unknown, clearedNames: unknown): Merged {
  const now = new Map(Object.entries(sent(raw)));
  const before = new Map(entriesOf(prev).map(([name, value]) => [name, String(value ?? '')]));
  const cleared = [...new Set((Array.isArray(clearedNames) ? clearedNames : []).map(nameOf))].filter((name) => name && !now.has(name));
  const kept = new Map([...before].filter(([name, value]) => value.trim() && !cleared.includes(name)));
  const diff = [...now].filter(([name, value]) => kept.get(name) !== value).map(([name]) => name);
  const added = diff.filter((name) => !kept.has(name)).length;
  const all = new Map([...kept, ...now]);
  const fields = all.size > MAX_FIELDS ? [...new Map([...now, ...all])].slice(0, MAX_FIELDS) : [...all];
  return {
    fields: Object.fromEntries(fields),
    sent: Object.fromEntries(now),
    diff,
    cleared,
    added,
    changed: diff.length - added,
    removed: cleared.filter((name) => before.has(name)).length,
    dropped: all.size - fields.length,
    count: fields.length,
  };
}

export interface SavedNotice {
  /** Who saved, and the zone's title and address. */
  name?: string;
  title?: string;
  url: string;
  fields: PricingNumbers;
  changedKeys: readonly string[];
  /** Ready HTML. */
  button?: string;
  foot?: string;
  footText?: string;
}

/** Tells a zone's owner that a reader saved numbers and has not asked for a quote yet. */
export function savedMail(notice: SavedNotice): { subject: string; html: string; text: string } {
  const { fields, changedKeys, url, button = '', foot = '', footText = '' } = notice;
  const [who, title] = [notice.name || 'A buyer', notice.title || 'your Zone'];
  const numbers = Object.entries(fields).map(([name, value]) => ({ name, value, isNew: changedKeys.includes(name) }));
  const cell = 'padding:6px 0;border-top:1px solid #e5e7eb';
  const rows = numbers.map(
    ({ name, value, isNew }) =>
      `<tr><td style="${cell};color:#6b7280">${escaped(name)}${isNew ? ' <span style="font-size:11px;color:#15803d">new</span>' : ''}</td><td style="${cell};text-align:right"><b>${escaped(value)}</b></td></tr>`,
  );
  const html = `<div style="max-width:560px;margin:0 auto;padding:24px;border:1px solid #e5e7eb;border-radius:12px;font:14px/1.5 Helvetica,Arial,sans-serif;color:#111827">
<div style="font-size:11px;font-weight:700;letter-spacing:.06em;text-transform:uppercase;color:#2563eb">Pricing numbers saved</div>
<h2 style="margin:4px 0 8px;font-size:20px">${escaped(who)} saved ${counted(numbers.filter(({ isNew }) => isNew).length, 'pricing number')}</h2>
<p>In <b>${escaped(title)}</b>. They have not asked for a quote yet; these are all the numbers the zone now holds.</p>
<table style="width:100%;border-collapse:collapse">${rows.join('')}</table>${button}${foot}</div>`;
  const lines = numbers.map(({ name, value, isNew }) => `  ${name}: ${value}${isNew ? '  (new)' : ''}`);
  return {
    subject: `Pricing numbers saved in ${title}`,
    html,
    text: [`${who} saved pricing numbers in ${title} (no quote requested yet):`, '', ...lines, '', `Open the Zone: ${url}${footText}`].join(
      '\n',
    ),
  };
}
