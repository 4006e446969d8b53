/** The colours of a conversation: the palette that the user picked, and one for each company and person. */
import { keep, kept } from '#core/page/kept.ts';
import { domainOf, lettersOf } from '../../shared/turns/names.ts';
import { isOwnDomain } from './identity.ts';

export interface Colours {
  c: string;
  /** A faint fill, a border and a chip's fill. */
  dim: string;
  bd: string;
  chip: string;
}
export interface ColourPair {
  out: Colours;
  in: Colours;
}

export function channelsOf(hex: string): number[] {
  return [1, 3, 5].map((at) => parseInt(hex.slice(at, at + 2), 16));
}

export function rgba(hex: string, alpha: string): string {
  return `rgba(${channelsOf(hex).join(',')},${alpha})`;
}

function coloursOf(c: string, dim: string, bd: string, chip: string): Colours {
  return { c, dim: rgba(c, dim), bd: rgba(c, bd), chip: rgba(c, chip) };
}

/** Purple means the user everywhere in the reader. */
export const selfPurple = '#9333ea';
export const otherCyan = '#06b6d4';

export function _zvPal(own: string, other: string): ColourPair {
  return { out: coloursOf(own, '.13', '.45', '.22'), in: coloursOf(other, '.13', '.5', '.22') };
}

const greys = (c: string, dim: string): Colours => ({ c, dim, bd: 'var(--border-bright)', chip: 'var(--surface3)' });

/** `classic` has no pair: every company wears its own colour. */
export const _ZV_BUBBLE_SCHEMES: Record<string, { pal?: ColourPair }> = {
  classic: {},
  ocean: { pal: _zvPal('#2563eb', '#0d9488') },
  forest: { pal: _zvPal('#15803d', '#a16207') },
  sunset: { pal: _zvPal('#db2777', '#ea580c') },
  berry: { pal: _zvPal('#7c3aed', '#e11d48') },
  mono: { pal: { out: greys('var(--text)', 'var(--surface2)'), in: greys('var(--muted)', 'var(--surface)') } },
};

export const lookKeys = { pal: 'zovira_inbox_bubbles', bs: 'zovira_inbox_bborder', corner: 'zovira_inbox_bcorner' } as const;

/** The palette in force. An old value that named the border or the corner too is taken apart once. */
export function _inboxBubbleScheme(): string {
  const stored = kept(lookKeys.pal) || 'classic';
  if (Object.hasOwn(_ZV_BUBBLE_SCHEMES, stored)) return stored;
  const [first = ''] = stored.split(' ');
  const palette = Object.hasOwn(_ZV_BUBBLE_SCHEMES, first) ? first : 'classic';
  keep(lookKeys.pal, palette);
  if (stored.includes('dashed')) keep(lookKeys.bs, 'dashed');
  if (stored.includes('square')) keep(lookKeys.corner, 'square');
  return palette;
}

export function pairInForce(): ColourPair | undefined {
  return _ZV_BUBBLE_SCHEMES[_inboxBubbleScheme()]?.pal;
}

/** The two sides as plain hex values, for where the theme's variables don't reach. */
export function sideColours(): { own: string; other: string } {
  const pair = pairInForce();
  if (!pair) return { own: selfPurple, other: otherCyan };
  return pair.out.c.startsWith('#') ? { own: pair.out.c, other: pair.in.c } : { own: '#4b5563', other: '#9ca3af' };
}

const selfColours = coloursOf(selfPurple, '.15', '.45', '.24');
const _zvPalAllowed = [otherCyan, '#f97316', '#16a34a', '#ec4899', '#3b82f6', '#d97706', '#0d9488', '#ef4444', '#65a30d', '#0284c7'].map(
  (c) => coloursOf(c, '.13', '.5', '.24'),
);
export const _INBOX_PAL: readonly Colours[] = [selfColours, ..._zvPalAllowed];

export function ownColours(): Colours {
  return pairInForce()?.out ?? selfColours;
}

/** The colours that each seed got, and how many seeds have wanted each slot: every later one moves one along. */
const _zvDomPalMap = { bySeed: new Map<string, Colours>(), chain: new Map<number, number>() };

/** The colours of a domain, a company id or a name, the same for as long as the page lives. */
export function _inboxDomColor(given: string): Colours {
  const seed = String(given ?? '').toLowerCase();
  if (!seed.includes('@') && seed.indexOf('.') > 0 && isOwnDomain(seed)) return ownColours();
  const { bySeed, chain } = _zvDomPalMap;
  if (!bySeed.has(seed)) {
    const wanted = [...seed].reduce((hash, mark) => (hash * 31 + mark.charCodeAt(0)) % 100_000, 0) % _zvPalAllowed.length;
    const earlier = chain.get(wanted) ?? 0;
    chain.set(wanted, earlier + 1);
    bySeed.set(seed, _zvPalAllowed[(wanted + earlier) % _zvPalAllowed.length]!);
  }
  return bySeed.get(seed)!;
}

const forPeople = '#0ea5e9 #f59e0b #22c55e #ec4899 #8b5cf6 #06b6d4 #f97316 #14b8a6 #eab308 #a855f7 #ef4444 #3b82f6'.split(' ');

/** A person's colours, the same in every thread and on every run; null for a key without letters or digits. */
export function _zvPersonColor(key: string): Colours | null {
  const letters = lettersOf(key);
  if (!letters) return null;
  const hash = [...letters].reduce((sum, mark) => (sum * 31 + mark.charCodeAt(0)) | 0, 0);
  return coloursOf(forPeople[Math.abs(hash) % forPeople.length]!, '.13', '.5', '.24');
}

export function _msgColorFor(name: string): string {
  return _zvPersonColor(name)?.c ?? otherCyan;
}

/** The domain that speaks most in the thread drawn last, and its company's name as it is compared. */
export let _zvTurnPrimeDom = '';
export let _zvTurnPrimeCo = '';

/** Finds a thread's main counterparty, whom a picked palette paints; every other party keeps its company's colour. */
export function _zvTurnsPrimeDom(turns: readonly { dir: string; _email?: string; _company?: string }[]): void {
  const theirs = turns.filter(({ dir, _email = '' }) => dir !== 'out' && domainOf(_email));
  const byDomain = [...Map.groupBy(theirs, ({ _email = '' }) => domainOf(_email))];
  const [domain = '', spoken = []] = byDomain.sort(([, a], [, b]) => b.length - a.length)[0] ?? [];
  _zvTurnPrimeDom = domain;
  _zvTurnPrimeCo = (spoken.find(({ _company }) => _company)?._company ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}
