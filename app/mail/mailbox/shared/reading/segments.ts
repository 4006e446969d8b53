import { _ebBoundaryAt, _ebParseHeaderWho, type QuotedSender } from './boundary.ts';
import { _fixMojibake } from './mojibake.ts';
import { withoutPadding } from './padding.ts';
import { signOff } from './signature.ts';

/** One message of a thread, as a mail's text holds it. */
export interface Segment extends QuotedSender {
  text: string;
  /** A signature was left out. */
  cut?: true;
}

/** A stored body as it should be read: repaired, without padding, its quoted lines without their marks. */
function cleanBody(body: string): string {
  return (
    withoutPadding(_fixMojibake(body))
      .replace(/\r\n?/g, '\n')
      .replace(/^(?:> ?)+/gm, '')
      // Mail programs break the line that introduces a quote.
      .replace(/^(On [^\n]{5,150})\n(?:([^\n]{0,150}@[^\n]{0,150})\n)?([^\n]{0,100}wrote:)$/gm, '$1 $2 $3')
  );
}

const longestSignature = 40;
/** Ends a letter, or is all of it. */
const thanks = /^\s*(?:many )?(?:thanks|thank you|thx)\b/i;

/** The text without its sign-off and signature; empty when nothing else is there. */
export function _ebStripSignature(text: string): string {
  const lines = text.split('\n');
  const isSignOff = (line: string, at: number): boolean =>
    lines.length - at <= longestSignature && signOff.test(line) && lines.slice(at + 1).every(isOfSignature);
  const end = lines.findIndex((line, at) => /^-- ?$/.test(line) || isSignOff(line, at));
  if (end < 0) return text.trim();
  return lines.slice(0, end).join('\n').trim() || (thanks.test(lines[end]!) ? lines[end]!.trim() : '');
}

/** A letter may begin with "Thanks!" and go on in sentences. */
function isOfSignature(line: string): boolean {
  return line.length <= 120 && !(/[.!?]\s*$/.test(line) && line.trim().split(/\s+/).length > 4);
}

/** Above the list of people that the app adds to its own mails. */
const peopleHeading = /^\s*people on this email\s*$/i;

/** A mail's text cut into the messages of its thread, the newest first; the first holds the sender's own words. */
export function _emailThreadSegments(body: string, who = '', date = '', email = ''): Segment[] {
  const lines = cleanBody(body).split('\n');
  const segments: Segment[] = [];
  let sender: QuotedSender = { who, date, email };
  let start = 0;
  let isMessage = true;
  const close = (end: number): void => {
    if (!isMessage) return;
    const whole = lines.slice(start, end).join('\n').trim();
    const text = _ebStripSignature(whole);
    if (text || !segments.length) segments.push({ ...sender, text, ...(text !== whole && { cut: true as const }) });
  };
  for (let at = 0; at < lines.length; at += 1) {
    const boundary = _ebBoundaryAt(lines, at);
    if (!boundary) continue;
    close(at);
    isMessage = !peopleHeading.test(lines[at]!);
    sender = _ebParseHeaderWho(lines, at);
    start = boundary.contentStart;
    at = Math.max(at, start - 1);
  }
  close(lines.length);
  return segments;
}

const beginning = 140;

/** How a mail begins, on one line: what its sender wrote, else what was sent on. */
export function beginningOf(body: string): string {
  const [first] = _emailThreadSegments(body.slice(0, 4000)).filter(({ text }) => text);
  return (first?.text ?? '').replace(/\s+/g, ' ').slice(0, beginning);
}
