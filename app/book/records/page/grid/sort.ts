import type { AnyRecord } from '#core/shared/records.ts';
import { scoresOf, type Audit } from '#book/companies/shared/analysis.ts';
import { _etRowVal, _rowVal } from '../../shared/cell-value.ts';
import { sizeIn } from '../../shared/typed-field.ts';
import { _seqStatusForRow } from '../cells/sequence-status.ts';
import { inOrder, ranksOf } from '../rows/ranks.ts';
import { _entityRenderOpts, _entitySort } from './state.ts';

function meanScore(audits: Audit | null): number | '' {
  const scores = [audits?.mobile, audits?.desktop].flatMap((card) => scoresOf(card).performance ?? []);
  return scores.length ? scores.reduce((sum, score) => sum + score, 0) / scores.length : '';
}

/** Where the families of sequence states stand, by how their labels begin. */
const ranks: readonly (readonly [begins: RegExp, rank: number])[] = [
  [/^active:/, 1],
  [/^replied/, 2],
  [/^call booked/, 3],
  [/^(paused|inactive|unenrolled)/, 4],
  [/^(opt|undeliverable|bounced)/, 6],
  [/^not enrolled/, 9],
];

function sequencePlace(row: AnyRecord): string {
  const label = _seqStatusForRow(row).label.toLowerCase();
  return `${ranks.find(([begins]) => begins.test(label))?.[1] ?? 5}_${label}`;
}

/** What a row is sorted by in a column. */
export function _etSortVal(type: string, row: AnyRecord, field: string): unknown {
  if (type === 'company' && field.toLowerCase() === 'lighthouse') {
    const value = _rowVal(row, field);
    if (value && typeof value === 'object') return meanScore(value);
  }
  if (type === 'contact' && field === 'status') return sequencePlace(row);
  return _entityRenderOpts[type]?.says?.[field]?.(row) || sizeIn(field, _etRowVal(row, field));
}

/** The rows in the order that the user chose for the type's grid; as they are where none is chosen. */
export function sortedRows(type: string, rows: AnyRecord[]): AnyRecord[] {
  const sort = _entitySort[type];
  if (!sort) return rows;
  const places = inOrder(
    ranksOf(rows, (row) => _etSortVal(type, row, sort.field)),
    sort.dir === 'desc',
  );
  return Array.from(places, (at) => rows[at]!);
}
