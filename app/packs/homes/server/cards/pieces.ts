// What the pack's drawn cards are made of, for windows of the app and for mails and pages that leave it.
import { xmlText } from '#core/shared/xml-text.ts';
import { firstText } from '#book/records/shared/first-text.ts';

export type Palette = Readonly<
  Record<'text' | 'muted' | 'dim' | 'line' | 'tile' | 'surface' | 'accent' | 'track' | 'good' | 'warn' | 'bad', string>
>;

export const LI_PAL_ZONE: Palette = {
  text: '#14181f',
  muted: '#55607a',
  dim: '#8593ab',
  line: '#e6e9f0',
  tile: '#f6f7fb',
  surface: '#ffffff',
  accent: '#7c3aed',
  track: '#e6e9f0',
  good: '#0f9d58',
  warn: '#d97706',
  bad: '#dc2626',
};
export const LI_PAL_APP: Palette = {
  text: 'var(--text)',
  muted: 'var(--muted)',
  dim: 'var(--dim)',
  line: 'var(--border)',
  tile: 'var(--surface2)',
  surface: 'var(--surface)',
  accent: '#7c3aed',
  track: 'var(--border)',
  good: '#10b981',
  warn: '#f59e0b',
  bad: '#ef4444',
};

/** Fit for the text of an element and for an attribute. */
export const _liEsc = (given: unknown): string => xmlText(String(given ?? ''));

const path = (...lines: string[]): string => lines.map((d) => `<path d="${d}"/>`).join('');
const LI_ICONS: { readonly [name: string]: string } = {
  home: path('M3 11 12 3l9 8', 'M5 10v10h14V10', 'M10 20v-6h4v6'),
  price: path('M12 3v18', 'M16 7.5C15 6 13.5 5.5 12 5.500c-2.2 0-4 1-4 3s1.8 2.7 4 3.2 4 1.3 4 3.3-1.8 3-4 3c-1.5 0-3-.5-4-2'),
  trend: path('M3 17 9 11l4 4 8-8', 'M15 7h6v6'),
  clock: `<circle cx="12" cy="12" r="9"/>${path('M12 7v5l3 2')}`,
  walk: `<circle cx="13" cy="4" r="1.5"/>${path('M9 21l2.5-6L9 12l1-5 3 1 2 3 3 1', 'M11.5 15l3 2 1 4')}`,
  school: path('M2 9l10-5 10 5-10 5z', 'M6 11v5c3 2.5 9 2.5 12 0v-5'),
  shop: path('M4 9h16l-1 12H5z', 'M8 9a4 4 0 0 1 8 0'),
  tree: path('M12 22v-7', 'M12 3l6 8h-3l4 5H5l4-5H6z'),
  sun: `<circle cx="12" cy="12" r="4"/>${path('M12 2v2', 'M12 20v2', 'M2 12h2', 'M20 12h2', 'M5 5l1.5 1.5', 'M17.5 17.5 19 19', 'M5 19l1.5-1.5', 'M17.5 6.5 19 5')}`,
  air: path('M3 8h11a3 3 0 1 0-3-3', 'M3 12h16a3 3 0 1 1-3 3', 'M3 16h8'),
  shield: path('M12 3l8 3v6c0 5-3.5 8-8 9-4.5-1-8-4-8-9V6z'),
  people: `<circle cx="9" cy="8" r="3"/>${path('M3 20c0-4 3-6 6-6s6 2 6 6', 'M16 5.500a3 3 0 0 1 0 5', 'M18 14.500c2 .8 3 2.8 3 5.5')}`,
  wrench: path('M14 6a4 4 0 0 1 5.5-3.500L17 5l2 2 2.5-2.500A4 4 0 0 1 16 10L7 19a2 2 0 0 1-3-3l9-9z'),
  star: path('M12 3l2.7 5.8 6.3.7-4.7 4.3 1.3 6.200L12 16.9 6.4 20l1.3-6.200L3 9.500l6.3-.7z'),
  car: `${path('M4 16v-4l2-5h12l2 5v4z', 'M4 12h16')}<circle cx="7.5" cy="17" r="1.5"/><circle cx="16.5" cy="17" r="1.5"/>`,
};

