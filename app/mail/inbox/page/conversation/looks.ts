/** How a conversation is drawn: its view, and the palette, border and corners of its bubbles. */
import { drawInto } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { chip } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { _inboxBubbleScheme, _ZV_BUBBLE_SCHEMES, lookKeys, rgba, sideColours } from './colours.ts';
import { openPop } from './places.ts';

/** One side of a drawn border, from corner to corner of the 48 by 48 box; the other three are it turned round. */
export const _ZV_BUBBLE_FANCY: Record<string, string> = {
  squiggly: 'M4 4 H12 q3 -4 6 0 t6 0 t6 0 t6 0 H44',
  cloud: 'M5 5 q3 -4 7 0 a7 7 0 0 1 12 0 a7 7 0 0 1 12 0 q4 -4 7 0',
  jagged: 'M4 4 H12 l3 -3 l6 6 l6 -6 l6 6 l3 -3 H44',
  lightning: 'M4 4 H12 l10 -3 l-2 7 l10 -7 l-1 6 l7 -3 H44',
};
export const _ZV_BUBBLE_BORDERS: readonly string[] = ['solid', 'dashed', 'dotted', 'bigdots', 'double', ...Object.keys(_ZV_BUBBLE_FANCY)];
export const _ZV_BUBBLE_CORNERS: Record<string, string> = { pill: '16px', round: '8px', square: '2px' };

export function _inboxBubbleStyle(): { bs: string; br: string; brKey: string } {
  const [border, corner] = [kept(lookKeys.bs) ?? '', kept(lookKeys.corner) ?? ''];
  const brKey = Object.hasOwn(_ZV_BUBBLE_CORNERS, corner) ? corner : 'pill';
  return { bs: _ZV_BUBBLE_BORDERS.includes(border) ? border : 'solid', br: _ZV_BUBBLE_CORNERS[brKey]!, brKey };
}

/** A border as mail programs can draw it, who know no border images. */
export function _zvBubbleBorderEmail(style: string): { bw: string; bs: string } {
  const nearest: Record<string, string> = {
    bigdots: '4px dotted',
    double: '3px double',
    squiggly: '2px dashed',
    cloud: '2px dashed',
    jagged: '2px dotted',
    lightning: '2px dotted',
    dashed: '1px dashed',
    dotted: '1px dotted',
  };
  const [bw = '1px', bs = 'solid'] = nearest[style]?.split(' ') ?? [];
  return { bw, bs };
}

export const _zvBubbleBiCache: Record<string, string> = {};

function borderImage(edge: string, colour: string): string {
  const paths = [0, 90, 180, 270].map((turn) => `<path d="${edge}" transform="rotate(${turn} 24 24)"/>`).join('');
  const lines = `<g fill="none" stroke="${colour}" stroke-width="2.5" stroke-linecap="round" stroke-linejoin="round">${paths}</g>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="48" height="48" viewBox="0 0 48 48">${lines}</svg>`;
  return `url('data:image/svg+xml,${encodeURIComponent(svg)}')`;
}

/** The declarations of one bubble's border in the app. */
export function _zvBubbleBorderCss(style: string, colour: string): string {
  const edge = _ZV_BUBBLE_FANCY[style];
  const { bw, bs } = _zvBubbleBorderEmail(style);
  if (!edge) return `border:${bw} ${bs} ${colour};`;
  // An image can't read the theme's variables.
  const ink = colour.replace(/^var\((.+)\)$/, (_, name: string) => getComputedStyle(document.body).getPropertyValue(name));
  return `border:6px solid transparent;border-image:${(_zvBubbleBiCache[`${style}|${ink}`] ??= borderImage(edge, ink))} 12 round;`;
}

/** A bubble's fill, border and text colour. */
export interface BubbleLook {
  bg: string;
  bd: string;
  tx: string;
}
export const _ZV_MSG_SCHEMES: Record<'app', { mine: BubbleLook; theirs: BubbleLook }> = {
  app: {
    mine: { bg: 'var(--accent-dim)', bd: 'var(--accent-glow)', tx: 'var(--text)' },
    theirs: { bg: 'var(--surface)', bd: 'var(--border-bright)', tx: 'var(--text)' },
  },
};

/** The Messages view wears the theme until a palette is picked. */
export function _msgScheme(): 'app' | 'thread' {
  return _inboxBubbleScheme() === 'classic' ? 'app' : 'thread';
}

export function _msgBubbleLook(mine: boolean): BubbleLook {
  if (_msgScheme() === 'app') return _ZV_MSG_SCHEMES.app[mine ? 'mine' : 'theirs'];
  const colour = sideColours()[mine ? 'own' : 'other'];
  return { bg: rgba(colour, '0.16'), bd: colour, tx: 'var(--text)' };
}

/** A chat with the quick reply; turns, the newest first; or the mails one by one. */
const views = ['messages', 'threaded', 'mails'] as const;
export type ReaderView = (typeof views)[number];
const viewKey = 'zovira_inbox_readview';

export function readerView(): ReaderView {
  return views.find((view) => view === kept(viewKey)) ?? 'messages';
}

const pickerId = 'zvBubblePop';

function pickerHtml(): Html {
  const { bs, brKey } = _inboxBubbleStyle();
  const group = (title: string, kind: string, keys: readonly string[], chosen: string): Html => {
    const one = (key: string): Html => {
      const label = key === 'bigdots' ? 'Big dots' : capital(key);
      return chip({ label, on: key === chosen, press: call('_inboxBubbleSet', kind, key, event), more: { id: `${pickerId}_${key}` } });
    };
    return html`<h3>${title}</h3><div role="group" aria-label="${title}">${keys.map(one)}</div>`;
  };
  return html`<div class="look-picker">
    ${group('View', 'view', views, readerView())}${group('Colors', 'pal', Object.keys(_ZV_BUBBLE_SCHEMES), _inboxBubbleScheme())}
    ${group('Border', 'bs', _ZV_BUBBLE_BORDERS, bs)}${group('Corners', 'corner', Object.keys(_ZV_BUBBLE_CORNERS), brKey)}
  </div>`;
}

/** Offers the looks at what was pressed; `inPlace` redraws the open picker where it stands. */
export function _inboxBubblePicker(press?: Event | null, inPlace = false): void {
  if (inPlace) return drawInto(pickerId, pickerHtml());
  const anchor = press?.currentTarget instanceof Element ? press.currentTarget : { clientX: innerWidth / 2, clientY: 140 };
  openPop(pickerId, anchor, 'How conversations look', pickerHtml());
}

export function _inboxBubbleSet(kind: string, val: string, ev?: Event): void {
  ev?.stopPropagation();
  keep({ view: viewKey, pal: lookKeys.pal, bs: lookKeys.bs }[kind] ?? lookKeys.corner, val);
  on._inboxBubbleRepaint();
  _inboxBubblePicker(null, true);
  document.getElementById(`${pickerId}_${val}`)?.focus();
}
