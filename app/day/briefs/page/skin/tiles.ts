import { gliding } from '#core/page/gliding.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';

/** What the head of the brief counts, by the section that shows it. */
const TILE: readonly (readonly [key: string, label: string, one?: string])[] = [
  ['today', 'due today'],
  ['meetings', 'meetings', 'meeting'],
  ['closing', 'closing this week'],
  ['stalling', 'gone quiet'],
  ['hot', 'hot right now'],
  ['drafts', 'ready to send'],
  ['linkedin', 'LinkedIn touches', 'LinkedIn touch'],
];

export function tiles(summary: { readonly [key: string]: unknown }): Html {
  const counted = TILE.flatMap(([key, label, one = label]) => {
    const count = Number(summary[key]);
    return count > 0
      ? [
          html`<button type="button" class="btn zvb-tile" onclick="${call('_zvbJump', key)}"><b class="num">${count}</b> ${count === 1 ? one : label}</button>`,
        ]
      : [];
  });
  return html`<div class="zvb-tiles">${counted.length ? counted : html`<span class="zvb-tile muted"><b class="num">0</b> Nothing urgent</span>`}</div>`;
}

/** Shows the part of the brief that a tile counts. */
export function _zvbJump(key: string): void {
  const body = document.getElementById('briefBody');
  const name = key.replace(/[^a-z]/gi, '');
  const part = body?.querySelector(`[data-zvbsec="${name}"]`) ?? (name === 'today' ? body?.querySelector('[data-zvb="side"]') : undefined);
  part?.scrollIntoView({ behavior: gliding(), block: 'start' });
}
