import { _cfNorm, type ColumnFilter } from '../../shared/column-filter.ts';

/** The comparisons, by name in lists and by a sign where there is little room. */
export const operators: readonly { op: string; sign: string; name: string }[] = [
  { op: 'contains', sign: 'has', name: 'contains' },
  { op: 'eq', sign: '=', name: 'is' },
  { op: 'ne', sign: '≠', name: 'is not' },
  { op: 'starts', sign: 'a…', name: 'starts with' },
  { op: 'gt', sign: '>', name: 'more than, after' },
  { op: 'gte', sign: '≥', name: 'at least, from' },
  { op: 'lt', sign: '<', name: 'less than, before' },
  { op: 'lte', sign: '≤', name: 'at most, until' },
  { op: 'empty', sign: '∅', name: 'is empty' },
  { op: 'notempty', sign: '∃', name: 'is filled in' },
];

export function signOf(op: string): string {
  return operators.find((one) => one.op === op)?.sign ?? 'has';
}

/** Asks for no value. */
export function isValueless(op: string): boolean {
  return op === 'empty' || op === 'notempty';
}

/** A filter as one reads it: `Revenue ≥ 10M`, `Status is not replied`, `Industry: Dairy, Flowers`. */
export function filterWords(heading: string, filter: ColumnFilter): string {
  if (typeof filter === 'object' && 'vals' in filter)
    return `${heading}: ${[...filter.vals, ...(filter.blanks ? ['empty'] : [])].join(', ')}`;
  const { op, val } = _cfNorm(filter);
  const { sign, name } = operators.find((one) => one.op === op) ?? operators[0]!;
  return [heading, /^[<>≤≥]$/.test(sign) ? sign : name, isValueless(op) ? '' : val].join(' ').trim();
}
