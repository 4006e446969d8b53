import { _rowVal } from '#book/records/shared/cell-value.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { displayText } from './conditions.ts';
import type { Action } from './rule.ts';

/** One value that a sweep wants to change; `from` is what it saw there. */
export interface Change {
  et: string;
  id: string;
  field: string;
  from?: unknown;
  to?: unknown;
  name?: string;
  /** The new value is a guessed address. */
  guess?: boolean;
}

export const valueTransforms: readonly string[] = [
  'set',
  'fill_if_empty',
  'template',
  'ensure_prefix',
  'strip_prefix',
  'ensure_suffix',
  'strip_suffix',
];

/** A field in a value that is built from others; its name may have any letters and blanks. */
export const templateField: RegExp = /\{([^{}:]+)(:state)?\}/g;

/** Stands for a field without a value until the text around it is known. */
const missing = '\0';

/** A lead may have two names and no field that holds both. */
function valueIn(record: object, field: string): string {
  return displayText(_rowVal(record, field)).trim() || (/^name$/i.test(field) ? personName(record) : '');
}

/**
 * `{firstName}` is that field; `{personState:state}` writes a state's abbreviation out. An empty field takes its comma or
 * brackets with it, and a text whose fields are all empty is none.
 */
function fromTemplate(template: string, record: object): string {
  const found: string[] = [];
  const filled = template.replace(templateField, (_, field: string, asState?: string) => {
    const value = valueIn(record, field);
    found.push(value);
    return (asState && stateName(value)) || value || missing;
  });
  if (found.length && !found.some(Boolean)) return '';
  return filled
    .replaceAll(`(${missing})`, missing)
    .replace(/^(\0[\s,;/|&·–-]*)+|[\s,;/|&·–-]*\0/g, '')
    .trim();
}

/** An address has one scheme: "https://" takes the place of "http://". */
function withPrefix(prefix: string, text: string): string {
  return prefix + (prefix.endsWith('://') ? text.replace(/^[a-z][a-z\d+.-]*:\/\//i, '') : text);
}

/** What a `set_field` action makes of a record's value. An empty value gets no prefix or suffix. */
export function transformed({ field = '', transform, value = '', from, to = '' }: Action, record: object): string {
  const now = displayText(_rowVal(record, field));
  const [lower, affix] = [now.toLowerCase(), value.toLowerCase()];
  switch (transform || 'set') {
    case 'set':
      return value;
    case 'fill_if_empty':
      return now.trim() ? now : value;
    case 'template':
      return fromTemplate(value, record) || now;
    case 'ensure_prefix':
      return !now || lower.startsWith(affix) ? now : withPrefix(value, now);
    case 'ensure_suffix':
      return !now || lower.endsWith(affix) ? now : now + value;
    case 'strip_prefix':
      return lower.startsWith(affix) ? now.slice(value.length).trimStart() : now;
    case 'strip_suffix':
      return lower.endsWith(affix) ? now.slice(0, now.length - value.length).trimEnd() : now;
    case 'replace':
      return from && now.includes(from) ? now.replaceAll(from, () => to).trim() : now;
    default:
      return now;
  }
}

export function _fieldSweepWords(changes: readonly Change[]): string {
  const counts = [...Map.groupBy(changes, ({ field }) => field)].map(([field, all]) => `${all.length} × ${labelOf(field)}`);
  const examples = changes.slice(0, 3).map(({ name, from, to }) => `${name}: ${displayText(from) || '(empty)'} → ${displayText(to)}`);
  return changes.length ? `${counts.join(', ')} — e.g. ${examples.join('; ')}` : '';
}
