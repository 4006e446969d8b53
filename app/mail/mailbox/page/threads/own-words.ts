import { rawLines } from '#core/shared/raw-lines.ts';
import { quoteStart } from '../../shared/reading/quoted-lines.ts';

const banner = new RegExp(
  rawLines`
    ^(?:
      \[?external\b.*|caution\b.*|warning\b.*(?:sender|outside|external|email).*|
      this (?:e-?mail|message) (?:originated|came|was sent) from outside.*|you don['’]t often get (?:e-?mail|mail) from.*|
      .*learn why this is important.*|do not click (?:any )?links.*
    )$
  `,
  'i',
);
const longestBanner = 200;
const mostBanners = 3;

/** Whether a line is the notice that a mail system puts over mail from outside. */
export function _ZV_MAIL_BANNER(line: string): boolean {
  return banner.test(line);
}

export function _zvMailStripBanner(text: string): string {
  const lines = text.split('\n');
  let dropped = 0;
  while (dropped < mostBanners && lines.length > 1) {
    const first = (lines[0] ?? '').trim();
    if (first && (first.length > longestBanner || !_ZV_MAIL_BANNER(first))) break;
    lines.shift();
    if (first) dropped++;
  }
  return lines.join('\n').trim() || text.trim();
}

const markers = [
  'From: ',
  '*From:',
  '-----Original Message-----',
  '_'.repeat(32),
  'Sent from my ',
  ...['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'].map((day) => `On ${day},`),
];

/** Parts a quoted mail from the words above it; it is no word itself. */
const parting = /^(?:_{5,}|-{3,}.*-{3,})$/;

/** What the writer of a mail wrote, without the mails that it quotes; nothing where they only sent one on. */
export function _zvMailTrimQuote(given: string): string {
  const text = given.replaceAll('\r', '');
  const cuts = [...markers.map((marker) => text.indexOf(`\n${marker}`)), quoteStart(text)].filter((at) => at > 0);
  const own = _zvMailStripBanner(cuts.length ? text.slice(0, Math.min(...cuts)) : text);
  return cuts.length && parting.test(own) ? '' : own;
}
