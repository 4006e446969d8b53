/** The reads as HTML, for a window of the app and for what leaves it. */
import { counted } from '#core/shared/counted.ts';
import { _liEsc, _liIcon, _liRing, type Palette } from '#packs/homes/server/door.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { DealRead, OfferRead } from '../../shared/home-reads.ts';

const list = (pal: Palette, title: string, icon: string, lines: readonly string[]): string =>
  lines.length
    ? `<div style="flex:1 1 220px;min-width:0"><b style="display:flex;gap:6px;align-items:center;color:${pal.text}">${_liIcon(icon, 14, pal.dim)}${title}</b><ul style="margin:4px 0 0;padding-left:20px;color:${pal.muted}">${lines.map((line) => `<li>${_liEsc(line)}</li>`).join('')}</ul></div>`
    : '';
const columns = (...parts: string[]): string =>
  `<div style="display:flex;flex-wrap:wrap;gap:12px 24px;margin-top:12px">${parts.join('')}</div>`;
const against = (percent: number): string => (percent ? `${percent > 0 ? '+' : '−'}${Math.abs(percent)}% vs list` : 'the list price');

export function drawOffer(pal: Palette, read: OfferRead): string {
  const price = (label: string, amount: number, percent: number, isAim = false): string =>
    `<div style="flex:1 1 110px"><span style="font-size:12px;color:${pal.muted}">${label}</span><b style="display:block;font-size:${isAim ? 22 : 18}px;color:${isAim ? pal.accent : pal.text}">${fullMoney(amount)}</b><span style="font-size:12px;color:${pal.muted}">${against(percent)}</span></div>`;
  const hand = { buyer: 'The buyer has the upper hand', even: 'Neither side has the upper hand', seller: 'The seller has the upper hand' };
  return [
    `<p style="margin:0 0 10px;color:${pal.text}">${_liEsc(read.headline)}</p>`,
    `<div style="display:flex;flex-wrap:wrap;gap:12px">${price('Open at', read.opening, read.openingPct)}${price('Aim for', read.target, read.targetPct, true)}${price('Walk away above', read.walkAway, read.walkAwayPct)}</div>`,
    `<p style="margin:8px 0 0;font-size:12px;color:${pal.muted}">List price ${fullMoney(read.listPrice)} · ${hand[read.stance]} · ${read.confidence} confidence</p>`,
    columns(
      list(pal, 'Why these numbers', 'price', read.why),
      list(pal, 'What favours you', 'trend', read.leverage),
      list(pal, 'What favours the seller', 'people', read.risks),
      list(pal, 'Terms that matter', 'clock', read.terms),
    ),
  ].join('');
}

export function drawDeal(pal: Palette, read: DealRead): string {
  const colors = [pal.bad, pal.warn, pal.good];
  const rings = read.ratings.map(({ label, word, level, icon }) =>
    _liRing(pal, { value: level, max: 3, text: `${level}/3`, label, sub: word, color: colors[level - 1]!, icon }),
  );
  const whys = read.ratings.flatMap(({ label, why }) => (why ? [`${label}: ${why}`] : []));
  return [
    `<p style="margin:0;font-weight:600;color:${pal.text}">${_liEsc(read.headline)}</p>`,
    read.summary && `<p style="margin:6px 0 0;color:${pal.muted}">${_liEsc(read.summary)}</p>`,
    rings.length ? `<div style="display:flex;flex-wrap:wrap;gap:14px;margin-top:12px">${rings.join('')}</div>` : '',
    columns(list(pal, 'What speaks for it', 'star', read.good), list(pal, 'What to watch', 'shield', read.watch)),
    whys.length
      ? `<details style="margin-top:10px;color:${pal.muted}"><summary>Why ${counted(whys.length, 'rating')}</summary><ul style="margin:4px 0 0;padding-left:20px">${whys.map((line) => `<li>${_liEsc(line)}</li>`).join('')}</ul></details>`
      : '',
  ]
    .filter(Boolean)
    .join('');
}