export function _liIcon(name: string, size = 14, color = 'currentColor'): string {
  const drawing = Object.hasOwn(LI_ICONS, name) ? LI_ICONS[name] : '';
  return `<svg width="${size}" height="${size}" viewBox="0 0 24 24" fill="none" stroke="${_liEsc(color)}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" style="flex-shrink:0;vertical-align:-2px">${drawing}</svg>`;
}

export interface Gauge {
  /** Absent where there is no reading. */
  value?: number | null;
  max: number;
  text: string;
  label: string;
  sub?: string;
  color?: string;
  icon?: string;
}

export function _liRing(pal: Palette, { value, max, text, label, sub, color = pal.accent, icon }: Gauge): string {
  const hasValue = typeof value === 'number' && Number.isFinite(value);
  const part = hasValue && max > 0 ? Math.min(1, Math.max(0, value / max)) : 0;
  const around = 2 * Math.PI * 26;
  const circle = (stroke: string, more = ''): string =>
    `<circle cx="32" cy="32" r="26" fill="none" stroke="${_liEsc(stroke)}" stroke-width="6"${more}/>`;
  const [drawn, gap] = [around * part, around * (1 - part)].map((length) => length.toFixed(1));
  const arc = hasValue ? circle(color, ` stroke-linecap="round" stroke-dasharray="${drawn} ${gap}" transform="rotate(-90 32 32)"`) : '';
  const middle = `<div style="position:absolute;inset:0;display:flex;flex-direction:column;align-items:center;justify-content:center">${
    icon ? _liIcon(icon, 12, pal.dim) : ''
  }<b style="font-size:${text.length > 4 ? 12 : 14}px;line-height:1.1;color:${pal.text}">${_liEsc(text)}</b></div>`;
  return `<div style="flex:1 1 96px;min-width:92px;display:flex;flex-direction:column;align-items:center;text-align:center"><div style="position:relative;width:64px;height:64px"><svg width="64" height="64" viewBox="0 0 64 64">${circle(pal.track)}${arc}</svg>${middle}</div><b style="margin-top:6px;font-size:12px;color:${pal.text}">${_liEsc(label)}</b>${
    sub ? `<span style="font-size:11px;color:${pal.dim}">${_liEsc(sub)}</span>` : ''
  }</div>`;
}

/** What a buyer's read of a home says of it, each with its words for the levels 1 to 3. */
export const DR_RATINGS: readonly { key: string; label: string; icon: string; words: readonly [string, string, string] }[] = [
  { key: 'price', label: 'Price', icon: 'price', words: ['High for what it is', 'Fair', 'Good value'] },
  { key: 'condition', label: 'Condition', icon: 'wrench', words: ['Needs work', 'Kept up', 'Move-in ready'] },
  { key: 'competition', label: 'Competition', icon: 'people', words: ['Many will want it', 'Some interest', 'Little competition'] },
  { key: 'room', label: 'Room to negotiate', icon: 'trend', words: ['Hardly any', 'Some', 'Plenty'] },
  { key: 'resale', label: 'Resale', icon: 'home', words: ['Harder to sell on', 'Average', 'Easy to sell on'] },
];

export interface Rating {
  key: string;
  label: string;
  icon: string;
  level: number;
  word: string;
  why: string;
}

/** The ratings in a model's answer, in the order of the table; what doesn't fit it is left out. */
export function _drRatingsFrom(answer: unknown): Rating[] {
  const ratings = Object((Object(answer) as { ratings?: unknown }).ratings) as { [key: string]: unknown };
  return DR_RATINGS.flatMap(({ key, label, icon, words }) => {
    const entry = Object.hasOwn(ratings, key) ? ratings[key] : undefined;
    const given = typeof entry === 'object' && entry ? Number((entry as { level?: unknown }).level) : 0;
    const level = Math.round(given);
    const word = words[level - 1];
    if (!(given >= 1 && given <= 3) || !word) return [];
    const why = firstText(entry as object, 'why')
      .replaceAll(/\s+/g, ' ')
      .slice(0, 200);
    return [{ key, label, icon, level, word, why }];
  });
}
