import { quoteStart } from './quoted-lines.ts';

const signs = [
  /conversation history/i,
  /threading provided by|threaded by zovira|messages by zovira/i,
  /(?<!-)-{3,} *original message *-{3,}/i,
  /(?<!-)-{3,} *forwarded message/i,
  /on [^\n]{0,80}wrote *(?::|-{3})/i,
  // The same with a long name or many addresses, on one line or wrapped.
  /^[> ]{0,20}on [^\n]{0,1000}(?:\n[^\n]{0,200}){0,4}?wrote *:/im,
  /class=["']?(?:gmail_quote|zv-quote)/i,
  /<blockquote/i,
  // Outlook's headers.
  /^ *from:[^\n]*\n\s*sent:/im,
];

/**
 * Whether a text or HTML already quotes its thread, so that no send adds it a second time. Leans towards yes: a wrong
 * yes only leaves the quote out.
 */
export function _bodyCarriesQuote(body: string): boolean {
  return signs.some((sign) => sign.test(body)) || quoteStart(body) >= 0;
}
