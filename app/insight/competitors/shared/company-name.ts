/** Whether a word can name a competitor, and whether two such names are one. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { _coNameCanon, withoutLegalForm } from '#book/companies/shared/company-name.ts';
import { namesNobody } from '#book/deals/shared/competition.ts';

/** Lower-case letters and digits, in every script, without accents and without the legal form. */
export const nameKey = (name: string): string => _coNameCanon(name).replace(/[^\p{L}\p{M}\p{N}]+/gu, '');

/** What people write where they name nobody, or what is no firm. */
const generic = new Set(
  `company companies vendor vendors competitor competitors competition solution solutions provider providers platform software system
  systems tool tools product products service services inhouse internal statusquo donothing nothing nobody nodecision spreadsheet
  spreadsheets excel homegrown other others them they us we it the crm erp ai monday tuesday wednesday thursday friday saturday sunday
  january february march april may june july august september october november december q1 q2 q3 q4 budget price pricing quote`.split(
    /\s+/,
  ),
);
export const genericName = (name: string): boolean => generic.has(nameKey(name));

const vague =
  /\b(?:incumbent|unknown|tbd|none|n\/a|indicating|potential|considering|evaluating|possibly|maybe|various|several|multiple|etc)\b/i;
const counted = /\b(?:vendors?|others?|competitors?|options?|platforms?|unknown|tbd|n\/a|na)\b/i;

/** Whether a piece of text reads as a name, and not as a phrase. */
export function nameLike(piece: string): boolean {
  const name = withoutLegalForm(piece, 1);
  const words = name.split(/\s+/);
  if (name.length < 2 || name.length > 40 || words.length > 4) return false;
  if ((/\d/.test(piece) && counted.test(piece)) || vague.test(piece)) return false;
  return words.length < 3 || words.filter((word) => /^\p{Ll}/u.test(word)).length < 2;
}

const heading = new RegExp(
  rawLines`
    ^(?:(?:main|other|known|current|existing) )?
    (?:competitors?|competition|incumbents?|rivals?|alternatives?|providers?|suppliers?|vendors?)(?: is| are)?:\s*
  `,
  'i',
);
const legalForm = /^(?:inc|llc|ltd|limited|corp|co|plc|gmbh|ag|kg|sa|srl|bv)$/i;
/** Words that begin a remark on a firm; a name would be capital there. */
const remark = /^(?:a|an|the|on|in|at|by|for|with|from|to|but|is|are|was|has|have|due|no|not|very|too|more|less|their|our|they|we|also)\b/;

/** The firms that the text on a deal's competition names: `- Varden (on price)` is Varden. */
export function firmsIn(text: string): string[] {
  if (!text) return [];
  const lines = text
    .replace(/\([^)]*\)/g, ' ')
    .split(/[\n;]/)
    .map((line) => line.replace(/^(?:[\s*•–—-]|\d{1,2}[.)]\s)+/, '').replace(/[\s.]+$/, ''))
    .filter((line) => !namesNobody(line));
  const names = lines
    // What stands behind a colon or a dash tells about the firm.
    .map((line) => line.replace(heading, '').replace(/(?::| [-–—]) .*$/, ''))
    .flatMap((line) => line.split(/[,|]|\/(?!\d)|(?:^|\s+)(?:and|vs\.?)\s+/i))
    .map((name) => name.replace(/^[\s,:-]+|[\s,:.?!-]+$/g, ''));
  return [...new Set(names)].filter((name) => nameLike(name) && !remark.test(name) && !legalForm.test(name) && !namesNobody(name));
}

/** How many letters must be put in, left out, changed or swapped with their neighbour to make one text the other. */
function distance(a: string, b: string): number {
  const rows: number[][] = [Array.from({ length: b.length + 1 }, (_, at) => at)];
  for (let i = 1; i <= a.length; i++) {
    const row = [i];
    for (let j = 1; j <= b.length; j++) {
      const isSame = a[i - 1] === b[j - 1];
      const isSwapped = i > 1 && j > 1 && a[i - 1] === b[j - 2] && a[i - 2] === b[j - 1];
      const ways = [rows[i - 1]![j]! + 1, row[j - 1]! + 1, rows[i - 1]![j - 1]! + (isSame ? 0 : 1)];
      row.push(Math.min(...ways, isSwapped ? rows[i - 2]![j - 2]! + 1 : Infinity));
    }
    rows.push(row);
  }
  return rows[a.length]![b.length]!;
}

/** Whether a name is likely a misspelling of one on file. */
export function closeTo(onFile: string, other: string): boolean {
  const [a, b] = [nameKey(onFile), nameKey(other)];
  if (!a || !b || a === b) return a !== '' && a === b;
  if (Math.min(a.length, b.length) < 5 || Math.abs(a.length - b.length) > 2) return false;
  return distance(a, b) <= (a.length >= 8 ? 2 : 1);
}
