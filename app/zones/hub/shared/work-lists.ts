import { readAmount } from '#book/records/shared/field-format.ts';
import { cut, firstOf } from './cut.ts';

const listNames = ['current', 'previous', 'pipeline', 'won', 'lost'] as const;
const lengths = { cid: 48, account: 120, note: 60, deal: 120, stage: 40, closeDate: 10, at: 30 };
const mostRows = 60;

type Given = { readonly [field: string]: unknown };
type Row = Record<keyof typeof lengths, string> & { amount: number };

function rowOf(row: Given): Row {
  const texts = Object.entries(lengths).map(([field, most]) => [field, cut(row[field], most)]);
  return { ...Object.fromEntries(texts), amount: readAmount(row['amount']) ?? 0 } as Row;
}

/** A Work Zone's lists of accounts and deals, as they are published. */
export function lists(work: { lists?: unknown } | undefined): Record<(typeof listNames)[number], Row[]> {
  const given = Object(work?.lists) as Record<string, Given[] | undefined>;
  const trimmed = listNames.map((name) => [
    name,
    firstOf(given[name], mostRows)
      .map(rowOf)
      .filter(({ account }) => account),
  ]);
  return Object.fromEntries(trimmed) as ReturnType<typeof lists>;
}
