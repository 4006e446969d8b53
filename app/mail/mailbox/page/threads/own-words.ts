import { withoutWarning } from '../../shared/reading/added.ts';
import { ownWordsOf } from '../../shared/reading/segments.ts';
import { _DEVICE_RE } from '../../shared/reading/signature.ts';

/** Whether a line is the notice that a mail system puts over mail from outside. */
export function _ZV_MAIL_BANNER(line: string): boolean {
  return withoutWarning(`${line}\n\nX`).trim() === 'X';
}

const longestBanner = 200;
const mostBanners = 3;

export function _zvMailStripBanner(text: string): string {
  const lines = text.split('\n');
  let dropped = 0;
  while (dropped < mostBanners && lines.length > 1) {
    const first = (lines[0] ?? '').trim();
    // Only below a warning is "Do not click links" part of it.
    if (first && (first.length > longestBanner || !_ZV_MAIL_BANNER(dropped ? `[External] ${first}` : first))) break;
    lines.shift();
    if (first) dropped++;
  }
  return lines.join('\n').trim() || text.trim();
}

/** What the writer of a mail wrote, without the mails that it quotes; nothing where they only sent one on. */
export function _zvMailTrimQuote(text: string): string {
  const lines = ownWordsOf(text).split('\n');
  return _zvMailStripBanner(lines.filter((line) => !_DEVICE_RE.test(line)).join('\n'));
}
