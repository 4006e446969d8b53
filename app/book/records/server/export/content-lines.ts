import { safeFileName } from '#core/server/file-names.ts';

/** A file made from a record, ready to leave the app. */
export interface BuiltFile {
  text: string;
  filename: string;
  mime: 'text/vcard' | 'text/calendar';
}

/** A text value as vCard 3.0 and iCalendar write it. */
export function escapeText(text: string): string {
  return text.replace(/[\\;,]/g, '\\$&').replace(/\r\n|\r|\n/g, '\\n');
}

/** Ends each line as both standards ask, and folds those of more than 75 octets without cutting a character. */
export function contentLines(lines: readonly string[]): string {
  return lines.map((line) => `${fold(line)}\r\n`).join('');
}

const longestLine = 75;

function fold(line: string): string {
  let folded = '';
  let octets = 0;
  for (const character of line) {
    const size = Buffer.byteLength(character);
    if (octets + size > longestLine) {
      folded += '\r\n ';
      octets = 1;
    }
    folded += character;
    octets += size;
  }
  return folded;
}

export function fileName(name: string, instead: string, ending: '.vcf' | '.ics'): string {
  return (safeFileName(name, 80) || instead) + ending;
}

/** The shell opens this address on the record. */
export function openAddress(type: string, id: string): string {
  return `zovira://open/${type}/${encodeURIComponent(id)}`;
}

export const product = 'PRODID:-//zovira//Quorvel//EN';
