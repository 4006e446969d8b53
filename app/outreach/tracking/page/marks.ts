/** The small marks that say what became of a mail. */
import { html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { _trackParseTs } from '../shared/open-suspect.ts';
import type { EngagementStamps } from '../shared/track.ts';
import type { TrackingSummary } from '../shared/tracking.ts';

/** A click, a person's open, a machine's, or nothing yet. */
type Tone = 'clicked' | 'opened' | 'auto' | 'none';

export const mark = (tone: Tone, words: string): Html => html`<span class="trk-mark ${tone}">${words}</span>`;

export function _trackAgo(when: unknown): string {
  const minutes = Math.floor((Date.now() - _trackParseTs(when)) / 60_000);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'just now';
  return `${minutes < 60 ? `${minutes}m` : minutes < 1440 ? `${Math.floor(minutes / 60)}h` : `${Math.floor(minutes / 1440)}d`} ago`;
}

export function _trackBadgeHtml({ emailOpened, emailClicked, lastEmailOpenAt, lastEmailClickAt }: EngagementStamps): Html | '' {
  if (!emailOpened && !emailClicked) return '';
  const since = (words: string, when: unknown): string => [words, _trackAgo(when)].filter(Boolean).join(' · ');
  return html`<span class="trk-marks">${emailOpened && mark('opened', since('✓ Opened', lastEmailOpenAt))}${emailClicked && mark('clicked', since('Clicked', lastEmailClickAt))}</span>`;
}

interface Seen {
  clicked?: boolean;
  opened?: boolean;
  openSuspect?: boolean;
  /** A scanner that follows the links loads the pictures too. */
  clickScanned?: boolean;
}

export function _emDot({ clicked, opened, openSuspect, clickScanned }: Seen): Html | '' {
  if (!clicked && !opened) return '';
  const isAuto = openSuspect || clickScanned;
  const [tone, words] = clicked ? ['clicked', 'Link clicked'] : isAuto ? ['auto', 'Opened (likely auto)'] : ['opened', 'Opened'];
  return html`<i class="trk-dot ${tone}" role="img" title="${words}" aria-label="${words}"></i>`;
}

/** `which` names the pills: `s` for sends, `o` for opens, `c` for clicks. */
export function _trackCountPills(summary: (TrackingSummary & { ok?: boolean }) | null | undefined, which = 'oc'): Html | '' {
  if (!summary?.sends || summary.ok === false) return '';
  const { sends, opens, opensSuspect, clicks } = summary;
  const pills = [
    which.includes('s') && mark('none', `✉ ${sends} tracked`),
    which.includes('o') && [mark('opened', `✓ ${counted(opens, 'open')}`), opensSuspect > 0 && mark('auto', `✓ ${opensSuspect} auto`)],
    which.includes('c') && mark('clicked', counted(clicks, 'click')),
  ];
  return html`<span class="trk-marks">${pills}</span>`;
}
