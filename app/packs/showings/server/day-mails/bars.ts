// What buyers answered, drawn for mail programs: tables and inline looks alone.
import { xmlText } from '#core/shared/xml-text.ts';
import { answerColour } from '#packs/homes/shared/answer-colours.ts';
import type { PooledFeedback } from '#packs/homes/shared/home-records.ts';

type Cells = NonNullable<NonNullable<PooledFeedback['structured']>['byField']>;
type Cell = Cells[string];

/** In somebody's own words and lines. */
export const quoted = (note: string): string => `<i>“${xmlText(note).replaceAll('\n', '<br>')}”</i>`;

const percent = (part: number, whole: number): number => Math.round((part / whole) * 100);

export function tileChips({ options, counts = {} }: Cell): string {
  const all = (options?.length ? options : Object.keys(counts).map((v) => ({ v, l: v }))).map(({ v, l }, at) => ({
    label: xmlText(l || v),
    count: Number(counts[v]) || 0,
    colour: answerColour(at),
  }));
  const given = all.filter(({ count }) => count > 0);
  const total = given.reduce((sum, { count }) => sum + count, 0);
  if (!total) return '';
  const bar = given.map(
    ({ count, colour }) => `<td width="${percent(count, total)}%" height="10" style="background:${colour};font-size:0">&nbsp;</td>`,
  );
  const legend = given.map(
    ({ label, count, colour }) =>
      `<span style="white-space:nowrap"><span style="color:${colour}">&#9632;</span> ${label} <b>${count}</b></span>`,
  );
  return `<table width="100%" cellspacing="0" cellpadding="0"><tr>${bar.join('')}</tr></table><p style="margin:6px 0 0;font-size:12px">${legend.join(' &nbsp; ')}</p>`;
}

/** Filled from the left. Mail programs take a width of nothing for none given, and would fill half of it. */
export function filledBar(part: number, height: number): string {
  const full = part > 0 ? `<td width="${part}%" height="${height}" style="background:#7c3aed;font-size:0">&nbsp;</td>` : '';
  const rest = part < 100 ? `<td height="${height}" style="font-size:0">&nbsp;</td>` : '';
  return `<table width="100%" cellspacing="0" cellpadding="0" style="background:#e6e9f0;margin:8px 0"><tr>${full}${rest}</tr></table>`;
}

export function tileScale({ max = 5, avg = 0, counts = {} }: Cell): string {
  const filled = Math.min(100, Math.max(0, percent(avg, max)));
  const marks = Array.from({ length: max }, (_, at) => `<td align="center" style="font-size:12px">${Number(counts[at + 1]) || '·'}</td>`);
  return `<p style="margin:0"><b style="font-size:22px">${avg || '—'}</b> of ${max}</p>${filledBar(filled, 8)}<table width="100%"><tr>${marks.join('')}</tr></table>`;
}

/** Two beside each other; empty when nobody answered anything. */
export function tiles(byField: Cells = {}): string {
  const drawn = Object.entries(byField).flatMap(([key, cell]) => {
    const body = cell.kind === 'scale' ? tileScale(cell) : tileChips(cell);
    return body
      ? [
          `<td width="50%" valign="top" style="border:1px solid #e6e9f0;border-radius:8px;padding:10px"><p style="margin:0 0 6px;font-size:12px;color:#55607a">${xmlText(cell.label || key)}</p>${body}</td>`,
        ]
      : [];
  });
  if (!drawn.length) return '';
  const rows = drawn.flatMap((tile, at) => (at % 2 ? [] : [`<tr>${tile}${drawn[at + 1] ?? '<td width="50%"></td>'}</tr>`]));
  return `<table width="100%" cellspacing="6" cellpadding="0">${rows.join('')}</table>`;
}
