/** Addresses as people type and paste them. */
import { _emailHeaderAddrs, addressIn, everyAddress, pieces, withoutAddress } from './header-addresses.ts';
import { withoutUnseen } from './searched.ts';

/**
 * What a visitor typed as their address, without the brackets and points that phones and address books put around it. Japanese
 * keyboards write it in wide letters.
 */
export function typedAddress(text: string): string {
  return withoutUnseen(text)
    .normalize('NFKC')
    .trim()
    .replace(/^[^<>]*</, '')
    .replace(/^mailto:([^?]*).*/is, '$1')
    .replace(/[>.,;\s]+$/, '');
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

/** What Japanese and Chinese keyboards give for a comma, for brackets and for the letters of an address. Names stay as they are written. */
const fromWideKeys = (line: string): string =>
  line
    .replace(/[、，；]/g, ', ')
    .replace(/＜([^＜＞]*)＞/g, '<$1>')
    .replace(/[^\s,;"<>()（）]*[@＠][^\s,;"<>()（）]*/g, (address) => address.normalize('NFKC'));

/** A line of recipients as mail servers read it, however it was typed or pasted; what is no address stays in it. */
export function recipientLine(line: string): string {
  return (
    pieces(
      fromWideKeys(line)
        .replace(/>\s+(?=")/g, '>, ')
        .replace(/[\r\n]+/g, ', '),
    )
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
