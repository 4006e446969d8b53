import { eachInSteps } from '#core/server/pause.ts';
import type { App } from '#core/server/app.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { eachNumber } from '#book/records/shared/phone-number.ts';
import { phoneFields } from '#outreach/texts/shared/phone.ts';
import type { Person } from './people.ts';

/** Shorter ones are also dates, amounts and the numbers of orders. */
const fewest = 8;

/** The digits of a line as people write it at home: without country code, leading zero and extension. */
function linesIn(written: unknown): string[] {
  return eachNumber(written).flatMap((one) => {
    const text = one.replace(/(?:ext\.?|x|#)\s*\d{1,6}\s*$/i, '').replace('(0)', '');
    const digits = text.replace(/\D/g, '');
    const isWhole = /^\s*(?:\+|00)/.test(text);
    const all = digits.replace(/^0+/, '');
    // Only a list of all countries would tell how long the code is.
    const lines = isWhole ? [all.slice(1), all.slice(2), all.slice(3)] : [all.replace(/^1(?=\d{10}$)/, '')];
    return lines.filter((line) => line.length >= fewest);
  });
}
const linesOf = (row: Fields): string[] => phoneFields.flatMap((field) => linesIn(row[field]));

/** The numbers that are theirs alone: a switchboard is their firm's, and stays in what others wrote. */
export async function ownLines({ store }: App, found: readonly Person[], all: readonly Person[]): Promise<string[]> {
  const own = new Set(found.flatMap(({ row }) => linesOf(row)));
  if (!own.size) return [];
  const ids = new Set(found.map(({ id }) => id));
  const spare = (row: Fields): void => {
    for (const line of linesOf(row)) own.delete(line);
  };
  await eachInSteps(all, ({ id, row }) => (ids.has(id) ? undefined : spare(row)));
  for (const table of ['company', 'partner'] as const)
    await store.eachLite(table, ['companyPhone', 'phone'], (row) => spare({ phone: row.companyPhone, workPhone: row.phone }));
  return [...own];
}

const between = String.raw`[\s().\/\u2010-\u2015-]{0,3}`;
export const spaced = (line: string): string => [...line].join(between);
/** The number with what may stand before it. */
export const wholeNumber = (lines: string): string =>
  String.raw`(?<![\p{L}\p{N}])(?:(?:\+|00)\d{1,3}${between})?(?:\(?0\)?${between}|1${between})?\(?(?:${lines})(?!\p{N})`;
