/** Tables copied from a sheet, a page or an AI's answer. */
import { _parseCsvBuffer } from '#core/server/csv.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { _listShape, type ListShape } from '#book/imports/shared/list-shape.ts';
import { peopleRows } from '#book/imports/shared/people-rows.ts';
import type { Captured, CapturedContact } from '../../shared/capture.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { withoutEnds } from '../../shared/selection.ts';
import { workDomain } from './whose-address.ts';
import { companiesOf } from './firms.ts';

const dashes = /^\s*\|?\s*:?-{2,}:?\s*(?:\|\s*:?-{2,}:?\s*)+\|?\s*$/;

/** A table as AI models write it: strokes between the cells, dashes below the headings, and often a sentence before. */
function strokedTable(lines: readonly string[]): { headers: string[]; rows: string[][] } | undefined {
  const at = lines.findIndex((line) => dashes.test(line));
  const below = lines.slice(at + 1);
  const end = below.findIndex((line) => !line.includes('|'));
  const filled = end < 0 ? below : below.slice(0, end);
  if (at < 1 || lines.filter((line) => line.trim()).length > 2 * (filled.length + 2)) return undefined;
  const cells = (line: string): string[] =>
    line
      .replace(/^\s*\||\|\s*$/g, '')
      .split('|')
      .map((cell) =>
        cell
          .replace(/\*\*|`/g, '')
          .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
          .trim(),
      );
  return { headers: cells(lines[at - 1]!), rows: filled.map(cells) };
}

/** A sheet's title stands alone above its headings, mostly with an empty line between. */
function withoutTitle(lines: readonly string[]): readonly string[] {
  const headings = lines.findIndex((line) => line.split('\t').filter((cell) => cell.trim()).length > 1);
  return headings > 0 && headings <= 3 ? lines.slice(headings) : lines;
}

/** The table of people or companies that a text is, copied from a sheet or a page; null for any other text. */
export function tableIn(text: string): ListShape | null {
  const lines = withoutTitle(withoutEnds(text).split(/\r?\n/));
  const stroked = strokedTable(lines);
  if (stroked) return _listShape(stroked);
  const isTable = /[\t,;]/.test(lines[0]!);
  // In a single column, a comma is part of the name.
  const [headers = [], ...rows] = isTable ? [] : lines.map((line) => [line.trim()]);
  return _listShape(isTable ? _parseCsvBuffer(new TextEncoder().encode(lines.join('\n')), Infinity) : { headers, rows });
}

/** A table copied from a sheet or a page. */
export function fromTable(text: string): Captured | null {
  const shape = tableIn(text);
  if (!shape) return null;
  const rows = peopleRows(shape);
  const contacts = shape.people ? rows.map(personOf) : [];
  const named = rows.map(({ company = '', companyUrl = '', email = '' }) => ({
    name: company,
    domain: websiteOf({ url: companyUrl }) || workDomain(email),
  }));
  return { companies: companiesOf(named), contacts, notes: [], events: [] };
}

function personOf({
  firstName = '',
  lastName = '',
  name = '',
  email = '',
  phone = '',
  mobile = '',
  jobTitle = '',
  company = '',
  unsubscribed = '',
}: {
  [field: string]: string;
}): CapturedContact {
  const given = { name: `${firstName} ${lastName}`.trim() || name || email, email, phone, mobile, jobTitle, company, unsubscribed };
  return { ...onlyFilled(given), name: given.name };
}
