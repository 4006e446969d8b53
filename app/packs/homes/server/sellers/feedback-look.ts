import type { PublicFeedback } from '../../shared/listing.ts';
import { _liEsc, type Palette } from '../cards/pieces.ts';

const colours = ['#10b981', '#f59e0b', '#ef4444', '#3b82f6', '#8b5cf6', '#84cc16', '#f97316'];

function tile({ key, label, options, counts }: PublicFeedback['cells'][number], pal: Palette): string {
  const answers = [...new Set([...options, ...Object.keys(counts)])];
  const given = answers.flatMap((answer, at) => {
    const count = Number(counts[answer]) || 0;
    return count > 0 ? [{ answer: _liEsc(answer), count, colour: colours[at % colours.length]! }] : [];
  });
  const total = given.reduce((sum, { count }) => sum + count, 0);
  if (!total) return '';
  const segments = given.map(
    ({ answer, count, colour }) =>
      `<span title="${answer}: ${count}" style="width:${((100 * count) / total).toFixed(2)}%;background:${colour}"></span>`,
  );
  const legend = given.map(
    ({ answer, count, colour }) =>
      `<span style="white-space:nowrap"><i style="display:inline-block;width:8px;height:8px;border-radius:2px;margin-right:5px;background:${colour}"></i>${answer} <b style="color:${pal.text}">${count}</b></span>`,
  );
  return `<div style="background:${pal.tile};border:1px solid ${pal.line};border-radius:10px;padding:12px"><div style="font-variant:small-caps;font-size:13px;color:${pal.dim};margin-bottom:8px">${_liEsc(label || key)}</div><div style="display:flex;height:9px;border-radius:5px;overflow:hidden;background:${pal.line}">${segments.join('')}</div><div style="display:flex;flex-wrap:wrap;gap:4px 12px;margin-top:8px;font-size:12px;color:${pal.muted}">${legend.join('')}</div></div>`;
}

/** What buyers said, as bars and their words; empty when nobody answered anything. */
export function _szFeedbackHtml(
  feedback: { cells?: PublicFeedback['cells']; notes?: readonly (string | { text?: string })[] } | undefined,
  pal: Palette,
): string {
  const { cells = [], notes = [] } = feedback ?? {};
  if (!cells.length) return '';
  const words = notes
    .slice(0, 6)
    .map((note) => (typeof note === 'string' ? note : (note.text ?? '')))
    .filter(Boolean)
    .map((note) => `<p style="margin:10px 0 0;font-size:13px;color:${pal.muted}"><i>“${_liEsc(note)}”</i></p>`);
  return `<div style="display:grid;grid-template-columns:repeat(auto-fit,minmax(200px,1fr));gap:10px">${cells.map((cell) => tile(cell, pal)).join('')}</div>${words.join('')}`;
}
