import { unaccented } from '#core/shared/searched.ts';
import { instantOf } from './calendar-day.ts';
import { cellText } from './cell-value.ts';

/** `12,5` has no thousands, and stays the text that it is. */
const numeric = /^[-+]?(?:\d{1,3}(?:,\d{2,3})*,\d{3}|\d*)(?:\.\d*)?$/;

/** Whether a value is nothing but a number, thousands commas included: a date, a percentage or a version is not. */
export function _etIsNumeric(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value);
  return typeof value === 'string' && numeric.test(value.trim()) && /\d/.test(value);
}

/** Where a cell stands in its column, names without regard to accents: Öl is among the O. Made once a cell, so that comparing two costs nothing. */
export interface Place {
  kind: 0 | 1 | 2 | 3;
  value: number | string;
}
const number = 0;
const blank = 1;
const date = 2;
const text = 3;

export function placeOf(value: unknown): Place {
  if (_etIsNumeric(value)) return { kind: number, value: Number(String(value).replaceAll(',', '')) };
  const shown = cellText(value).trim();
  if (!shown) return { kind: blank, value: '' };
  const instant = instantOf(shown);
  return Number.isNaN(instant) ? { kind: text, value: unaccented(shown) } : { kind: date, value: instant };
}

/** Numbers come first in both directions; blank cells, dates and texts follow in this order, or in the reverse. */
export function comparePlaces(a: Place, b: Place, descending = false): number {
  if (a.kind !== b.kind && (a.kind === number || b.kind === number)) return a.kind - b.kind;
  const order = a.kind - b.kind || (a.value < b.value ? -1 : a.value > b.value ? 1 : 0);
  return descending ? -order : order;
}
