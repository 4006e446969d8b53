export interface HeaderAddress {
  email: string;
  name: string;
}

/** Letters of the scripts that set their words apart: in the others, an address would swallow the sentence around it. */
const letters = String.raw`\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Greek}\p{M}`;
const word = `[${letters}0-9._%+-]`;
/** Begins only where a run of its letters begins, so that a long run without an @ costs one look. */
const inText = `(?<!${word}['&]?)${word}+(?:['&]${word}+)*@[${letters}0-9.-]+\\.(?:xn--[a-z0-9-]+|[${letters}]{2,})`;
/** Where angle brackets or the ends of the text say how far it reaches, an address may hold whatever mail allows. */
const whole = String.raw`(?:[^\s<>@",;:()[\]]+|"[^"<>\n]{1,64}")@[\p{L}\p{M}\p{N}.-]+\.\p{L}[\p{L}\p{M}\p{N}-]+`;
const one = new RegExp(`(?<=<)${whole}(?=>)|^${whole}$|${inText}`, 'iu');
export const everyAddress: RegExp = new RegExp(one, 'giu');

/** The first address that stands in a text, in lower case; empty when there is none. */
export function firstAddress(text: string): string {
  return one.exec(text)?.[0].toLowerCase() ?? '';
}

/** Whether a text is one whole address, as far as its form tells. With the full stop that phones set behind it, it leads nowhere. */
export function isFullAddress(text: string): boolean {
  return /^[^\s@<>,;:()[\]]+@[^\s@<>,;]+\.[^\s@<>,;.]+$/.test(text);
}

/** What a visitor typed as their address, without the brackets and points that phones and address books put around it. */
export function typedAddress(text: string): string {
  return text
    .trim()
    .replace(/^(?:mailto:|[^<>]*<)/i, '')
    .replace(/[>.,;\s]+$/, '');
}

/** The pieces between commas and semicolons that don't stand in double quotes. */
function pieces(line: string): string[] {
  const found = [''];
  let quoted = false;
  for (const mark of line) {
    if (mark === '"') quoted = !quoted;
    if (!quoted && (mark === ',' || mark === ';')) found.push('');
    else found[found.length - 1] += mark;
  }
  return found;
}

/** "Last, First" as it is said. */
function inOrder(name: string): string {
  const [last = '', first = '', ...more] = name.split(',').map((part) => part.trim());
  const parts = [last, first];
  return !more.length && parts.every((part) => part && part.length <= 40 && !part.includes('@')) ? `${first} ${last}` : name;
}

/** A name without the quotes around it; the apostrophe of "O'Hara" is none. */
export const unquoted = (name: string): string => name.replace(/[";]|(?<!\p{L})'|'(?!\p{L})/gu, '').trim();

function nameIn(piece: string): string {
  if (piece.length > 1000) return '';
  const name = inOrder(
    unquoted(
      piece
        .trim()
        .replace(/\[mailto:[^\]]*\]/gi, '')
        .replace(/<[^>]*>/g, '')
        .replace(everyAddress, ''),
    ),
  );
  return name.length > 60 ? '' : name;
}

/** The one in angle brackets: a display name may hold an address too, of its writer's choosing. */
function addressIn(piece: string): string | undefined {
  const bracketed = piece
    .slice(Math.max(0, piece.lastIndexOf('<')))
    .trim()
    .match(everyAddress);
  return (bracketed ?? piece.match(everyAddress))?.[0].toLowerCase();
}

/** What in a header line is meant for somebody and names no address. The "Lee" of "Lee, Ann <ann@…>" is half a name. */
export function withoutAddress(line: string): string[] {
  const written = pieces(line).map((piece) => piece.trim());
  const isHalfName = (piece: string, at: number): boolean => !piece.includes('@') && /^[^@<]+<[^<>]+@/.test(written[at + 1] ?? '');
  return written.filter((piece, at) => piece && !/[^\s@<]@[^\s@>]/.test(piece) && !isHalfName(piece, at));
}

/** The people of a header line such as From, To or Cc, in their order. */
export function _emailHeaderAddrs(line: unknown): HeaderAddress[] {
  return pieces(String(line ?? '')).flatMap((piece) => {
    const email = addressIn(piece);
    return email ? [{ email, name: nameIn(piece) }] : [];
  });
}

/**
 * The people of one piece: a list that was pasted may have nothing but blanks or an "and" between them. Never for a mail
 * that came in, whose sender could put somebody else's address first.
 */
function eachOf(piece: string): string[] {
  const name = piece.lastIndexOf('"');
  if (piece.includes('<')) return name > piece.indexOf('<') ? [piece] : piece.split(/(?<=@[^<>\s]{1,255}>)\s+(?=[^<>]*[<@])/);
  const addresses = name < 0 ? (piece.match(everyAddress) ?? []) : [];
  if (!addresses.length) return [piece];
  const [before, ...others] = piece
    .replace(/\([^()]*\)/g, ' ')
    .split(everyAddress)
    .map((words) => words.replace(/^\W*(?:and|und|et|y)\W*$/i, '').trim())
    .map((words) => (/[\p{L}\d]/u.test(words) ? words : ''));
  // With a name before the first, what stands between two addresses is the name of the second.
  const strangers = before ? others.slice(-1) : others;
  return [...addresses, ...strangers.filter(Boolean)];
}

/** A line of recipients as mail servers read it, however it was typed or pasted; what is no address stays in it. */
export function recipientLine(line: string): string {
  return (
    pieces(line.replace(/>\s+(?=")/g, '>, ').replace(/[\r\n]+/g, ', '))
      .flatMap(eachOf)
      // A bare name with an at sign, as in "bank@lark.example via list <…>", is no name to a mail server.
      .flatMap((piece) => piece.replace(/^[^"<]*@[^"<]*(?=<)/, '').trim() || [])
      .join(', ')
  );
}

/** The addresses of a line that was typed or pasted, and after them what is none, for its writer to see. */
export function typedAddresses(line: string): string[] {
  const apart = recipientLine(line);
  const broken = pieces(apart).filter((piece) => piece.includes('@') && !addressIn(piece));
  return [..._emailHeaderAddrs(apart).map(({ email }) => email), ...broken.map((piece) => piece.trim()), ...withoutAddress(apart)];
}
