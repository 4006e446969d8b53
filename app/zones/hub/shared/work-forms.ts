// How a Work Zone's page spreads what is too long for one field of a form. The filing joins by the same rules.

type Fields = Record<string, string>;

/** What every service of a zone keeps of one field. */
const fieldLength = 1000;
const fieldsForText = 20;
export const longestPaste: number = fieldsForText * (fieldLength - 2);
/** What a page calls a reader whom it doesn't know. */
export const someReader = 'A reader';
export const mostBulkIds = 400;
/** In one list of target accounts. */
export const mostListedNames = 400;
const planPieces = 9;
const mostPlanParts = 6;

function piecesOf(text: string, length: number): string[] {
  const pieces: string[] = [];
  for (let at = 0; at < text.length;) {
    // The two halves of one character stay together.
    const end = at + length - Number(/[\uD800-\uDBFF]/.test(text.charAt(at + length - 1)));
    pieces.push(text.slice(at, end));
    at = end;
  }
  return pieces;
}

/** As few texts as hold these entries whole. */
function packed(entries: readonly string[], between: string): string[] {
  const texts: string[] = [];
  for (const entry of entries) {
    const last = texts.at(-1);
    if (last && last.length + between.length + entry.length <= fieldLength) texts[texts.length - 1] = last + between + entry;
    else texts.push(entry);
  }
  return texts;
}

function numbered(prefix: string, values: readonly string[]): Fields {
  return Object.fromEntries(values.map((value, at) => [prefix + at, value]));
}

function valuesOf(prefix: string, fields: Fields): string[] {
  return Array.from({ length: 100 }, (_, at) => fields[prefix + at] ?? '').filter(Boolean);
}

/** Of `wz_bulk`. */
export function idFields(ids: readonly string[]): Fields {
  return numbered('ids', packed(ids, ','));
}

/** Of `wz_paste`. Each piece stands between bars, for the services trim a field. */
export function pasteFields(text: string): Fields {
  return numbered(
    't',
    piecesOf(text, fieldLength - 2).map((piece) => `|${piece}|`),
  );
}
export function pastedText(fields: Fields): string {
  return valuesOf('t', fields)
    .map((piece) => piece.slice(1, -1))
    .join('');
}

/** Of `wz_target_list`: the fields of each of its forms. */
export function nameParts(names: readonly string[]): Fields[] {
  const texts = packed(
    names.map((name) => name.slice(0, 120)),
    '\n',
  );
  const count = Math.ceil(texts.length / fieldsForText);
  return Array.from({ length: count }, (_, at) => ({
    part: `${at}/${count}`,
    ...numbered('n', texts.slice(at * fieldsForText, (at + 1) * fieldsForText)),
  }));
}
export function listedNames(fields: Fields): string[] {
  return valuesOf('n', fields).flatMap((text) => text.split('\n'));
}

/** Of `wz_plan`: the fields of each of its forms; none for a plan that is too long. */
export function planParts(plan: string): Fields[] {
  const bytes = Array.from(new TextEncoder().encode(plan), (byte) => String.fromCharCode(byte));
  const parts = piecesOf(btoa(bytes.join('')), planPieces * fieldLength);
  if (parts.length > mostPlanParts) return [];
  return parts.map((part, at) => ({ part: `${at}/${parts.length}`, ...numbered('c', piecesOf(part, fieldLength)) }));
}

/**
 * Of `wz_win` and `wz_about`: a text of up to 850 characters, parted between words. The services trim a field and the filing joins
 * by blanks, so a part ends at a line break only where no blank is near.
 */
export function inThree(prefix: string, text: string): Fields {
  const pieces = text.replace(/[^\S\n]+/g, ' ').match(/\S[^]{283,299}(?= |$)|\S[^]{0,299}(?=\s|$)|\S{300}/g) ?? [];
  return Object.fromEntries([1, 2, 3].map((at) => [prefix + at, pieces[at - 1] ?? '']));
}
export function joinedThree(prefix: string, fields: Fields): string {
  return [1, 2, 3].flatMap((part) => fields[prefix + part]?.slice(0, 300).trim() || []).join(' ');
}
