import iconv from 'iconv-lite';
import { rawLines } from '../shared/raw-lines.ts';

/** Enough to tell a language by. */
const bytesLookedAt = 100_000;

/** What no word has when it is read in its own code page: signs and capitals within, or a quote that opens at its end. */
const misread = new RegExp(
  rawLines`
    [\x80-\x9f\ufffd]|(?<=\p{Ll})(?![A-Z])\p{Lu}|(?<=\p{Lu})(?![A-Z])\p{Lu}(?=\p{Ll})|(?<=\p{Lu})(?![a-z])\p{Ll}(?=\p{Lu})|
    (?<=\p{L})(?:[‚„†‡§]|[^\p{L}\p{M}\0-\x7f’‘–—…·\xa0®™©°ºª€²³¹¿¾](?=\p{L}))|[îƒ]
  `,
  'gu',
);

/** Spreadsheets save for Windows, for a Mac, and as “MS-DOS”, which some accounting programs still write. */
const western = ['windows-1252', 'macintosh', 'cp850'] as const;

/** What Windows has for Western words but not this text, whose single letters stand for others elsewhere. */
function windowsPageOf(text: string): string {
  // No Western word has a ³, ¹ or ¿ inside, where Polish ones have ł, ą and ż.
  if (/[a-z][\xb3\xb9\xbf\xbe\x9d][a-z]|[a-z]{2}\xba[a-z]/i.test(text)) return 'windows-1250';
  // Czech has its ř where Danish has ø, but beside š, ž, ě or ý and without å and æ.
  if (/\xf8/.test(text) && /[\x9a\x9e\xec\xfd]/.test(text) && !/[\xe5\xe6\xc5\xc6]/.test(text)) return 'windows-1250';
  // Turkish has its ğ, ı and ş where Icelandic has ð, ý and þ, but not the vowels of that.
  if (/[\xf0\xfe]/.test(text) && /[\xfd\xfc\xf6\xe7]/.test(text) && !/[\xe1\xe6\xe9\xed\xf3\xfa]/.test(text)) return 'windows-1254';
  return 'windows-1252';
}

/**
 * Older programs write the code page of their country. Western words have single letters beyond ASCII; where these stand in
 * rows, the bytes that occur tell which other script it is.
 */
function codePageOf(bytes: Uint8Array): string {
  const start = Buffer.from(bytes.subarray(0, bytesLookedAt));
  const text = start.toString('latin1').replace(/([\x80-\xff])\1+/g, '$1');
  const letters = text.match(/[\x80-\xff]/g) ?? [];
  const isMost = (found: readonly string[] | null, share: number): boolean => (found ?? []).join('').length > letters.length * share;
  if (!isMost(text.match(/[\x80-\xff]{4,}/g), 0.5)) {
    const faults = western.map((page) => iconv.decode(start, page).match(misread)?.length ?? 0);
    const page = western[faults.indexOf(Math.min(...faults))]!;
    return page === 'windows-1252' ? windowsPageOf(text) : page;
  }
  if (isMost(text.match(/[\x81-\x9f]/g), 0.15)) return 'shift_jis';
  // Greek vowels with an accent stand where Cyrillic has capitals, which no word has inside.
  if (isMost(text.match(/[\xb8-\xff]/g), 0.85)) return /[\xe0-\xff][\xdc-\xdf][\xe0-\xff]/.test(text) ? 'windows-1253' : 'windows-1251';
  const korean = new TextDecoder('euc-kr').decode(start).match(/[\uac00-\ud7a3]/g) ?? [];
  return korean.length > letters.length * 0.4 ? 'euc-kr' : 'gb18030';
}

/** A text that is no Unicode, by the code page that its words tell. */
export function decodeOlderText(bytes: Uint8Array): string {
  return iconv.decode(Buffer.from(bytes), codePageOf(bytes));
}
