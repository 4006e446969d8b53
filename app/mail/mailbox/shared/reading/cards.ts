import { _ebNameBefore, titleCase } from './names.ts';

/** The head of an earlier message in the history that the app adds to its own mails. */
export interface Card {
  who: string;
  date: string;
}
/** One that a mail program has broken over several lines; `end` is the last of them. */
export interface LongCard extends Card {
  end: number;
}

const separator = '[\u00b7\u2022\u2027\u30fb*]';
const date = String.raw`\d{4}-\d{2}-\d{2}(?:[ T]\d{1,2}:\d{2})?`;
const label = '[A-Za-z0-9.-]{0,40}';
const words = (between: string): string => String.raw`${titleCase}(?:${between}${titleCase}){0,3}`;

const oneLine = new RegExp(`^(.+)${separator}\\s*(${date})$`, 'u');
const senderFirst = new RegExp(`^${words('\\s+')}(?![\\p{L}])`, 'u');
const sender = new RegExp(`^${words('\\s+')}$`, 'u');
const senderAnyOrder = new RegExp(`^${words(',?\\s+')}$`, 'u');
const labelAndDate = new RegExp(`^${label}\\s*${separator}\\s*(${date})$`, 'u');
const labelAlone = new RegExp(`^${label}\\s*${separator}$`, 'u');
const dateAlone = new RegExp(`^${date}$`);
const status = /\s+(?:Sent|Received|Draft|Reply|Replied|Forwarded|Fwd|Inbox|Outbox)$/i;

/** A line that is longer than any card; it is not looked at. */
const longestLine = 500;
const textAt = (lines: readonly string[], at: number): string => lines[at]?.trim() ?? '';

export function _ebZvCard(line: string): Card | undefined {
  const text = line.trim();
  const [, left = '', at] = (text.length < longestLine && oneLine.exec(text)) || [];
  const name = left.trim();
  return name && at ? { who: (senderFirst.exec(name)?.[0] ?? name).replace(status, ''), date: at } : undefined;
}

/** The sender of a card's first line, which may go on with an arrow and the recipients. */
function headOf(line: string, shape: RegExp): string | undefined {
  const head = line.split('\u2192')[0]!.trim();
  return !line.includes('\u00b7') && head.length <= 60 && shape.test(head) ? head.replace(status, '') : undefined;
}

/** The next line with text, with at most `blanks` empty ones before it. */
function nextLine(lines: readonly string[], after: number, blanks = 3): number {
  let at = after + 1;
  while (at < lines.length && at - after <= blanks && !textAt(lines, at)) at += 1;
  return at;
}

export function _ebZvCard2(lines: readonly string[], start: number): LongCard | undefined {
  const who = headOf(textAt(lines, start), sender);
  const end = nextLine(lines, start, 2);
  const at = who === undefined ? undefined : labelAndDate.exec(textAt(lines, end))?.[1];
  return who && at ? { who, date: at, end } : undefined;
}

export function _ebZvCard3(lines: readonly string[], start: number): LongCard | undefined {
  const first = textAt(lines, start);
  const head = headOf(first, senderAnyOrder);
  if (!head) return undefined;
  let middle = nextLine(lines, start);
  const hasRecipients = first.includes('\u2192') && !labelAlone.test(textAt(lines, middle));
  if (hasRecipients) middle = nextLine(lines, middle);
  const end = nextLine(lines, middle);
  const at = textAt(lines, end);
  return labelAlone.test(textAt(lines, middle)) && dateAlone.test(at) ? { who: _ebNameBefore(head) || head, date: at, end } : undefined;
}
