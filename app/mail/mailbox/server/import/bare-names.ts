const half = '[^"<>@,;:]{1,40}';
const bareName = new RegExp(`(?<=^|[,;])(\\s*)(${half}),(${half})(?=<[^<>@]+@)`, 'g');
const isOneWord = (part: string): boolean => /^\s*[^\s([]+\s*(?:[([]|$)/.test(part);

/**
 * Outlook writes out "Lee, Ann <ann@…>" without the quotes that keep its comma from parting two people, as it does in
 * "Bo Kim, Ann Lee <ann@…>".
 */
export function withNamesQuoted(line: string): string {
  return line.replace(bareName, (all, space: string, last: string, first: string) =>
    last.trim() && first.trim() && (isOneWord(last) || isOneWord(first)) ? `${space}"${last},${first.trimEnd()}" ` : all,
  );
}
